/*
 * Works out how the status tables must change to fit the present requests. The requests are
 * grouped by the path found for them, each distinct path gets an index, and the changes come back
 * as functions that have not run yet. Until the caller runs them, the tables stay as they were.
 */
#include "testbed/CspfService.h"

#include <algorithm>
#include <map>
#include <set>

namespace Testbed {

using Cspf::Lfa::kNoPqIdx;
using Cspf::Lfa::PqIdx;
using Cspf::Lfa::PqInfo;

CspfService::CspfService(const Router& router, Zonet::AddressFamily af, const std::string& client)
    : config(router.shared<Cspf::Config>(text("te/cspf/config/vrf/default/", af, "/", client))),
      status(router.shared<Cspf::Status>(text("te/cspf/status/vrf/default/", af, "/", client))) {}

std::vector<Cspf::PathConfig> CspfService::requests() const {
  std::vector<Cspf::PathConfig> all;
  for (const auto& request : config->pathConfig()) all.push_back(request);
  std::ranges::sort(all, {}, [](const auto& request) { return request.pathKey.id; });
  return all;
}

std::vector<std::function<void()>> CspfService::answers(const Find& find) const {
  std::vector<std::function<void()>> writes;
  std::map<PqInfo, std::vector<Cspf::PathConfig>> served;
  for (const auto& request : requests()) {
    // Each function captures a copy of the service, so it can still run after the original object
    // is gone.
    if (const auto path = find(request))
      served[*path].push_back(request);
    else
      writes.emplace_back([*this, request] { answerIs(request, kNoPqIdx); });
  }
  for (const auto& answer : status->pathStatus())
    if (!config->pathConfigHas(answer.pathKey))
      writes.emplace_back([*this, key = answer.pathKey] { status->pathStatusDel(key); });

  std::map<PqInfo, PqIdx> kept;
  std::set<PqIdx> used;
  for (PqInfo result : status->pqInfo()) {
    // The index is taken out before the lookup, since the paths in served carry none and would
    // never compare equal otherwise.
    const PqIdx index = std::exchange(result.pqIdx, kNoPqIdx);
    if (index == kNoPqIdx) continue;  // an answer with this index says that there is no path
    // If the table holds the same path twice, only the first index is kept; the other becomes
    // free.
    if (served.contains(result) && kept.emplace(result, index).second) used.insert(index);
  }
  // With 0 and 2 kept, the first new path gets 1 and the next one 3.
  PqIdx next = 0;
  for (const auto& [path, users] : served) {
    while (used.contains(next)) ++next;
    PqInfo result = path;
    result.pqIdx = kept.contains(path) ? kept[path] : next;
    used.insert(result.pqIdx);
    writes.emplace_back([*this, result] { resultIs(result); });
    for (const auto& request : users)
      writes.emplace_back([*this, request, index = result.pqIdx] { answerIs(request, index); });
  }
  // Runs after all indexes are given out. An index that was reused is not deleted, as the deletion
  // might run after the new result is written.
  for (const PqInfo& result : status->pqInfo())
    if (!used.contains(result.pqIdx)) writes.emplace_back([*this, index = result.pqIdx] { resultDel(index); });
  return writes;
}

}  // namespace Testbed
