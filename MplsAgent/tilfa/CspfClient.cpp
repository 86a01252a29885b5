/*
 * Registers the agent with the CSPF service through a client entity in a shared directory, and
 * mounts the config and the status that the two exchange. The client's name is also the last part
 * of both paths, which ties the entity to its requests. Adding an address family creates the
 * entity when needed. Removing one clears the requests of that family, and the entity goes with
 * its last family.
 */
#include "MplsAgent/tilfa/CspfClient.h"

#include "platform/kiv/system/Toggle.h"

namespace MplsAgent::TiLfa {

using Zonet::AddressFamily;

static bool toggleOspfTilfaEnabled() { return Kiv::getToggleState("OspfTilfa", "rivet.json"); }

bool CspfClient::serves(Cspf::IgpSource igp) { return igp == Cspf::IgpSource::isis || toggleOspfTilfaEnabled(); }

// With the toggle off, serves() admits only IS-IS, so two IGPs can't claim the bare name. The name
// stays as it was at construction, even if the toggle changes later.
CspfClient::CspfClient(Ptr<Kiv::EntityManager> entityManager, Ptr<Kiv::Dir> cspfClientDir, Cspf::IgpSource igp)
    : entityManager_(std::move(entityManager)),
      cspfClientDir_(std::move(cspfClientDir)),
      cspfClientName_(toggleOspfTilfaEnabled() ? "tilfa" + stringValue(igp) : "tilfa") {}

void CspfClient::addressFamilyIs(AddressFamily af) const {
  if (const auto client = enableCspfClient()) client->addressFamilyIs(af, true);
}

Ptr<Cspf::Client> CspfClient::enableCspfClient() const {
  auto client = Lumo::cast<Cspf::Client>(cspfClientDir_->createEntity("Cspf::Client", cspfClientName_));
  if (!client) return nullptr;
  client->teRequiredIs(false);
  client->vrfIs(L3::DEFAULT_NS, true);
  client->initializedIs(true);
  return client;
}

uint32_t CspfClient::addressFamilyDel(AddressFamily af) const {
  const auto client = Lumo::cast<Cspf::Client>(cspfClientDir_->entityPtr(cspfClientName_));
  if (client) client->addressFamilyDel(af);
  uint32_t highestSeq = 0;
  // Looking for the entity before the mount lets a family without a config yield 0. The highest
  // number has to be read before the requests are deleted.
  if (const auto config = entityManager_->entity(cspfConfigPath(af)) ? mountConfig(af) : nullptr) {
    for (const auto& request : config->pathConfig()) highestSeq = std::max(highestSeq, request.refreshReqSeq);
    config->pathConfigDelAll();
  }
  // The other family shares this entity, so it stays while one family is left.
  if (client && !client->addressFamilys()) cspfClientDir_->deleteEntity(cspfClientName_);
  return highestSeq;
}

Ptr<Cspf::Config> CspfClient::mountConfig(AddressFamily af) const {
  return entityManager_->mount<Cspf::Config>(cspfConfigPath(af), Kiv::Access::write);
}

Ptr<const Cspf::Status> CspfClient::mountStatus(AddressFamily af) const {
  return entityManager_->mount<Cspf::Status>(cspfStatusPath(af), Kiv::Access::read);
}

std::string CspfClient::cspfConfigPath(AddressFamily af) const {
  return "te/cspf/config/vrf/default/" + stringValue(af) + "/" + cspfClientName_;
}

std::string CspfClient::cspfStatusPath(AddressFamily af) const {
  return "te/cspf/status/vrf/default/" + stringValue(af) + "/" + cspfClientName_;
}

}  // namespace MplsAgent::TiLfa
