#include "platform/host/Console.h"

#include <sstream>

#include "platform/lumo/Report.h"

namespace AgentBase {

std::optional<std::string> execute(Host& host, const std::string& line) {
  std::istringstream words(line);
  std::string verb, first, second;
  words >> verb >> first >> second;

  bool done = true;
  if (verb == "load")
    done = host.load(first);
  else if (verb == "start")
    done = host.start(first, second);
  else if (verb == "stop")
    done = host.stop(first);
  else if (verb == "restart")
    done = host.stop(first) && host.start(first);
  else if (verb == "crash")
    done = host.crash(first);
  else if (verb == "switchover")
    host.switchover();
  else if (verb == "send") {
    std::string command;
    words.get();  // the blank before the command
    std::getline(words, command);
    return host.command(first, second, command);
  } else if (!verb.empty()) {
    Lumo::report("unknown line \"" + line + "\": it begins with load, start, stop, restart, crash, switchover or send");
    done = false;
  }
  return done ? std::optional<std::string>("") : std::nullopt;
}

}  // namespace AgentBase
