/*
 * Checks that the agents of one store get the same entity for a path, whoever mounts it first, and
 * that a refused mount reports why and leaves entities and writers as they were. The agents come
 * from one manager through forAgent(), which is what makes them share a store. Refusals are
 * compared as whole lines in the order of the calls.
 */
#include "platform/kiv/EntityManager.h"

#include <gtest/gtest.h>

#include "platform/lumo/Report.h"

namespace StoreTest {
class Config final : public Kiv::Entity {
 public:
  KIV_VALUE(int, limit)
};
class Status final : public Kiv::Entity {};
// Has no KIV_TYPE below, so that a mount by its C++ type fails for want of a registered one.
class Unregistered final : public Kiv::Entity {};
}  // namespace StoreTest

KIV_TYPE(StoreTest::Config)
KIV_TYPE(StoreTest::Status)

namespace {
using Kiv::Access;
using StoreTest::Config, StoreTest::Status, StoreTest::Unregistered;

TEST(EntityManager, GivesEveryAgentTheSameEntityWhoeverComesFirst) {
  auto reader = Lumo::make<Kiv::EntityManager>("Corestore", "Reader");
  auto writer = reader->forAgent("Writer");
  EXPECT_FALSE(reader->entity("mpls/config"));
  // The look-up before this one must not have left a directory behind.
  EXPECT_FALSE(reader->entity("mpls"));

  // A mount for reading creates the entity too, along with the directory mpls.
  auto seen = reader->mount<Config>("mpls/config", Access::read);
  auto written = writer->mount<Config>("mpls/config", Access::write);
  ASSERT_TRUE(seen);
  EXPECT_EQ(seen, written);
  EXPECT_EQ(reader->entity<Config>("mpls/config"), written);
  EXPECT_FALSE(reader->entity<Status>("mpls/config"));
  EXPECT_FALSE(reader->entity("mpls/config/deeper"));

  auto dir = reader->mount<Kiv::Dir>("mpls", Access::read);
  ASSERT_TRUE(dir);
  EXPECT_EQ(dir->entityPtr("config"), written);
  // Created through the directory and not through a manager, yet found by path, since the tree
  // itself is what look-ups walk.
  const auto late = dir->createEntity("StoreTest::Status", "late");
  EXPECT_EQ(writer->entity("mpls/late"), late);
}

TEST(EntityManager, RefusesByNameAndChangesNothing) {
  auto first = Lumo::make<Kiv::EntityManager>("Corestore", "First");
  auto second = first->forAgent("Second");
  auto config = first->mount<Config>("a/config", Access::write);
  Lumo::ReportedLines lines;

  // A writer is known by its name: another manager called First may write what the first one
  // claimed.
  EXPECT_EQ(first->forAgent("First")->mount<Config>("a/config", Access::write), config);
  EXPECT_EQ(second->mount<Config>("a/config", Access::read), config);
  EXPECT_EQ(lines.take(), std::vector<std::string>{});

  EXPECT_FALSE(second->mount<Config>("a/config", Access::write));
  // Both reasons to refuse apply here. The type is checked before the writer, so the line names
  // the type.
  EXPECT_FALSE(second->mount<Status>("a/config", Access::write));
  EXPECT_FALSE(second->mount<Status>("a/config/status", Access::read));
  EXPECT_FALSE(second->mount("a/other", "StoreTest::Missing", Access::write));
  EXPECT_FALSE(second->mount<Unregistered>("a/other", Access::write));
  const std::string agent = "Corestore: agent Second can't mount ";
  EXPECT_EQ(lines.take(), (std::vector<std::string>{
                              agent + "a/config as StoreTest::Config: agent First writes it",
                              agent + "a/config as StoreTest::Status: it holds a StoreTest::Config",
                              agent + "a/config/status as StoreTest::Status: a/config is no directory",
                              agent + "a/other as StoreTest::Missing: no loaded library has this type",
                              agent + "a/other as " + typeid(Unregistered).name() + ": no loaded library has this type",
                          }));
  // Second's two failed mounts for writing neither created a/other nor claimed it, so First can
  // still have it.
  EXPECT_FALSE(first->entity("a/other"));
  EXPECT_TRUE(first->mount<Status>("a/other", Access::write));
}

}  // namespace
