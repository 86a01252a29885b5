/*
 * Keeps the label stacks of a binding in little space and publishes changes to them. label_ says
 * that the set is empty, holds the label of a lone one-label stack, or points to a shared map
 * keyed by the object's address. mplsLs() expands these forms into a list; a change edits such a
 * list, gives it to keep(), which chooses the form, and then publishes, so that watchers see the
 * new state.
 */
#include "platform/mpls/bindings/FecLabelSet.h"

#include <algorithm>
#include <unordered_map>

namespace Mpls {

static_assert(sizeof(FecLabelSet) <= 56, "a binding fills a block of 64 bytes, the allocator's share included");

// The label stacks of the bindings whose label_ is kElsewhere: those with several stacks, or with one stack that isn't
// a single label. The table is never destroyed, since bindings may outlive static objects.
static std::unordered_map<const FecLabelSet*, FecLabelSet::Stacks>& elsewhere() {
  static auto& sets = *new std::unordered_map<const FecLabelSet*, FecLabelSet::Stacks>;
  return sets;
}

FecLabelSet::Stacks FecLabelSet::mplsLs() const {
  if (label_ == kNone) return {};
  if (label_ == kElsewhere) return elsewhere().at(this);
  return {{Zonet::MplsLabel(label_)}};
}

// Keeps the rule that the map has an entry exactly while label_ is kElsewhere; at() in mplsLs()
// relies on it. label_ is set last because the test for erasing needs its old value.
void FecLabelSet::keep(const Stacks& stacks) {
  const bool isLabel = stacks.size() == 1 && stacks[0].size() == 1;
  if (!isLabel && !stacks.empty())
    elsewhere()[this] = stacks;
  else if (label_ == kElsewhere)
    elsewhere().erase(this);
  label_ = stacks.empty() ? kNone : isLabel ? stacks[0].top().value() : kElsewhere;
}

bool FecLabelSet::mplsLsHas(const MplsDynamicLabelStack& stack) const {
  if (label_ < kElsewhere) return stack.size() == 1 && stack.top().value() == label_;
  const Stacks stacks = mplsLs();
  return std::find(stacks.begin(), stacks.end(), stack) != stacks.end();
}

void FecLabelSet::mplsLsIs(const MplsDynamicLabelStack& stack) {
  if (mplsLsHas(stack)) return;
  // The copy keeps the published key intact even if the caller's reference points to something
  // that changes meanwhile.
  const MplsDynamicLabelStack added = stack;
  Stacks stacks = mplsLs();
  stacks.push_back(added);
  keep(stacks);
  publish(mplsLsAttr::id(), &added, nullptr);
}

bool FecLabelSet::mplsLsDel(const MplsDynamicLabelStack& stack) {
  if (!mplsLsHas(stack)) return false;
  const MplsDynamicLabelStack gone = stack;
  Stacks stacks;
  for (const auto& other : mplsLs())
    if (other != gone) stacks.push_back(other);
  keep(stacks);
  // Removal publishes the same arguments as addition, so a watcher has to ask mplsLsHas() which of
  // the two it was.
  publish(mplsLsAttr::id(), &gone, nullptr);
  return true;
}

void FecLabelSet::mplsLsDelAll() {
  // mplsLs() returns a copy, so the loop isn't disturbed as the set shrinks, and each stack is
  // published separately.
  for (const auto& stack : mplsLs()) mplsLsDel(stack);
}

void FecLabelSet::useEntropyLabelIs(bool use) {
  if (useEntropyLabel_ == use) return;
  const bool before = useEntropyLabel_;
  useEntropyLabel_ = use;
  publish(useEntropyLabelAttr::id(), nullptr, &before);
}

void FecLabelSet::fecLabelSetFlagsIs(FecLabelSetFlags flags) {
  const FecLabelSetFlags before = fecLabelSetFlags();
  if (flags == before) return;
  // The flags are stored one by one, so a flag newly added to FecLabelSetFlags is lost unless it
  // is stored here too.
  bgpLu_ = flags.fecSrcProtoBgpLu;
  ldp_ = flags.fecSrcProtoLdp;
  isisSr_ = flags.fecSrcProtoIsisSr;
  publish(fecLabelSetFlagsAttr::id(), nullptr, &before);
}

}  // namespace Mpls
