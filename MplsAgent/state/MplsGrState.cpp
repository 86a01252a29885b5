/*
 * Prints the progress after a switchover as indented text, mostly one name=value line for each
 * attribute. dumpState writes a heading, its own attributes, a block for each producer, and last
 * the sequence numbers. Each level of indentation is a Dump of its own, so no level has to restore
 * that of another.
 */
#include "MplsAgent/state/MplsGrState.h"

#include <ostream>

namespace MplsAgent {
namespace {

// Writes lines at one indentation.
struct Dump {
  // Begins a line but does not end it: the caller adds the newline.
  std::ostream& line() const { return out << std::string(indent, ' '); }
  void flag(const char* name, bool value) const { line() << name << '=' << (value ? "yes" : "no") << '\n'; }
  void number(const char* name, uint64_t value) const { line() << name << '=' << value << '\n'; }
  // The new Dump writes to the same stream, and this one keeps its indentation.
  Dump inner() const { return {out, indent + 2}; }

  // A reference, so a Dump must not outlive the stream.
  std::ostream& out;
  unsigned indent;
};

void dumpProducer(const Dump& head, const Mpls::LibProducerGrState& producer) {
  head.line() << "source=" << producer.source() << '\n';
  const Dump dump = head.inner();
  dump.flag("tunnelProducer", producer.tunnelProducer());
  dump.flag("inputReady", producer.inputReady());
  dump.flag("fibSmReady", producer.fibSmReady());
  dump.flag("lfibGenSmReady", producer.lfibGenSmReady());
  dump.flag("fibSmBacklogEmpty", producer.fibSmBacklogEmpty());
  dump.flag("nexthopSmBacklogEmpty", producer.nexthopSmBacklogEmpty());
  dump.flag("lfibGenSmBacklogEmpty", producer.lfibGenSmBacklogEmpty());
  dump.number("tunnelTableSeqNum", producer.tunnelTableSeqNum());
}

// An overload for the producers whose finished LFIBs are taken over, so that both loops of
// dumpState read alike.
void dumpProducer(const Dump& head, const Mpls::LfibProducerGrState& producer) {
  head.line() << "source=" << producer.source() << '\n';
  head.inner().flag("inputReady", producer.inputReady());
}

}  // namespace

void MplsGrState::dumpState(std::ostream& out, unsigned indent) const {
  // `dump` is made from `head`, which must therefore be declared first. With an indent of 4, the
  // heading stands at 4, the attributes at 6, the source of a producer at 8 and its flags at 10.
  const Dump head{out, indent}, dump = head.inner();
  head.line() << "MplsGrState\n";
  dump.flag("ssoGracefulRestart", ssoGracefulRestart());
  dump.flag("tunnelTablesReadyStart", tunnelTablesReadyStart());
  dump.flag("tunnelTablesReadyCompletion", tunnelTablesReadyCompletion());
  dump.flag("systemLfibReadyStart", systemLfibReadyStart());
  dump.flag("systemLfibReadyCompletion", systemLfibReadyCompletion());
  dump.flag("ssoGrDone", ssoGrDone());
  dump.flag("routeStatusReady", routeStatusReady());
  dump.flag("forwardingStatusReady", forwardingStatusReady());
  // The count comes before the members, so an empty collection still shows, as #0.
  dump.line() << "libProducerGrColl #" << libProducerGrColls() << '\n';
  for (const auto& producer : libProducerGrColl()) dumpProducer(dump.inner(), producer);
  dump.line() << "lfibProducerGrColl #" << lfibProducerGrColls() << '\n';
  for (const auto& producer : lfibProducerGrColl()) dumpProducer(dump.inner(), producer);
  // These are printed in any case, but tell something only once systemLfibReadyCompletion is set.
  dump.number("decapLfibRouteSeqNum", decapLfibRouteSeqNum());
  dump.number("decapViaSetSeqNum", decapViaSetSeqNum());
  dump.number("decapIpLookupViaSeqNum", decapIpLookupViaSeqNum());
  dump.number("decapMulticastIpLookupViaSeqNum", decapMulticastIpLookupViaSeqNum());
  dump.number("transitLfibRouteSeqNum", transitLfibRouteSeqNum());
  dump.number("transitViaSetSeqNum", transitViaSetSeqNum());
  dump.number("transitMplsViaSeqNum", transitMplsViaSeqNum());
  dump.number("transitExtFecViaSeqNum", transitExtFecViaSeqNum());
}

}  // namespace MplsAgent
