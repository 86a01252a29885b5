#pragma once
#include "platform/kiv/Attributes.h"
#include "platform/mpls/types/FwdEqvClass.h"
#include "platform/mpls/types/MplsDynamicLabelStack.h"

namespace Mpls {

// Which protocols stand behind a FEC for which a router has a label.
struct FecLabelSetFlags {
  bool fecSrcProtoBgpLu = false;
  bool fecSrcProtoLdp = false;
  bool fecSrcProtoIsisSr = false;
  KIV_FIELDS(Mpls::FecLabelSetFlags, fecSrcProtoBgpLu, fecSrcProtoLdp, fecSrcProtoIsisSr)
};

// A binding: the label stacks under which one router takes packets of a FEC. There are as many as peers times FECs,
// nearly all with one label, so that one lies in the four bytes that the FEC leaves; other sets are kept elsewhere.
class FecLabelSet final : public Kiv::Entity {
 public:
  using Stacks = Kiv::SmallArray<MplsDynamicLabelStack, 1>;

  explicit FecLabelSet(const FwdEqvClass& fec) : fec_(fec) {}
  ~FecLabelSet() override { keep({}); }

  // mplsLs: a set of label stacks, with the operations of any other set.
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
  // Beyond all labels.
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
