#pragma once
#include <concepts>
#include <string>
#include <string_view>
#include <typeinfo>

#include "platform/kiv/Entity.h"

// Entity types by name. A source registers its type as the library that holds it is loaded:
//
//   KIV_TYPE(Mpls::Config)
//
// The type is then created by the text "Mpls::Config". Its constructor takes the entity's name, or nothing.
#define KIV_TYPE(TYPE) KIV_TYPE_AT(TYPE, __COUNTER__)
#define KIV_TYPE_AT(TYPE, COUNT) KIV_TYPE_NAMED(TYPE, COUNT)
#define KIV_TYPE_NAMED(TYPE, COUNT) \
  [[maybe_unused]] static const bool kivTypeRegistered##COUNT = Kiv::registerType<TYPE>(#TYPE);

namespace Kiv {

// Null when no loaded library has a type of that name.
Ptr<Entity> createEntity(std::string_view typeName, const std::string& name);
// True for the type itself and for what derives from it.
bool isOfType(const Entity& entity, std::string_view typeName);
// The name under which a type is registered; for an unregistered type, the compiler's name.
std::string typeName(const std::type_info& type);

struct EntityType {
  const std::type_info* info;
  Ptr<Entity> (*create)(const std::string& name);
  bool (*matches)(const Entity& entity);
};
// False, and no change, when the name is taken.
bool registerType(std::string_view name, const EntityType& type);

template <std::derived_from<Entity> T>
bool registerType(std::string_view name) {
  return registerType(name, {&typeid(T),
                             [](const std::string& entityName) -> Ptr<Entity> {
                               if constexpr (std::constructible_from<T, const std::string&>)
                                 return Lumo::make<T>(entityName);
                               else
                                 return Lumo::make<T>();
                             },
                             [](const Entity& entity) { return dynamic_cast<const T*>(&entity) != nullptr; }});
}

}  // namespace Kiv
