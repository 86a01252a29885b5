/*
 * Sends the driver a command and reduces its answer to success or failure, tracing the errno of a
 * failure.
 */
#include "platform/zok/IoctlDrv.h"

#include <cerrno>

#include "platform/trace/Trace.h"

namespace Zok {

TRACE_MODULE("IoctlDrv");

bool IoctlDrvInterface::tell(const std::string& text) {
  if (command(text) >= 0) return true;
  TRACE_AT(1, "{} failed with errno: {}", text, errno);
  return false;
}

}  // namespace Zok
