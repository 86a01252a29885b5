#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "platform/cspf/Status.h"
#include "testbed/Router.h"

namespace Testbed {

// Plays the CSPF service for one client and address family. It answers only when it is told to: with a result of the
// caller's choice, or all requests at once by a function that finds repair paths.
class CspfService {
 public:
  explicit CspfService(const Router& router, Zonet::AddressFamily af = Zonet::AddressFamily::ipv4,
                       const std::string& client = "tilfaisis");

  // In the order of their ids.
  std::vector<Cspf::PathConfig> requests() const;
  void resultIs(const Cspf::Lfa::PqInfo& result) const { status->pqInfoIs(result); }
  void resultDel(Cspf::Lfa::PqIdx index) const { status->pqInfoDel(index); }
  void answerIs(const Cspf::PathConfig& request, Cspf::Lfa::PqIdx index) const {
    status->pathStatusIs({request.pathKey, index, request.refreshReqSeq});
  }

  // A repair path without its index; nothing when there is none.
  using Find = std::function<std::optional<Cspf::Lfa::PqInfo>(const Cspf::PathConfig&)>;
  // The writes that answer the present requests and take back all else, to be made in any order. Equal paths share a
  // result. A new one takes the lowest index that no request needs any more, also where that is still in the table.
  std::vector<std::function<void()>> answers(const Find& find) const;

  const Ptr<Cspf::Config> config;
  const Ptr<Cspf::Status> status;
};

}  // namespace Testbed
