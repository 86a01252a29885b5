/*
 * Drives a directory through creation, look-up and deletion with three small registered types,
 * while an observer records the names it is told.
 */
#include "platform/kiv/Dir.h"

#include <gtest/gtest.h>

#include "platform/kiv/Kiv.h"
#include "platform/kiv/TypeRegistry.h"
#include "testbed/Observer.h"

namespace DirTest {
class Named : public Kiv::Entity {
 public:
  explicit Named(std::string name) : name_(std::move(name)) {}
  KIV_KEY(std::string, name)
};
class Special final : public Named {
 public:
  using Named::Named;
};
class Nameless final : public Kiv::Entity {};
}  // namespace DirTest

KIV_TYPE(DirTest::Named)
KIV_TYPE(DirTest::Special)
KIV_TYPE(::DirTest::Nameless)

namespace {

TEST(Dir, CreatesByTypeNameAndTellsTheNamesThatComeAndGo) {
  auto dir = Lumo::make<Kiv::Dir>("top");
  std::string heard;
  const auto observer = Kiv::machine<Testbed::Observer>();
  observer->watch<Kiv::Dir::entityPtrAttr>(dir, [&](const std::string& name) { heard += name + ' '; });

  auto a = dir->createEntity("DirTest::Special", "a");
  ASSERT_TRUE(Lumo::cast<DirTest::Special>(a));
  EXPECT_EQ(Lumo::cast<DirTest::Special>(a)->name(), "a");
  // Special derives from Named, so asking for the base type gives back the same object and adds
  // nothing to heard.
  EXPECT_EQ(dir->createEntity("DirTest::Named", "a"), a);
  // The name is taken by an unrelated type: the result is null, and the present entity stays.
  EXPECT_FALSE(dir->createEntity("::DirTest::Nameless", "a"));
  EXPECT_FALSE(dir->createEntity("DirTest::Unknown", "b"));
  EXPECT_FALSE(dir->entityPtrHas("b"));
  EXPECT_TRUE(Lumo::cast<DirTest::Nameless>(dir->createEntity("::DirTest::Nameless", "c")));
  EXPECT_EQ(dir->deleteEntity("a"), a);
  EXPECT_FALSE(dir->deleteEntity("a"));
  // One entry each for creating a, creating c and deleting a; the failed calls and the second
  // deletion add none.
  EXPECT_EQ(heard, "a c a ");
}

}  // namespace
