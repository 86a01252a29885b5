#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/mpls/types/MplsDynamicLabelStack.h"

namespace Mpls {

// The protocols from which the router that binds a label has learned the FEC. Label sources that stitch two protocols
// need to know.
struct FecLabelSetFlags {
  bool fecSrcProtoBgpLu = false;
  bool fecSrcProtoLdp = false;
  bool fecSrcProtoIsisSr = false;
  KIV_FIELDS(Mpls::FecLabelSetFlags, fecSrcProtoBgpLu, fecSrcProtoLdp, fecSrcProtoIsisSr)
};

// A binding: the label stacks under which one router takes packets of a FEC. There are as many as peers times FECs, and
// nearly all have a single label. That label is stored in label_, in four bytes that padding would take after the
// FEC. Any other set that isn't empty is in a table in FecLabelSet.cpp.
class FecLabelSet final : public Kiv::Entity {
 public:
  using Stacks = Kiv::SmallArray<MplsDynamicLabelStack, 1>;

  explicit FecLabelSet(const FwdEqvClass& fec) : fec_(fec) {}
  ~FecLabelSet() override { keep({}); }

  // mplsLs: the set of label stacks. It is used like a KIV_SET.
  struct mplsLsAttr {
    using Key = MplsDynamicLabelStack;
    using Before = void;
    static uint32_t id() { return Kiv::attributeId<mplsLsAttr>; }
    static Stacks of(const FecLabelSet& binding) { return binding.mplsLs(); }
  };
  // A copy, so the set may change while it is walked.
  Stacks mplsLs() const;
  uint32_t mplsLss() const { return label_ == kNone ? 0 : label_ == kElsewhere ? mplsLs().size() : 1; }
  bool mplsLsHas(const MplsDynamicLabelStack& stack) const;
  void mplsLsIs(const MplsDynamicLabelStack& stack);
  bool mplsLsDel(const MplsDynamicLabelStack& stack);
  void mplsLsDelAll();

  // Whether the router takes an entropy label below the stack.
  struct useEntropyLabelAttr {
    using Before = bool;
    static uint32_t id() { return Kiv::attributeId<useEntropyLabelAttr>; }
  };
  bool useEntropyLabel() const { return useEntropyLabel_; }
  void useEntropyLabelIs(bool use);

  struct fecLabelSetFlagsAttr {
    using Before = FecLabelSetFlags;
    static uint32_t id() { return Kiv::attributeId<fecLabelSetFlagsAttr>; }
  };
  FecLabelSetFlags fecLabelSetFlags() const { return {bgpLu_, ldp_, isisSr_}; }
  void fecLabelSetFlagsIs(FecLabelSetFlags flags);

  KIV_KEY(FwdEqvClass, fec)

 private:
  // Values of label_ beyond the highest label: the set is empty, or in the table of FecLabelSet.cpp.
  static constexpr uint32_t kNone = 0xffffff;
  static constexpr uint32_t kElsewhere = 0xfffffe;

  void keep(const Stacks& stacks);

  uint32_t label_ : 24 = kNone;
  bool useEntropyLabel_ : 1 = false;
  bool bgpLu_ : 1 = false;
  bool ldp_ : 1 = false;
  bool isisSr_ : 1 = false;
};

}  // namespace Mpls
