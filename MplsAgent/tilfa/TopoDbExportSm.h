#pragma once
#include <map>

#include "MplsAgent/tilfa/Topologies.h"
#include "platform/kiv/EntityManager.h"
#include "platform/kiv/StateMachine.h"

namespace MplsAgent::TiLfa {
// Follows the topologies that one IGP exports for one address family, and keeps the MicroloopValidationConfig of each
// in mvConfigMemtabTable. Where several exports name the same topology, the table has the config of one of them.
class TopoDbExportSm final : public Kiv::StateMachine {
 public:
  TopoDbExportSm(Ptr<Kiv::EntityManager> entityManager, Ptr<const Kiv::Dir> topoDbExportDir, Cspf::IgpSource igp,
                 Zonet::AddressFamily af, Ptr<MvConfigMemtabTable> mvConfigMemtabTable);

 private:
  struct Export {
    Cspf::TopoId topoId;
    Ptr<const Cspf::MicroloopValidationConfig> config;
  };

  void handleInitialized() override;
  void handleTopoDbExportDir(const std::string& name);
  // Without a config when the name stands for no export of this IGP and family.
  Export mount(const std::string& name) const;
  void handleExportGone(const Cspf::TopoId& topoId);

  const Ptr<Kiv::EntityManager> entityManager_;
  const Ptr<const Kiv::Dir> topoDbExportDir_;
  const Cspf::IgpSource igp_;
  const Zonet::AddressFamily af_;
  const Ptr<MvConfigMemtabTable> mvConfigMemtabTable_;
  std::map<std::string, Export> exportPathCache_;
};

}  // namespace MplsAgent::TiLfa
