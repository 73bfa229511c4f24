// An operand is its register's prefix, a number or indices in brackets, and a write mask or a swizzle with
// modifiers.
#include "ilc/kivil/operand_text.h"

#include <algorithm>

namespace ilc::kivil {
namespace {

// Writes operands in the form that the operand parser reads. Both textOf() functions join a prefix
// and the text of the indices, then add a mask, or a swizzle and modifiers, if the operand has
// any. indexText() calls textOf() again for a register within an index, so nested indices unfold
// by recursion. Modifiers of a result are written by a function of their own because they go
// before the destination. Several fields that have no valid text show up as "!!!" marks.
constexpr const char* kShifts[] = {"", "_x2", "_x4", "_x8", "_d2", "_d4", "_d8"};
// Filled up to eight entries, so that the codes 5 to 7 give no text.
constexpr const char* kRoundings[] = {"", "_rte", "_rtp", "_rtn", "_rtz", "", "", ""};
constexpr const char* kFlushes[] = {"", "_fall", "_fout", "_fin", "_fnone", "", "", ""};
constexpr const char* kDivisors[] = {"", "y", "z", "w", "unknown"};
constexpr char kChannels[] = "xyzw";

std::string prefixOf(const Operand& operand, bool isPixelProgram) {
  const RegisterFileInfo& file = operand.fileInfo();
  // Has to come before the strings are made, since a std::string can't be built from null.
  if (!file.prefix) return "!!!invalidRegType!!!";
  return isPixelProgram ? file.pixelPrefix : file.prefix;
}

// What follows an operand's prefix for one of its indices.
std::string indexText(const Operand& operand, const Index& index, bool isArray, bool isPixelProgram) {
  const std::string number = std::to_string(index.number);
  const bool isOutput = operand.file == RegisterFile::GenericOutput;
  // A numbered array begins with its number and puts the index behind it: number 3 and offset 7
  // give "3[7]".
  std::string text = isArray && operand.fileInfo().has(RegisterFileInfo::Numbered) ? number : "";
  switch (index.base) {
    case Index::Base::None:
      if (isArray) return text + '[' + std::to_string(index.offset) + ']';
      if (operand.fileInfo().has(RegisterFileInfo::Unnumbered)) return text;
      return operand.hasSecond || operand.file == RegisterFile::This ? '[' + number + ']' : number;
    case Index::Base::Loop:
    case Index::Base::Address:
      text += index.base == Index::Base::Loop ? "[al" : "[a" + std::to_string(index.addressRegister);
      // The first component is implied and not written. The string has eight places, so codes up
      // to 7 give a character.
      if (index.component != 0) text += std::string(".") + "xyzw01??"[index.component];
      // An array shows its offset even if it is 0, other registers their number only if it isn't.
      // Address register 0 with component 1 and offset 4 gives "[a0.y+4]" for an array.
      if (isArray && !isOutput)
        text += '+' + std::to_string(index.offset);
      else if (index.number != 0)
        text += '+' + number;
      return text + ']';
    case Index::Base::Register:
      text += '[' + textOf(*index.baseRegister, isPixelProgram);
      // A generic output has one sum for both parts: offset 2 and number 3 give "+5".
      if (index.hasOffset) text += '+' + std::to_string(index.offset + (isOutput ? index.number : 0));
      return text + ']';
  }
  return text;
}

std::string swizzle(const Source& operand) {
  std::string letters;
  for (const uint8_t select : operand.select) {
    if (select > Source::One) return "!!!invalidCompSel!!!";
    letters += "xyzw01"[select];
  }
  // The plain order is implied and gives no text. Four equal channels shrink to one letter, as in
  // ".x", but constants don't and stay ".1111".
  if (letters == "xyzw") return "";
  const bool isOneLetter = operand.select[0] <= Source::W && letters == std::string(4, letters[0]);
  return '.' + (isOneLetter ? letters.substr(0, 1) : letters);
}

std::string sourceModifiers(const Source& operand) {
  std::string text;
  if (operand.negate != 0) {
    text += "_neg(";
    for (int channel = 0; channel < 4; ++channel)
      if (operand.negate >> channel & 1) text += kChannels[channel];
    text += ')';
  }
  if (operand.invert) text += "_invert";
  if (operand.sign) text += "_sign";
  if (operand.absolute) text += "_abs";
  // A source read with "_bx2" has both flags, so it comes out as "_bias_x2".
  if (operand.bias) text += "_bias";
  if (operand.timesTwo) text += "_x2";
  if (operand.divideBy != 0)
    text += std::string("_divcomp(") +
            (operand.divideBy < std::size(kDivisors) ? kDivisors[operand.divideBy] : "!!!invalid!!!") + ')';
  if (operand.clamp) text += "_clamp";
  return text;
}

}  // namespace

std::string textOf(const Destination& operand, bool isPixelProgram) {
  std::string text = prefixOf(operand, isPixelProgram);
  if (operand.hasSecond)
    text += '[' + std::to_string(operand.number()) + "][" + std::to_string(operand.second.number) + ']';
  else
    text += indexText(operand, operand.index, operand.isArray(), isPixelProgram);
  const auto isWritten = [](uint8_t write) { return write == Destination::Value; };
  // A mask that writes all channels says nothing new and is left out.
  if (!operand.hasModifiers || std::all_of(operand.write, std::end(operand.write), isWritten)) return text;
  text += '.';
  for (int channel = 0; channel < 4; ++channel)
    text += isWritten(operand.write[channel]) ? kChannels[channel] : "_?01"[operand.write[channel]];
  return text;
}

std::string textOf(const Source& operand, bool isPixelProgram) {
  std::string text = prefixOf(operand, isPixelProgram) +
                     indexText(operand, operand.index, operand.isArray(), isPixelProgram);
  if (operand.hasSecond) text += indexText(operand, operand.second, false, isPixelProgram);
  // Without hasModifiers, the selections aren't written, whatever they are.
  return operand.hasModifiers ? text + swizzle(operand) + sourceModifiers(operand) : text;
}

std::string textOfResultModifiers(const Destination& operand) {
  // The order is fixed: with saturate, shift 1 and rounding 4, the text is "_sat_x2_rtz".
  std::string text = operand.saturate ? "_sat" : "";
  text += operand.shift < std::size(kShifts) ? kShifts[operand.shift] : "!!!invalidShift!!!";
  return text + kRoundings[operand.rounding] + kFlushes[operand.flush];
}

}  // namespace ilc::kivil
