/*
 * Records and reports damage in BRIG, and checks the references of directives and operands. The
 * macros below turn the item list in brig_items.def into the body of checkReferences, with one
 * branch for each class of the family. Findings pass through invalid() to report(), which sets
 * errorSeen_ and writes a line if there is an error stream.
 */
#include "hsail_asm/disasm.h"

// What is wrong with the BRIG that a disassembler prints.
namespace HSAIL_ASM {

template <class... Pieces>
void Disassembler::report(const Pieces&... pieces) {
  // Set before the stream is looked at, so errors count even when nobody reads the messages.
  errorSeen_ = true;
  if (!errStream_) return;
  TextOutput line(*errStream_);
  (line << ... << pieces) << '\n';
  // TextOutput doesn't flush when destroyed, so without this the message would be lost.
  line.flush();
}

// Returns a marker that the caller may print in place of the value or drop.
SRef Disassembler::invalid(SRef field, uint64_t value) {
  report("Invalid Brig::", field, " value ", value);
  return "/*INVALID*/";
}

void Disassembler::unsupported(SRef what, unsigned number, const ItemBase& item) {
  report("Unsupported ", what, ' ', number, " at offset ", item.brigOffset());
  outStream_ << "/* Unsupported " << what << ' ' << number << " */";
}

void Disassembler::tooLong() { report("Text is too long"); }

// ---- references ----

void Disassembler::checkReference(SRef field, uint32_t offset, bool found) {
  // Offset 0 stands for no reference and passes.
  if (offset != 0 && !found) invalid(field, offset);
}

// Names the first bad reference of a list.
template <class Target>
void Disassembler::checkList(SRef field, const TrailingRefs<Target>& list, SRef countField, unsigned count) {
  // A list cut short is reported, and the entries that are there are still checked.
  if (list.size() < count) invalid(countField, count);
  for (unsigned i = 0; i < list.size(); ++i) {
    bool found;
    if constexpr (std::is_same_v<Target, SRef>)
      found = container_.strings().holdsString(list.ref(i));
    else
      found = bool(list[i]);
    if (list.ref(i) != 0 && !found) return void(invalid(field, list.ref(i)));
  }
}

#define BRIG_STR(name, at, initial) \
  checkReference(#name, item.name##Ref(), container_.strings().holdsString(item.name##Ref()));
// Those of a kernel or function may name the end of the section; printExecutable checks them.
#define BRIG_REF(Target, name, at)                             \
  if constexpr (!std::is_base_of_v<DirectiveExecutable, Item>) \
    checkReference(#name, item.name##Ref(), bool(item.name()));
#define BRIG_LIST(Target, name, at, count) checkList(#name, item.name(), #count, item.count());
// Registers are named by strings, so checkList takes its holdsString branch for them.
#define BRIG_REGS(name, at, count) BRIG_LIST(SRef, name, at, count)
#define BRIG_ARGS(name, at)                                                  \
  if (item.name().size() < unsigned(item.inArgCount()) + item.outArgCount()) \
    invalid(#name, item.name().size());
#define BRIG_BYTES(name, at, count) \
  if (item.name().size() < item.count()) invalid(#count, item.count());
// Opens a brace that BRIG_ITEM_END closes after returning, so the two must stay paired. The outer
// test drops classes of other families at compile time.
#define BRIG_ITEM(Class, Base, Kind, Size)                      \
  if constexpr (std::is_same_v<typename Class::Family, Family>) \
    if (const Class item = any) {                               \
      using Item [[maybe_unused]] = Class;
#define BRIG_ITEM_END(Class) \
  return;                    \
  }
template <class Family>
void Disassembler::checkReferences(const Family& any) {
#include "hsail_asm/brig_items.def"
}
template void Disassembler::checkReferences(const Directive&);
template void Disassembler::checkReferences(const Operand&);

}  // namespace HSAIL_ASM
