// Device code of the PD family, listed by hx5.
#include "sc/dump/disassemble.h"

#include <algorithm>
#include <sstream>
#include <vector>

namespace sc {

using namespace hx5;

namespace {

// The words without the zeros that fill the code's end: they would read as instructions.
uint64_t CountCode(const std::vector<uint32_t>& words) {
  // Searches from the end, so zeros between instructions still count. The words 5, 0, 7, 0, 0 give
  // 3, and code of nothing but zeros gives 0.
  const auto last = std::find_if(words.rbegin(), words.rend(), [](uint32_t word) { return word != 0; });
  return static_cast<uint64_t>(words.rend() - last);
}

}  // namespace

void TravoDisassembler::Disassemble(const void* code, uint32_t byteLength, const char* name,
                                    hx5_shader_type hx5Kind) const {
  if (byteLength == 0) return;
  if (name)
    DumpPrint(out_, "; -------- Disassembly of %s --------------------\n", name);
  else
    DumpPrint(out_, "; -------- Disassembly --------------------\n");

  std::vector<uint32_t> words(byteLength / 4);
  // Copied byte by byte, because the code may start at an address that isn't aligned for words.
  // Bytes behind the last whole word are left out.
  std::copy_n(static_cast<const uint8_t*>(code), words.size() * 4, reinterpret_cast<uint8_t*>(words.data()));

  // Declared before the context, which keeps a pointer to it, so that it is destroyed after the
  // context.
  std::ostringstream messages;
  const std::unique_ptr<hx5_state> context = hx5_new();
  context->messages = &messages;
  hx5_set_error_header(*context, "; ");
  hx5_setasic(*context, chip_.assembly);
  hx5_vm image = hx5_vm_new_ptr(0, words.size(), words.data());
  const auto listing =
      hx5_disasm(*context, image, 0, name ? name : "main", hx5Kind, {}, CountCode(words), HX5_DISASM_SWEEP);
  // The listing may be missing, and then the messages are still printed. Both pass through %s, as
  // their text may contain percent signs.
  DumpPrint(out_, "%s%s", listing ? listing->c_str() : "", messages.str().c_str());
}

}  // namespace sc
