#pragma once
#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <type_traits>
#include <utility>

#include "platform/kiv/Remains.h"

namespace Kiv {

// The position of a Collection::Walk. All walks under way form a list. A collection whose storage moves or is freed
// updates the positions there.
struct WalkPlace {
  explicit WalkPlace(void* start) : body(start), next(first) {
    if (next) next->previous = this;
    first = this;
  }
  WalkPlace(const WalkPlace&) = delete;
  WalkPlace& operator=(const WalkPlace&) = delete;
  ~WalkPlace() {
    (previous ? previous->next : first) = next;
    if (next) next->previous = previous;
  }
  static void moved(const void* from, void* to) {
    for (WalkPlace* walk = first; walk; walk = walk->next)
      if (walk->body == from) walk->body = to;
  }
  static bool isWalked(const void* body) {
    const WalkPlace* walk = first;
    while (walk && walk->body != body) walk = walk->next;
    return walk;
  }

  void* body;
  uint32_t at = 0;

 private:
  inline static WalkPlace* first = nullptr;
  WalkPlace* next;
  WalkPlace* previous = nullptr;
};

// The caller releases the memory with std::free(). Throws std::bad_alloc.
void* allocateMembers(size_t bytes);

// Unordered storage of members that have a key().
//
// Most collections are tiny, a few are huge: an empty one is a pointer, up to eight members are a short array, more are
// hashed over slots, which grow without ever stopping to rehash, and are given back when nearly all of them are free.
// The low bits of std::hash choose a key's place, so they have to differ. Where the alignment of the members leaves 4
// bytes free, the hash is stored there. Any change may be made during a walk, the end of the collection included; a
// walk visits each member that stays.
template <class Member>
class Collection {
 public:
  using Key = std::remove_cvref_t<decltype(std::declval<const Member&>().key())>;

  Collection() = default;
  // Walks of `other` that are under way go on in the new collection.
  Collection(Collection&& other) noexcept : body_(std::exchange(other.body_, nullptr)) {}
  Collection& operator=(const Collection&) = delete;
  ~Collection() { clear(); }

  uint32_t size() const { return body_ ? body_->live : 0; }

  // Null when the key is absent; valid until the collection next changes.
  Member* find(const Key& key) const {
    return find(std::hash<Key>()(key), [&key](const Member& member) { return member.key() == key; });
  }
  // Finds a member without its key: by the std::hash of that key, and a test that recognises the member.
  template <class Test>
  Member* find(size_t hash, Test isIt) const {
    if (!body_) return nullptr;
    if (body_->isLarge()) {
      for (uint32_t i = *head(bucketOf(hash)); i != kEnd;) {
        Slot& s = largeSlot(body_, i);
        if (s.mayHave(hash) && isIt(s.member)) return &s.member;
        i = s.next;
      }
      return nullptr;
    }
    Slot* slots = shortSlots(body_);
    for (uint32_t i = 0; i < body_->end; ++i)
      if (!(slots[i].next & kFree) && slots[i].mayHave(hash) && isIt(slots[i].member)) return &slots[i].member;
    return nullptr;
  }

  // The caller has made sure that the key is absent.
  Member* insert(Member member) {
    uint32_t i;
    if (body_ && body_->free != kEnd) {
      i = body_->free;
      body_->free = slot(i).next & ~kFree;
    } else {
      if (!body_ || body_->end + spareSlots() == body_->capacity) grow();
      i = body_->end++;
      if (body_->isLarge()) splitBucket(i);
    }
    Slot& s = slot(i);
    std::construct_at(&s.member, std::move(member));
    s.next = kEnd;
    if constexpr (kKeepsHash) s.kept = static_cast<uint32_t>(std::hash<Key>()(s.member.key()));
    if (body_->isLarge()) link(i);
    ++body_->live;
    return &s.member;
  }

  // False, and no change, when the key is there already.
  bool add(Member member) { return !find(member.key()) && insert(std::move(member)); }

  // Removes a member and hands it out. `key` may refer to the key inside that member.
  std::optional<Member> take(const Key& key) {
    if (!body_) return std::nullopt;
    uint32_t i = 0;
    const size_t hash = std::hash<Key>()(key);
    const auto isIt = [&](const Slot& s) { return s.mayHave(hash) && s.member.key() == key; };
    if (body_->isLarge()) {
      uint32_t* from = head(bucketOf(hash));
      while (*from != kEnd && !isIt(largeSlot(body_, *from))) from = &largeSlot(body_, *from).next;
      if (*from == kEnd) return std::nullopt;
      i = *from;
      *from = largeSlot(body_, i).next;
    } else {
      Slot* slots = shortSlots(body_);
      while (i < body_->end && (slots[i].next & kFree || !isIt(slots[i]))) ++i;
      if (i == body_->end) return std::nullopt;
    }
    Slot& s = slot(i);
    std::optional<Member> result(std::move(s.member));
    std::destroy_at(&s.member);
    s.next = kFree | body_->free;
    body_->free = i;
    if (--body_->live == 0)
      clear();
    else if (body_->live < body_->end / kSparse && !WalkPlace::isWalked(body_))
      compact();
    return result;
  }

  // Empties the collection at once. The members of a large one are destroyed later, in slices (see Remains).
  void clear() {
    Body* body = std::exchange(body_, nullptr);
    if (!body) return;
    WalkPlace::moved(body, nullptr);
    auto destroySome = [body, at = 0u]() mutable { return Collection::destroySome(body, at); };
    destroy(body->end, destroySome);
  }

  // Calls f(member) for each member. Faster than a Walk, but f must not change the collection.
  template <class F>
  void forEach(F f) const {
    for (uint32_t i = 0; body_ && i < body_->end; ++i)
      if (const Slot& s = slot(i); !(s.next & kFree)) f(s.member);
  }

  // Goes through the members. It holds a copy of the present one, which may be removed from the collection meanwhile.
  class Walk {
   public:
    explicit Walk(const Collection& collection) : place_(collection.body_) { settle(); }
    bool valid() const { return member_.has_value(); }
    void next() {
      ++place_.at;
      settle();
    }
    const Member& operator*() const { return *member_; }
    const Member* operator->() const { return &*member_; }

   private:
    void settle() {
      member_.reset();  // may release the owner of the collection, which sets place_.body to null
      auto* body = static_cast<Body*>(place_.body);
      if (!body) return;
      for (; place_.at < body->end; ++place_.at)
        if (const Slot& s = slotOf(body, place_.at); !(s.next & kFree)) {
          member_.emplace(s.member);
          return;
        }
    }
    WalkPlace place_;
    std::optional<Member> member_;
  };

 private:
  static constexpr uint32_t kEnd = 0x7fffffff;  // ends a chain of slots
  static constexpr uint32_t kFree = 0x80000000;
  static constexpr uint32_t kShort = 8;
  static constexpr uint32_t kFirst = 16;   // slots in the first segment; each later one has twice as many
  static constexpr uint32_t kMany = 1000;  // a collection with more slots is destroyed in slices
  static constexpr uint32_t kSparse = 64;  // one that uses fewer than 1 of so many slots is compacted

  static constexpr uint32_t kHuge = 100'000;
  static constexpr bool kKeepsHash = alignof(Member) > alignof(uint32_t);
  struct Nothing {};

  // `next` is the next slot of the same bucket. In a free slot, it is the next free one, marked with kFree.
  struct Slot {
    uint32_t next;
    [[no_unique_address]] std::conditional_t<kKeepsHash, uint32_t, Nothing> kept;
    union {
      Member member;
    };
    size_t hash() const {
      if constexpr (kKeepsHash)
        return kept;
      else
        return std::hash<Key>()(member.key());
    }
    bool mayHave([[maybe_unused]] size_t hash) const {
      if constexpr (kKeepsHash)
        return kept == static_cast<uint32_t>(hash);
      else
        return true;
    }
  };
  // The head of the storage. In a short collection the slots follow it; in a large one, the addresses of the segments.
  // A segment has slots, and behind them as many bucket heads.
  struct alignas(std::max(alignof(Slot), alignof(void*))) Body {
    uint32_t live = 0, end = 0, capacity = 0, free = kEnd;
    bool isLarge() const { return capacity > kShort; }
  };

  static Slot* shortSlots(Body* body) { return reinterpret_cast<Slot*>(body + 1); }
  static std::byte** segments(Body* body) { return reinterpret_cast<std::byte**>(body + 1); }
  // The first segment has slots 0 to 15, the next one 16 to 47, and so on. So the highest bit of i + kFirst tells the
  // segment of slot i, and is the size of that segment.
  static uint32_t segmentOf(uint32_t i) { return __builtin_clz(kFirst) - __builtin_clz(i + kFirst); }
  static uint32_t segmentSize(uint32_t segment) { return kFirst << segment; }
  static uint32_t offsetOf(uint32_t i) { return i + kFirst - segmentSize(segmentOf(i)); }
  static Slot& largeSlot(Body* body, uint32_t i) {
    return reinterpret_cast<Slot*>(segments(body)[segmentOf(i)])[offsetOf(i)];
  }
  static Slot& slotOf(Body* body, uint32_t i) { return body->isLarge() ? largeSlot(body, i) : shortSlots(body)[i]; }
  Slot& slot(uint32_t i) const { return slotOf(body_, i); }

  // Linear hashing: there are as many buckets as slots that were ever used. The bucket of a new slot takes over its
  // share of the members of an earlier bucket, so no insertion has to rehash the whole table.
  uint32_t* head(uint32_t bucket) const {
    const uint32_t segment = segmentOf(bucket);
    std::byte* heads = segments(body_)[segment] + segmentSize(segment) * sizeof(Slot);
    return reinterpret_cast<uint32_t*>(heads) + offsetOf(bucket);
  }
  uint32_t bucketOf(size_t hash) const {
    const uint32_t full = std::bit_ceil(body_->end);
    const uint32_t b = static_cast<uint32_t>(hash) & (full - 1);
    return b < body_->end ? b : b - full / 2;
  }
  void splitBucket(uint32_t added) {
    uint32_t* to = head(added);
    *to = kEnd;
    if (!added) return;
    for (uint32_t* from = head(added - std::bit_floor(added)); *from != kEnd;) {
      const uint32_t i = *from;
      Slot& s = largeSlot(body_, i);
      if (bucketOf(s.hash()) == added) {
        *from = s.next;
        s.next = *to;
        *to = i;
      } else {
        from = &s.next;
      }
    }
  }
  void link(uint32_t i) {
    Slot& s = largeSlot(body_, i);
    uint32_t* first = head(bucketOf(s.hash()));
    s.next = *first;
    *first = i;
  }

  static Body* newBody(size_t bytes, uint32_t capacity) {
    Body* body = new (allocateMembers(sizeof(Body) + bytes)) Body;
    body->capacity = capacity;
    return body;
  }
  static std::byte* newSegment(uint32_t segment) {
    const size_t slots = segmentSize(segment) * sizeof(Slot);
    auto* memory = static_cast<std::byte*>(allocateMembers(slots + segmentSize(segment) * sizeof(uint32_t)));
    memory[0] = memory[slots] = {};  // touches the pages now, see spareSlots()
    return memory;
  }
  // A huge collection adds its next segment while this many slots are still unused. The first touch of a huge page
  // takes a millisecond or two, and tables that fill side by side would all pay for it in the same turn of the event
  // loop. So the number differs with the size of the members.
  uint32_t spareSlots() const { return body_->capacity > kHuge ? sizeof(Slot) % 31 * 1024 : 0; }

  void grow() {
    if (!body_)
      body_ = newBody(sizeof(Slot), 1);
    else if (body_->isLarge())
      addSegment();
    else
      widen(body_->capacity * 2);
  }
  // Moves the members of a short collection to a larger body. As it has no free slot then, each keeps its slot number,
  // and walks under way stay right.
  void widen(uint32_t capacity) {
    Body* old = body_;
    if (capacity <= kShort) {
      body_ = newBody(capacity * sizeof(Slot), capacity);
    } else {
      body_ = newBody(sizeof(std::byte*), kFirst);
      segments(body_)[0] = newSegment(0);
    }
    body_->live = old->live;
    while (body_->end < old->end) {
      moveMember(slotOf(old, body_->end), slot(body_->end));
      useNextSlot();
    }
    WalkPlace::moved(old, body_);
    std::free(old);
  }
  // Moves the members of a nearly empty collection to its first slots, and frees the segments behind them. That takes
  // no memory, so it can't fail. It looks for the members in the buckets, which lie closer together than the slots.
  void compact() {
    uint32_t to = 0;
    for (uint32_t segment = 0, first = 0; first < body_->end; first += segmentSize(segment++))
      for (const uint32_t i : std::span(head(first), std::min(segmentSize(segment), body_->end - first)))
        if (i != kEnd) moveChain(i, to);
    body_->end = 0;
    body_->free = kEnd;
    while (body_->end < body_->live) useNextSlot();
    // New members find room in one segment more than the present ones need.
    for (uint32_t last = segmentOf(body_->capacity) - 1; last > segmentOf(body_->end - 1) + 1; --last) {
      body_->capacity -= segmentSize(last);
      destroy(segmentSize(last), [memory = segments(body_)[last]] { return std::free(memory), false; });
    }
  }
  // Moves the members of a bucket that lie too far behind to free slots from `to` on.
  void moveChain(uint32_t i, uint32_t& to) {
    while (i != kEnd) {
      Slot& from = largeSlot(body_, i);
      if (i >= body_->live) {
        while (!(largeSlot(body_, to).next & kFree)) ++to;
        moveMember(from, largeSlot(body_, to));
      }
      i = from.next;
    }
  }
  static void moveMember(Slot& from, Slot& to) {
    std::construct_at(&to.member, std::move(from.member));
    std::destroy_at(&from.member);
    to.next = kEnd;
    to.kept = from.kept;
  }
  // For a slot that has its member already.
  void useNextSlot() {
    const uint32_t i = body_->end++;
    if (!body_->isLarge()) return;
    splitBucket(i);
    link(i);
  }
  void addSegment() {
    const uint32_t count = segmentOf(body_->capacity);
    std::byte* segment = newSegment(count);
    if (std::has_single_bit(count)) {  // the array of segment addresses is full
      Body* old = body_;
      body_ = newBody(2 * count * sizeof(std::byte*), 0);
      *body_ = *old;
      std::copy_n(segments(old), count, segments(body_));
      WalkPlace::moved(old, body_);
      std::free(old);
    }
    segments(body_)[count] = segment;
    body_->capacity += segmentSize(count);
  }
  // Calls destroySome() until it returns false: for many slots in slices.
  static void destroy(uint32_t slots, auto destroySome) {
    if (slots > kMany && Remains::collected())
      Remains::add(destroySome);
    else
      while (destroySome()) {
      }
  }
  // Destroys some members from slot `at` on, and frees a segment after its last member. False when nothing is left.
  static bool destroySome(Body* body, uint32_t& at) {
    const uint32_t segment = segmentOf(at), next = segmentSize(segment + 1) - kFirst;
    const uint32_t end = body->isLarge() ? std::min(next, body->end) : body->end;
    if (std::is_trivially_destructible_v<Member> || !body->live) at = end;
    for (const uint32_t stop = std::min(at + kFirst, end); at < stop; ++at)
      if (Slot& s = slotOf(body, at); !(s.next & kFree)) std::destroy_at(&s.member);
    if (at < end) return true;
    if (body->isLarge()) std::free(segments(body)[segment]);
    if (at < body->end) return true;
    if (body->isLarge() && next < body->capacity) std::free(segments(body)[segment + 1]);
    std::free(body);
    return false;
  }

  Body* body_ = nullptr;
};

}  // namespace Kiv
