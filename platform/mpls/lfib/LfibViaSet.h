#pragma once
#include <span>

#include "platform/kiv/value/SmallArray.h"
#include "platform/mpls/lfib/LfibKeys.h"

namespace Mpls {

// The vias that a route shares its packets among, and backup vias that take over when none of them works. Most sets
// have one via or two, in 32 bytes and without memory of their own. At most 599 of either kind.
class LfibViaSet {
 public:
  static constexpr uint32_t maxVias = 599;

  LfibViaSet() = default;
  explicit LfibViaSet(const LfibViaSetKey& key) : id_(key.id), source_(key.source), viaSetType_(key.viaSetType) {}

  LfibViaSetKey key() const { return {id_, source_, viaSetType_}; }
  void keyIs(const LfibViaSetKey& key) { id_ = key.id, source_ = key.source, viaSetType_ = key.viaSetType; }
  // Valid until the set next changes.
  std::span<const LfibViaKey> viaKey() const { return {vias_.begin(), viaKeys()}; }
  std::span<const LfibViaKey> backupViaKey() const { return {vias_.begin() + viaKeys(), backups_}; }
  std::span<const LfibViaKey> viaAndBackupKey() const { return {vias_.begin(), vias_.size()}; }
  uint32_t viaKeys() const { return vias_.size() - backups_; }
  uint32_t backupViaKeys() const { return backups_; }
  // Replaces a via, or adds one when the index is the present count. A larger index is a Kiv::RangeError.
  void viaKeyIs(uint32_t index, const LfibViaKey& via);
  void backupViaKeyIs(uint32_t index, const LfibViaKey& via);
  // Has bit n set when a via, not a backup, is of type n; the last bit stands for all higher types.
  uint32_t viaTypeBitField() const;

  bool operator==(const LfibViaSet&) const = default;
  // Whether the sets differ in nothing but their keys.
  bool sameVias(const LfibViaSet& other) const { return backups_ == other.backups_ && vias_ == other.vias_; }

 private:
  uint32_t id_ = 0;
  LFib::Source source_ = LFib::Source::none;
  LfibViaSetType viaSetType_ = LfibViaSetType::unicast;
  uint16_t backups_ = 0;  // how many of vias_, counted from the end, are backups
  Kiv::SmallArray<LfibViaKey, 2> vias_;
};

}  // namespace Mpls
