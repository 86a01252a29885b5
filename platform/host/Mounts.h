#pragma once
#include "platform/kiv/EntityManager.h"
#include "platform/tunnel/TunnelTableMounter.h"

namespace AgentBase {

// For a struct whose fields are the entities that an agent mounts. read() or write() initialises a field with what is
// at the path, and the type of the field says what is expected there:
//
//   Kiv::Ptr<const Mpls::Config> mplsConfig = corestore.read("routing/mpls/config");
//
// The field is never null, unless readIf() was told not to mount. Where the store refuses the mount, which it reports,
// the field gets an empty entity of its own: it reads as off, or as nothing there, and no other agent sees what is
// written to it.
class Mounts {
 public:
  explicit Mounts(Kiv::Ptr<Kiv::EntityManager> store) : store_(std::move(store)) {}

  const Kiv::Ptr<Kiv::EntityManager>& store() const { return store_; }

  // What read() and the others return. The type of the field that it initialises decides which type it mounts.
  template <class Find>
  struct Mount {
    Find find;
    template <class T>
    operator Kiv::Ptr<T>() const {
      return find.template operator()<T>();
    }
  };

  // Mounts nothing, and gives null, unless `wanted`.
  auto readIf(bool wanted, std::string path) const {
    return mount([=, this]<class T>() -> Kiv::Ptr<T> {
      static_assert(std::is_const_v<T>, "what is only read is const");
      using Entity = std::remove_const_t<T>;
      return wanted ? orEmpty(store_->mount<Entity>(path, Kiv::Access::read)) : nullptr;
    });
  }
  auto read(std::string path) const { return readIf(true, std::move(path)); }
  auto write(std::string path) const {
    return mount([=, this]<class T>() { return orEmpty(store_->mount<T>(path, Kiv::Access::write)); });
  }
  auto tunnels(Tunnel::TunnelTable::TunnelTableIdentifier table) const {
    return mount([=, this]<class T>() {
      return orEmpty(Lumo::cast<T>(Tunnel::TunnelTable::TunnelTableMounter(store_).mountWriter(table)));
    });
  }

 private:
  template <class Find>
  static Mount<Find> mount(Find find) {
    return {std::move(find)};
  }
  template <class T>
  static Kiv::Ptr<T> orEmpty(Kiv::Ptr<T> entity) {
    if (entity) return entity;
    if constexpr (std::constructible_from<T, std::string>)
      return Lumo::make<T>("");
    else
      return Lumo::make<T>();
  }

  const Kiv::Ptr<Kiv::EntityManager> store_;
};

}  // namespace AgentBase
