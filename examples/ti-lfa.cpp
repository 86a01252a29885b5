// A prefix segment and an adjacency segment get their backups. The network is drawn in testbed/RepairRing.h.
#include "platform/kiv/value/Text.h"
#include "platform/mpls/commonlib/LabelBindingTable.h"
#include "testbed/RepairRing.h"
#include "testbed/Story.h"

static Testbed::Lines peerTables(const Testbed::Router& router) {
  Testbed::Lines lines;
  const auto bindings = router.shared<CommonLibMemtab::LabelBindingTable>("mpls/labelBindingTables/isisV4");
  // The labels of one router give the same line and so appear once. The line stays as long as the
  // table holds one label of that router.
  for (const auto& label : bindings->peerLbtLabel()) lines.insert(Testbed::text("labels of router ", label.routerId));
  return lines;
}

int main() {
  Testbed::Story story("Backups for the segments of R1 in the ring R1, R2, R3, R6, R5, R4.");
  story.alsoShow(Testbed::cspfRequests);
  story.alsoShow(Testbed::protectedSegments);
  story.alsoShow(peerTables);
  const Testbed::RepairRing ring(story);
  constexpr Kiv::Seconds kMoment = 0.1;

  story.config->mplsRoutingIs(true);
  story.start();
  ring.publish();
  story.step("IS-IS has a route to R3's node segment, over R2.", kMoment);

  ring.fastRerouteIs(true);
  ring.protect({ring.loopback(3)}, Testbed::RepairRing::Mode::node);
  story.step("The operator wants it protected against the failure of that neighbour.", kMoment);

  // The path is stored under number 11, and the answers refer to it by that number, so many
  // requests can share it.
  ring.cspf.resultIs(ring.result(11));
  ring.answerAllWith(11);
  story.step("CSPF answers both requests: over R4 to R5, and from there to R6.", kMoment);

  ring.labelStackSizeIs(6);
  story.step("The hardware says that it can put on six labels.", kMoment);

  ring.protectedAdjacencyIs(1012);
  story.step("The link to R2 gets an adjacency segment, to be protected too.", kMoment);

  // The new segment has brought new requests. Path 11 is still there, so answering is enough and
  // the result need not be written again.
  ring.answerAllWith(11);
  story.step("CSPF answers with the same path.", kMoment);

  // The path stays as it is, but a label that R6 takes for a segment is its index added to 700000
  // now, so backups that pass R6 need new labels.
  ring.igp.globalBlockIs(ring.router(6), {700000, 1000});
  story.step("R6 moves its SRGB.", kMoment);

  // The answers are left in place and still name 11, which no longer exists.
  ring.cspf.resultDel(11);
  story.step("CSPF withdraws the path.", kMoment);
}
