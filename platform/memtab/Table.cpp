/*
 * Counts the corruptions found in a collection but reports only the first, so repeated reads of a
 * bad entry give one line.
 */
#include "platform/memtab/Table.h"

#include "platform/lumo/Report.h"

namespace KivMemtab {

void CollectionControl::doCorruptionDetected(const std::string& message) {
  if (++corruptions_ == 1) Lumo::report(message);
}

}  // namespace KivMemtab
