/*
 * Prints stored BRIG items as text, with offsets left as numbers so that broken references stay
 * visible. Each public function goes through write(), which supplies a TextOutput and a
 * BrigDumper. The dumpItem template gets its body from brig_items.def: the macros write a heading
 * with begin(), then the fields through the helpers of the class, then an initializer's values.
 */
#include "hsail_asm/dump.h"

#include <iostream>
#include <stdexcept>

#include "hsail_asm/disasm_output.h"
#include "hsail_asm/names.h"

namespace HSAIL_ASM {
namespace {

// How an offset into a section is marked.
template <class Item>
constexpr char kLetter = Item::kSection == BRIG_SECTION_DIRECTIVE ? 'D'
                         : Item::kSection == BRIG_SECTION_CODE    ? 'I'
                                                                  : 'O';

// Holds no state but a reference to the output, which must outlive it.
class BrigDumper {
 public:
  explicit BrigDumper(TextOutput& out) : out_(out) {}

  // A line that tells the item's place, kind and size, and a line with its fields.
  template <class Family>
  void dumpItem(const Family& any);

 private:
  // Writes a heading such as "O@16 OperandReg(", followed by the kind's number and the size. The
  // source position is added if the item has one.
  void begin(SRef kindName, char section, const ItemBase& item) {
    out_ << '\n' << section << '@' << item.brigOffset() << ' ' << kindName << '(' << item.kind();
    out_ << ") size=" << item.size();
    if (const SourceInfo* where = item.srcInfo()) out_ << " // " << where->line << ':' << where->column;
    out_ << "\n\t";
  }

  // ---- fields, each "name=value; " ----

  void pNumField(SRef name, uint64_t value) { out_ << name << '=' << value << "; "; }

  template <class Enum>
  void pEnumField(SRef name, Enum value) {
    out_ << name << '=' << anyEnum2str(value) << '(' << unsigned(value) << "); ";
  }

  // Types are shown as numbers.
  template <class Number>
  void pField(SRef name, Number value) {
    if constexpr (std::is_enum_v<Number> && !std::is_same_v<Number, BrigTypeX>)
      pEnumField(name, value);
    else
      pNumField(name, value);
  }

  // The target isn't looked up, so an offset that leads nowhere is printed like a good one.
  void reference(SRef name, char section, uint32_t offset) {
    out_ << name << '=' << section << '@' << offset << "; ";
  }

  template <class Target>
  void list(SRef name, const TrailingRefs<Target>& items) {
    out_ << name << "={ ";
    // Uses the stored offsets, not the items behind them. The letter comes from the target class,
    // so it is right even if the item there is damaged.
    for (unsigned i = 0; i < items.size(); ++i) {
      if (i > 0) out_ << ',';
      out_ << kLetter<Target> << '@' << items.ref(i);
    }
    out_ << " }; ";
  }

  void pStringField(SRef name, const StringSection& strings, uint32_t offset) {
    out_ << name << "=S@" << offset;
    // The text is fetched after this test has passed; a bad offset is shown alone. Quoting escapes
    // line breaks, which keeps the field on one line.
    if (strings.holdsString(offset)) {
      out_ << '=';
      printStringLiteral(out_, strings.get(offset));
    }
    out_ << "; ";
  }

  void operands(const Inst& inst) {
    pEnumField("opcode", inst.opcode());
    pNumField("type", inst.type());
    // Unused slots are shown as well, as O@0.
    for (unsigned i = 0; i < Inst::kOperands; ++i)
      out_ << "operands[" << i << "]=O@" << inst.operandRef(i) << "; ";
  }

  // ---- records of bits ----

  void bits(AluModifier modifier) {
    // In these overloads the whole word comes first, then the parts decoded from it.
    pNumField("allBits", modifier.allBits);
    pNumField("round", modifier.round());
    pNumField("ftz", modifier.ftz());
  }
  void bits(MemoryModifier modifier) {
    pNumField("allBits", modifier.allBits);
    pNumField("aligned", modifier.aligned());
  }
  void bits(ExecutableModifier modifier) {
    pNumField("allBits", modifier.allBits);
    pNumField("linkage", modifier.linkage());
    pNumField("isDeclaration", modifier.isDeclaration());
  }
  void bits(SymbolModifier modifier) {
    bits(ExecutableModifier{modifier.allBits});  // it begins like this one
    pNumField("isConst", modifier.isConst());
    pNumField("isArray", modifier.isArray());
    pNumField("isFlexArray", modifier.isFlexArray());
  }
  void bits(SamplerModifier modifier) {
    pNumField("allBits", modifier.allBits);
    pNumField("filter", modifier.filter());
    pNumField("isUnnormalized", modifier.isUnnormalized());
  }

  // ---- values ----

  // The immediate's bytes as a value of its type, whatever number of bytes it gives itself.
  void pValue(const OperandImmed& immediate, unsigned at) {
    const unsigned size = valueSize(immediate.type());
    // `at` is where the bytes begin within the item, and the limit is the item's own size. With
    // `at` 8, an 8-byte value in a 12-byte item would end at 16, so nothing is printed.
    if (size == 0 || at + size > immediate.size()) return;
    out_ << "value=";
    printValue(out_, floatAsDecimal, immediate.type(),
               immediate.section()->data() + immediate.brigOffset() + at);
    out_ << "; ";
  }

  // The first values of an initializer.
  void pValueList(const DirectiveVariableInit& init) {
    constexpr size_t kShown = 10;
    const unsigned size = valueSize(init.type());
    if (size == 0) return;
    const SRef data = init.data();
    // Counts whole values; a rest too short for one is left out, so ten bytes of a 4-byte type
    // give two.
    const size_t count = data.size() / size;
    out_ << "values={ ";
    for (size_t i = 0; i < std::min(count, kShown); ++i) {
      if (i > 0) out_ << ", ";
      printValue(out_, floatAsDecimal, init.type(), data.data() + i * size);
    }
    if (count > kShown) out_ << ", ..." << count - kShown + 1 << " elems";
    out_ << " }; ";
  }
  // Lets BRIG_ITEM_END call pValueList for any item. The overload above wins for
  // DirectiveVariableInit, and the others write nothing.
  template <class Item>
  void pValueList(const Item&) {}

  TextOutput& out_;
};

#define BRIG_CODE(at) reference("code", 'I', item.code());
// A version shows only what it is made for.
#define BRIG_NUM(type_, name, at, initial) \
  if constexpr (!std::is_same_v<Item, DirectiveVersion> || std::is_enum_v<type_>) pField(#name, item.name());
// Shows both halves around the whole: 0x100000002 gives Lo 2, then 4294967298, then Hi 1.
#define BRIG_WIDE(name, at, initial)            \
  pNumField(#name "Lo", uint32_t(item.name())); \
  pNumField(#name, item.name());                \
  pNumField(#name "Hi", uint32_t(item.name() >> 32));
#define BRIG_MOD(type_, name, at) bits(item.name());
// A string field called data is skipped here; pValueList shows an initializer's data as typed
// values instead.
#define BRIG_STR(name, at, initial) \
  if (SRef(#name) != "data") pStringField(#name, item.container()->strings(), item.name##Ref());
#define BRIG_REF(Target, name, at) reference(#name, kLetter<Target>, item.name##Ref());
#define BRIG_LIST(Target, name, at, count) list(#name, item.name());
// Gives the number of registers but not their names.
#define BRIG_REGS(name, at, count)         \
  pNumField("elementCount", item.count()); \
  out_ << #name "=; ";
#define BRIG_ARGS(name, at) out_ << #name "=; ";
// Hands over the place of the bytes within the item, which pValue needs for its bounds test.
#define BRIG_BYTES(name, at, count) pValue(item, at);
// Leaves a brace open for BRIG_ITEM_END. The heading is written once the kind has matched, and an
// instruction's opcode, type and operands come before its other fields.
#define BRIG_ITEM(Class, Base, Kind, Size)                      \
  if constexpr (std::is_same_v<typename Class::Family, Family>) \
    if (const Class item = any) {                               \
      using Item [[maybe_unused]] = Class;                      \
      begin(#Class, kLetter<Class>, item);                      \
      if constexpr (std::is_same_v<Family, Inst>) operands(any);
#define BRIG_ITEM_END(Class) \
  pValueList(item);          \
  out_ << '\n';              \
  return;                    \
  }
// The first class that matches returns. An item that matches none writes nothing, not even a
// heading.
template <class Family>
void BrigDumper::dumpItem(const Family& any) {
#include "hsail_asm/brig_items.def"
}

template <class Print>
void write(std::ostream& out, Print print) {
  // The length limit applies to one call of write(), so a dump of a whole container counts its
  // three sections together.
  TextOutput text(out);
  try {
    BrigDumper dumper(text);
    print(dumper);
    // Must stay inside the try block, because the last buffered piece can also cross the limit.
    // Without it the end of the text would be lost.
    text.flush();
  } catch (const std::length_error&) {
    // Enough to see that the strings are damaged.
  }
}

}  // namespace

void dump(const BrigContainer& container, std::ostream& out) {
  write(out, [&](BrigDumper& dumper) {
    for (const Directive directive : container.directives()) dumper.dumpItem(directive);
    for (const Inst inst : container.insts()) dumper.dumpItem(inst);
    for (const Operand operand : container.operands()) dumper.dumpItem(operand);
  });
}
void dump(const BrigContainer& container) { dump(container, std::cout); }

void dumpItem(std::ostream& out, const Directive& directive) {
  write(out, [&](BrigDumper& dumper) { dumper.dumpItem(directive); });
}
void dumpItem(std::ostream& out, const Inst& inst) {
  write(out, [&](BrigDumper& dumper) { dumper.dumpItem(inst); });
}
void dumpItem(std::ostream& out, const Operand& operand) {
  write(out, [&](BrigDumper& dumper) { dumper.dumpItem(operand); });
}

}  // namespace HSAIL_ASM
