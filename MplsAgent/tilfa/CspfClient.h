#pragma once
#include "MplsAgent/state/Ptr.h"
#include "platform/cspf/Status.h"
#include "platform/kiv/EntityManager.h"

namespace MplsAgent::TiLfa {

// The agent as a client of the CSPF service, on behalf of one IGP. It is registered while it has an address family. All
// its state is in the stores that it shares with the service, so it goes on from what an earlier run has left there.
class CspfClient {
 public:
  // Whether this IGP has TI-LFA at all.
  static bool serves(Cspf::IgpSource igp);

  CspfClient(Ptr<Kiv::EntityManager> entityManager, Ptr<Kiv::Dir> cspfClientDir, Cspf::IgpSource igp);

  void addressFamilyIs(Zonet::AddressFamily af) const;
  // Also withdraws the requests that still stand. Returns their highest sequence number.
  uint32_t addressFamilyDel(Zonet::AddressFamily af) const;

  // Null when the store refuses.
  Ptr<Cspf::Config> mountConfig(Zonet::AddressFamily af) const;
  Ptr<const Cspf::Status> mountStatus(Zonet::AddressFamily af) const;

 private:
  Ptr<Cspf::Client> enableCspfClient() const;
  std::string cspfConfigPath(Zonet::AddressFamily af) const;
  std::string cspfStatusPath(Zonet::AddressFamily af) const;

  const Ptr<Kiv::EntityManager> entityManager_;
  const Ptr<Kiv::Dir> cspfClientDir_;
  const std::string cspfClientName_;
};

}  // namespace MplsAgent::TiLfa
