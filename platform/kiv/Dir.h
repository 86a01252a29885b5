#pragma once
#include <string>
#include <string_view>

#include "platform/kiv/Attributes.h"

namespace Kiv {

// A directory: entities by name, of any type. Watch entityPtrAttr for the names that come and go; a name may be there
// without an entity, as a null pointer. Changes inside an entity are published by that entity, not by the directory.
class Dir final : public Entity {
 public:
  explicit Dir(std::string name) : name_(std::move(name)) {}
  // The entity of that name, created when it is absent. Null when it is of another type, or when no loaded library has
  // the type.
  Ptr<Entity> createEntity(std::string_view typeName, const std::string& name);
  // Returns the removed entity, or null.
  Ptr<Entity> deleteEntity(const std::string& name) { return entityPtrDel(name); }

  KIV_KEY(std::string, name)
  KIV_MAP(std::string, Ptr<Entity>, entityPtr)
};

}  // namespace Kiv
