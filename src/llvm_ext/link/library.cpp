// Finds a function in the index of the built-in library.
#include "llvm_ext/link/library.h"

#include <algorithm>

#include "llvm_ext/link/library_data.h"

namespace kiv {

// A binary search in the sorted index stops at the first entry whose name isn't less than the
// wanted one, so equality must still be tested. Every width but 64 picks the 32-bit library.
const LibraryDescriptor* findLibraryModule(std::string_view name, unsigned pointerBits) {
  const StoredLibrary& library = pointerBits == 64 ? kLibrary64 : kLibrary32;
  const StoredLibrary::Entry* const end = library.index + library.indexSize;
  const StoredLibrary::Entry* const found = std::partition_point(
      library.index, end, [&](const StoredLibrary::Entry& entry) { return library.nameOf(entry) < name; });
  return found != end && library.nameOf(*found) == name ? &library.modules[found->module] : nullptr;
}

}  // namespace kiv
