#pragma once
#include "platform/kiv/Collection.h"
#include "platform/kiv/Crash.h"
#include "platform/lumo/Ptr.h"

namespace Zok {

template <class Handle>
class DedupPool;

// Stands for something that is published once for all who need it, such as a tunnel, until the last reference to the
// handle goes. `Handle` derives from this.
template <class Handle, class Content>
class DedupHandle : public Lumo::Object {
 public:
  const Content& content() const { return content_; }

 protected:
  explicit DedupHandle(Content content) : content_(std::move(content)) {}

 private:
  friend DedupPool<Handle>;
  void onZeroReferences() final {
    if (pool_) pool_->remove(static_cast<const Handle&>(*this));
    delete this;
  }

  const Content content_;
  DedupPool<Handle>* pool_ = nullptr;  // null after the pool's disownAll()
};

// One handle for each content. The pool's owner publishes what a handle stands for when it makes the handle, and
// withdraws it in handleRemove(), which runs inside the release of the last reference.
//
// Handles may outlive the pool. handleRemove() isn't called for those, because a new pool may have taken over what they
// stand for; nor is it called in a crash.
template <class Handle>
class DedupPool {
 public:
  explicit DedupPool(std::function<void(const Handle&)> handleRemove) : handleRemove_(std::move(handleRemove)) {}
  DedupPool(const DedupPool&) = delete;
  DedupPool& operator=(const DedupPool&) = delete;
  ~DedupPool() { disownAll(); }

  // The handle of this content. When there is none, allocate() makes it, and handleInsert(handle) follows.
  Lumo::Ptr<const Handle> findOrDedup(const auto& content, auto allocate, auto handleInsert) {
    if (const Member* member = members_.find(content)) return Lumo::Ptr<const Handle>(member->handle);
    const Lumo::Ptr<Handle> handle = allocate();
    handle->pool_ = this;
    members_.insert({handle.get()});
    handleInsert(*handle);
    return handle;
  }
  // Forgets all handles, as the pool's destructor does: handleRemove() will not be called for them.
  void disownAll() {
    members_.forEach([](const Member& member) { member.handle->pool_ = nullptr; });
    members_.clear();
  }

 private:
  template <class, class>
  friend class DedupHandle;
  struct Member {
    Handle* handle;
    const auto& key() const { return handle->content(); }
  };

  void remove(const Handle& handle) {
    members_.take(handle.content());
    if (!Kiv::abandoning()) handleRemove_(handle);
  }

  const std::function<void(const Handle&)> handleRemove_;
  Kiv::Collection<Member> members_;
};

}  // namespace Zok
