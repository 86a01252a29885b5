#include "platform/kiv/value/Fields.h"

#include <cstdlib>
#include <random>

namespace Kiv {
namespace {

HashSecret chooseSecret() {
  std::random_device device;
  const char* given = std::getenv("HASH_SEED");
  std::mt19937_64 random(given ? std::strtoull(given, nullptr, 10) : uint64_t{device()} << 32 | device());
  return {random(), random()};
}

}  // namespace

// Initialised before any other static object, because the constructors of some compute hashes.
[[gnu::init_priority(101)]] const HashSecret hashSecret = chooseSecret();

}  // namespace Kiv
