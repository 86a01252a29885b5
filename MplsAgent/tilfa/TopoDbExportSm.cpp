/*
 * Mirrors the microloop validation configs of one IGP and address family into a table keyed by
 * topology. Each notice about an export, whether it appears or its updateComplete changes, leads
 * to the same handler, which takes the name's old entry out of exportPathCache_, mounts afresh and
 * compares the two. The cache is kept by export name and the table by topology, so the cache is
 * what tells whether another export still stands for a topology that one name has left.
 */
#include "MplsAgent/tilfa/TopoDbExportSm.h"

#include "platform/trace/Trace.h"

TRACE_MODULE("TiLfaRoot");

namespace MplsAgent::TiLfa {

using Routing::Topology::ExportPath;

static Cspf::TopoId getTopoIdFromExportPath(const ExportPath& exportPath) {
  Cspf::TopoId topoId = exportPath.topoId();
  // Whatever is not IS-IS counts as OSPF, so the mount path and the comparison with igp_ deal with
  // two sources only.
  if (topoId.igpSource != Cspf::IgpSource::isis) topoId.igpSource = Cspf::IgpSource::ospf;
  return topoId;
}

static std::string getMvConfigPath(const ExportPath& exportPath) {
  const Cspf::TopoId topoId = getTopoIdFromExportPath(exportPath);
  return "routing/" + stringValue(topoId.igpSource) + "/microloopValidationConfig/" +
         (exportPath.af() == Zonet::AddressFamily::ipv4 ? "ip/" : "ip6/") + std::to_string(topoId.instance) + "/" +
         std::to_string(topoId.level) + "/" + exportPath.exportName();
}

TopoDbExportSm::TopoDbExportSm(Ptr<Kiv::EntityManager> entityManager, Ptr<const Kiv::Dir> topoDbExportDir,
                               Cspf::IgpSource igp, Zonet::AddressFamily af,
                               Ptr<MvConfigMemtabTable> mvConfigMemtabTable)
    : entityManager_(std::move(entityManager)),
      topoDbExportDir_(std::move(topoDbExportDir)),
      igp_(igp),
      af_(af),
      mvConfigMemtabTable_(std::move(mvConfigMemtabTable)) {}

void TopoDbExportSm::handleInitialized() {
  followEach<Kiv::Dir::entityPtrAttr>(
      topoDbExportDir_, [this](const std::string& name, const Ptr<Kiv::Entity>& entity, const Ptr<Kiv::Entity>&) {
        watch<ExportPath::updateCompleteAttr>(Lumo::cast<ExportPath>(entity),
                                              [this, name] { handleTopoDbExportDir(name); });
        handleTopoDbExportDir(name);
      });
}

void TopoDbExportSm::handleTopoDbExportDir(const std::string& name) {
  TRACE_HANDLER(name);
  // The old entry leaves the cache first. Otherwise handleExportGone could find this very name and
  // keep the config that is going.
  const auto before = exportPathCache_.extract(name);
  const Export now = mount(name);
  if (now.config) {
    exportPathCache_[name] = now;
    mvConfigMemtabTable_->mvConfigIs(now.topoId, now.config);
  }
  // A failed mount gives a default topoId, which differs from the old one, so the old topology is
  // given up here too. With the same topoId, mvConfigIs above has already replaced the config.
  if (before && before.mapped().topoId != now.topoId) handleExportGone(before.mapped().topoId);
}

TopoDbExportSm::Export TopoDbExportSm::mount(const std::string& name) const {
  const auto exportPath = Lumo::cast<const ExportPath>(topoDbExportDir_->entityPtr(name));
  if (!exportPath || exportPath->af() != af_) return {};
  const Cspf::TopoId topoId = getTopoIdFromExportPath(*exportPath);
  if (topoId.igpSource != igp_) return {};
  auto config = entityManager_->mount<Cspf::MicroloopValidationConfig>(getMvConfigPath(*exportPath), Kiv::Access::read);
  return config ? Export{topoId, std::move(config)} : Export();
}

void TopoDbExportSm::handleExportGone(const Cspf::TopoId& topoId) {
  // If exports a and b both stand for topology T and a goes, b is still in the cache, and T gets
  // b's config instead of being deleted.
  for (const auto& [name, other] : exportPathCache_)
    if (other.topoId == topoId) return mvConfigMemtabTable_->mvConfigIs(topoId, other.config);
  mvConfigMemtabTable_->mvConfigDel(topoId);
}

}  // namespace MplsAgent::TiLfa
