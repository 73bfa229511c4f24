/*
 * Reads the properties of an instruction as plain numbers, whichever format stores them, and words
 * the errors about them. valueOf supplies the number that a rule compares with a ValueSet; if it
 * isn't in the set, brigPropError turns both back into text through kProperties, a table indexed
 * by InstProperty. The type size checks at the end need the machine model as well, so they are the
 * ones here that use the validator's state. Errors are raised against the instruction as a whole.
 */
#include "hsail_asm/inst_props.h"

#include <cstring>

#include "hsail_asm/operand_checks.h"
#include "hsail_asm/validate.h"

namespace HSAIL_ASM {

// ---- values ----

static AluModifier aluModifierOf(const Inst& inst) {
  // The formats are tried in turn and the last is taken without a test, so an instruction with
  // none of them is read through an empty InstCvt view.
  if (const InstMod i = inst) return i.modifier();
  if (const InstCmp i = inst) return i.modifier();
  return InstCvt(inst).modifier();
}

static BrigRound getRounding(const Inst& inst) {
  // InstBasic has no field for rounding, so the default follows from the opcode and the type.
  return InstBasic(inst) ? getDefRounding(inst.opcode(), inst.type()) : aluModifierOf(inst).round();
}

static BrigWidth widthOf(const Inst& inst) {
  if (const InstBar i = inst) return i.width();
  if (const InstBr i = inst) return i.width();
  if (const InstLane i = inst) return i.width();
  return InstMem(inst).width();
}

static bool isIndirect(const Inst& inst) {
  // The target is operand 0 of brn and operand 1 of the other opcodes in this format.
  const unsigned target = inst.opcode() == BRIG_OPCODE_BRN ? 0 : 1;
  return InstBr(inst) && OperandReg(inst.operand(target));
}

// The value of a property that two formats store.
template <class Format1, class Format2, class Read>
static unsigned eitherOf(const Inst& inst, Read read) {
  // The callers pass generic lambdas, because the reader is compiled once for each of the two
  // formats.
  const Format1 format = inst;
  return format ? read(format) : read(Format2(inst));
}

// Gives enums and flags alike as unsigned, so that one ValueSet type can describe the allowed
// values of any property. A new property needs a case here and an entry at the same position in
// kProperties.
unsigned valueOf(const Inst& inst, InstProperty property) {
  switch (property) {
    case InstProperty::type:
      return inst.type();
    case InstProperty::sourceType:
    // Read in the same way as the source type; the two are separate properties because messages
    // name them differently.
    case InstProperty::coordType:
      return getSrcType(inst);
    case InstProperty::imageType:
      return getImageType(inst);
    case InstProperty::pack:
      return getPacking(inst);
    case InstProperty::compare:
      return InstCmp(inst).compare();
    case InstProperty::round:
      return getRounding(inst);
    case InstProperty::ftz:
      return aluModifierOf(inst).ftz();
    case InstProperty::atomicOperation:
      return eitherOf<InstAtomic, InstAtomicImage>(inst, [](auto i) { return i.atomicOperation(); });
    case InstProperty::memoryOrder:
      return eitherOf<InstAtomic, InstBar>(inst, [](auto i) { return i.memoryOrder(); });
    case InstProperty::memoryScope:
      return eitherOf<InstAtomic, InstBar>(inst, [](auto i) { return i.memoryScope(); });
    case InstProperty::memoryFence:
      return InstBar(inst).memoryFence();
    case InstProperty::geometry:
      return eitherOf<InstImage, InstAtomicImage>(inst, [](auto i) { return i.geometry(); });
    case InstProperty::segment:
      return getSegment(inst);
    case InstProperty::width:
      return widthOf(inst);
    case InstProperty::isIndirect:
      return isIndirect(inst);
  }
  return 0;
}

// ---- messages ----

namespace {
// The functions take plain numbers so that properties of different enum types fit in one table.
struct PropertyTexts {
  const char* name;
  const char* (*textOf)(unsigned value);
  // Messages list values in the order of these names.
  const char* (*enumeratorOf)(unsigned value);
};

// Gives the conversion from a number to its enum the signature that the table needs. The result
// goes to strcmp, so a value that a rule allows must have a name.
template <class Enum>
const char* enumeratorOf(unsigned value) {
  return anyEnum2str(Enum(value));
}

// Messages write some values in full that HSAIL shortens or leaves out.
const char* orderText(unsigned order) {
  return order == BRIG_MEMORY_ORDER_RELAXED ? "relaxed" : memoryOrder2str(order);
}
const char* scopeText(unsigned scope) {
  return scope == BRIG_MEMORY_SCOPE_SYSTEM ? "system" : memoryScope2str(scope);
}
const char* segmentText(unsigned segment) {
  return segment == BRIG_SEGMENT_FLAT ? "flat" : segment2str(segment);
}
// The empty text for 0 becomes "none" in val2str.
const char* ftzText(unsigned isOn) { return isOn ? "ftz" : ""; }
const char* targetText(unsigned isRegister) { return isRegister ? "register" : "name"; }

// By InstProperty.
constexpr PropertyTexts kProperties[] = {
    {"type", typeX2str, enumeratorOf<BrigTypeX>},
    {"src type", typeX2str, enumeratorOf<BrigTypeX>},
    {"image type", typeX2str, enumeratorOf<BrigTypeX>},
    {"coord type", typeX2str, enumeratorOf<BrigTypeX>},
    {"packing", pack2str, enumeratorOf<BrigPack>},
    {"comparison operator", compareOperation2str, enumeratorOf<BrigCompareOperation>},
    {"rounding", round2str, enumeratorOf<BrigRound>},
    {"modifier", ftzText, ftzText},
    {"atomic operation", atomicOperation2str, enumeratorOf<BrigAtomicOperation>},
    {"memory order", orderText, enumeratorOf<BrigMemoryOrder>},
    {"memory scope", scopeText, enumeratorOf<BrigMemoryScope>},
    {"memory fence", memoryFence2str, enumeratorOf<BrigMemoryFence>},
    {"geom", imageGeometry2str, enumeratorOf<BrigImageGeometry>},
    {"storage class", segmentText, enumeratorOf<BrigSegment>},
    {"width", width2str, enumeratorOf<BrigWidth>},
    {"target", targetText, targetText},
};
const PropertyTexts& textsOf(InstProperty property) { return kProperties[unsigned(property)]; }

// A value without a text gives "none" if it is 0 and otherwise an empty string, which
// brigPropError takes as a sign to leave out the brackets.
std::string val2str(InstProperty property, unsigned value) {
  const char* text = textsOf(property).textOf(value);
  if (text && *text) return text;
  return value == 0 ? "none" : "";
}

const char* prop2str(InstProperty property) { return textsOf(property).name; }

std::vector<std::string> textsOf(InstProperty property, const ValueSet& allowed) {
  const auto enumeratorOf = textsOf(property).enumeratorOf;
  std::vector<unsigned> values;
  // A set can't list its members, so every possible number is tried.
  for (unsigned value = 0; value < ValueSet::kLimit; ++value)
    if (allowed.contains(value)) values.push_back(value);
  // Sorts by enumerator name, neither by number nor by the text shown, so renumbering an enum
  // leaves the messages as they are.
  std::sort(values.begin(), values.end(),
            [&](unsigned a, unsigned b) { return std::strcmp(enumeratorOf(a), enumeratorOf(b)) < 0; });
  std::vector<std::string> texts;
  for (const unsigned value : values) texts.push_back(val2str(property, value));
  return texts;
}

// The index -1 stands for the instruction itself rather than one of its operands. The message is
// built before the call even if the test holds.
void require(const Inst& inst, bool holds, SRef message) { Validator::validate(inst, -1, message, holds); }
}  // namespace

// Serves operands as well as properties. The singular wording is for exactly one text.
std::string PropValidator::expectedText(const std::vector<std::string>& allowed) {
  std::string text = allowed.size() == 1 ? ", expected: " : ", expected one of: ";
  for (size_t i = 0; i < allowed.size(); ++i) text += (i ? ", " : "") + allowed[i];
  return text;
}

// Doesn't compare anything itself: the caller has found that the value isn't in the set.
void PropValidator::brigPropError(const Inst& inst, InstProperty property, unsigned value,
                                  const ValueSet& allowed) {
  const std::string given = val2str(property, value);
  require(inst, false,
          std::string("Instruction has invalid ") + prop2str(property) +
              (given.empty() ? "" : " (" + given + ")") + expectedText(textsOf(property, allowed)));
}

// A condition on a single property arrives here as the same property twice and is named once. With
// type and round the message reads "Instruction has invalid combination of type and rounding".
void PropValidator::invalidVariant(const Inst& inst, InstProperty first, InstProperty second) {
  const std::string name = prop2str(first);
  require(inst, false,
          "Instruction has invalid " +
              (first == second ? name : "combination of " + name + " and " + prop2str(second)));
}

void PropValidator::invalidFormat(const Inst& inst, const ValueSet& kinds) {
  std::string expected;
// The included list expands this once for each of its items. The test of the base leaves out items
// that aren't instruction formats, even if their kind number is in the set. Names appear in the
// order of the list.
#define BRIG_ITEM(Class, Base, Kind, Size)                \
  if (std::is_same_v<Base, Inst> && kinds.contains(Kind)) \
    expected += expected.empty() ? #Class : " or " #Class;
#include "hsail_asm/brig_items.def"
  require(inst, false, "Invalid instruction format, expected " + expected);
}

// ---- sizes ----

void PropValidator::validateTypeSz(const Inst& inst, bool isSource, TypeSizeRule rule) const {
  // This rule depends on the segment as well as the machine model, and goes through the same
  // fitsSegment as the address operands do.
  if (rule == TYPESIZE_VALUES_SEG) {
    require(inst, fitsSegment(isSource ? getSrcType(inst) : inst.type(), getSegment(inst), machineType_),
            isSource ? "Src type must match segment kind and machine model"
                     : "Instruction type must match segment kind and machine model");
    return;
  }
  // These helpers return the message, empty if the size fits. The atomic rule makes no use of
  // isSource.
  const std::string problem = rule == TYPESIZE_VALUES_MODEL
                                  ? validateInstTypeSize(inst, machineType_, isSource)
                                  : validateAtomicTypeSize(inst, machineType_);
  require(inst, problem.empty(), problem);
}

}  // namespace HSAIL_ASM
