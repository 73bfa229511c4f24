// Reads a text's operands.
#pragma once
#include "ilc/kivil/statement.h"
#include "ilc/kivil/text_cursor.h"

namespace ilc::kivil {

// What is done with a result before it is written, such as "_sat". It stands before the destination.
struct ResultModifier {
  const char* text;
  uint8_t Destination::*field;  // null for `saturate`
  uint8_t value;

  void applyTo(Destination& destination) const;
};

// The one that a text begins with; null when none does.
const ResultModifier* findResultModifier(std::string_view text);

// 0 to 3 for the letters of components and colours, -1 for others.
int componentOf(char letter);

class OperandParser {
 public:
  explicit OperandParser(TextCursor& cursor) : cursor_(cursor) {}

  // `modifiers` holds those that were read before.
  Destination destination(Destination modifiers = {});
  Source source() { return source(0); }

  // The program declares its inputs and outputs by usage: "v" and "o" are others then.
  bool hasGenericIo = false;
  bool readsFog = false;

 private:
  Source source(int depth);
  void readRegister(Operand& operand, int depth);
  void readIndex(Index& index, bool isArray, int depth);
  void readMask(Destination& destination);
  void readSwizzle(Source& source);
  void readSourceModifier(Source& source);
  void readNegation(Source& source);
  void readDivisor(Source& source);

  TextCursor& cursor_;
};

}  // namespace ilc::kivil
