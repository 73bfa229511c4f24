/*
 * Turns the lines of a metadata block into records. parseItem() starts with the keyword as the
 * current token and picks the method that reads the fields behind it, mostly through takeField(),
 * whose overload follows from the type of the member to fill. Line ends give no tokens, so a
 * method stops at the first token that it can't use. A field too many then reaches parseItem() as
 * an unknown item, and a missing one makes take() throw; both are syntax errors.
 */
#include "finalizer/kivil_text/parser.h"

// The lines of a metadata block: a keyword and its fields.
namespace llvm {
inline namespace kivil {

// ---- fields ----

void KIVILMDParser::takeField(uint32_t& number) {
  take(':');
  number = takeNumber();
}

void KIVILMDParser::takeField(std::string& words) {
  take(':');
  // Nothing between two colons gives an empty text, not an error.
  words = takeWords("");
}

void KIVILMDParser::takeField(bool& negatedFlag) {
  take(':');
  // The line tells the opposite of the member: 0 sets it, other numbers clear it.
  negatedFlag = takeNumber() == 0;
}

// The fields are pointers to members, in the order in which the line has them. The fold over the
// comma operator runs from left to right, so changing the order of the arguments changes which
// field goes where.
template <class Record, class... Fields>
std::unique_ptr<Record> KIVILMDParser::parseArgument(std::string keyword, Fields... fields) {
  auto record = std::make_unique<Record>(std::move(keyword));
  takeField(record->argName);
  (takeField((*record).*fields), ...);
  return record;
}

// ---- lines ----

std::unique_ptr<MDType> KIVILMDParser::parseItem() {
  const int kind = token_.kind;
  // Kind and text are saved, because advance() replaces token_.
  std::string keyword(token_.text);
  advance();
  switch (kind) {
    case KIVILToken::INT_ITEM:
      return parseNumberItem(std::move(keyword));
    case KIVILToken::INTLIST_ITEM:
      return parseListItem(std::move(keyword));
    case KIVILToken::MESSAGE_ITEM:
      return parseMessage(std::move(keyword));
    case KIVILToken::STRING_ITEM: {
      auto record = std::make_unique<MDStrings>(std::move(keyword));
      takeField(record->value);
      return record;
    }
    case KIVILToken::FLAG_ITEM:
      return std::make_unique<MDFlag>(std::move(keyword));
    case KIVILToken::MEMORY:
      return parseMemory(std::move(keyword));
    case KIVILToken::PRINTF:
      return parsePrintf(std::move(keyword));
    case KIVILToken::REFLECTION:
      return parseNamedNumber<MDReflection>();
    case KIVILToken::CONSTARG:
      return parseNamedNumber<MDConstArg>();
    case KIVILToken::SAMPLER:
      return parseArgument<MDSampler>(std::move(keyword), &MDSampler::id, &MDSampler::negatedFlag,
                                      &MDSampler::value);
    case KIVILToken::IMAGE:
      return parseArgument<MDImage>(std::move(keyword), &MDImage::dimension, &MDImage::access, &MDImage::id,
                                    &MDImage::constantBuffer, &MDImage::offset);
    case KIVILToken::SEMAPHORE:
      return parseArgument<MDSemaphore>(std::move(keyword), &MDSemaphore::id, &MDSemaphore::constantBuffer,
                                        &MDSemaphore::offset);
    case KIVILToken::COUNTER:
      return parseArgument<MDCounter>(std::move(keyword), &MDCounter::width, &MDCounter::id,
                                      &MDCounter::constantBuffer, &MDCounter::offset);
    case KIVILToken::VALUE:
      return parseArgument<MDValue>(std::move(keyword), &MDValue::type, &MDValue::elements,
                                    &MDValue::constantBuffer, &MDValue::offset);
    case KIVILToken::POINTER:
      return parsePointer(std::move(keyword));
    default:
      // The end of the input comes here, too, so a block without its closing line ends the loop in
      // parseMetadataBlock().
      throw SyntaxError();
  }
}

// The number may be missing when a kernel needs none. Such a line tells nothing.
std::unique_ptr<MDType> KIVILMDParser::parseNumberItem(std::string keyword) {
  take(':');
  // parseMetadataBlock() leaves out a null record and goes on with the next line.
  if (!isAt(KIVILToken::NUMBER)) return nullptr;
  auto record = std::make_unique<MDInt>(std::move(keyword));
  record->value = takeNumber();
  return record;
}

std::unique_ptr<MDType> KIVILMDParser::parseListItem(std::string keyword) {
  auto record = std::make_unique<MDIntList>(std::move(keyword));
  // Each colon adds one value: ";version:3:1:104" gives 3, 1 and 104. A list without values is a
  // syntax error.
  do takeField(record->values.emplace_back());
  while (isAt(':'));
  return record;
}

std::unique_ptr<MDType> KIVILMDParser::parseMessage(std::string keyword) {
  auto record = std::make_unique<MDStrings>(std::move(keyword));
  takeField(record->value);
  take(':');
  // The scanner drops the blanks between words, so they are joined with one blank each:
  // ";error:E1:out   of memory" gives "E1:out of memory".
  record->value += ":" + takeWords(" ");
  return record;
}

// These records are named by what the line tells.
template <class Record>
std::unique_ptr<MDType> KIVILMDParser::parseNamedNumber() {
  // The name stands behind the value, so the record starts without one and the keyword isn't kept.
  auto record = std::make_unique<Record>(std::string());
  takeField(record->value);
  takeField(record->name);
  return record;
}

// Either a kind of memory with its size, or a flag.
std::unique_ptr<MDType> KIVILMDParser::parseMemory(std::string keyword) {
  take(':');
  std::string word = takeText();
  // ";memory:hwlocal:128" has a second colon and gives a record of memory. ";memory:64bitABI" has
  // none and gives a flag that is named "64bitABI", without the keyword.
  if (!isAt(':')) return std::make_unique<MDFlag>(std::move(word));
  auto record = std::make_unique<MDMemory>(std::move(keyword));
  record->memory = std::move(word);
  takeField(record->size);
  return record;
}

std::unique_ptr<MDType> KIVILMDParser::parsePrintf(std::string keyword) {
  auto record = std::make_unique<MDPrintf>(std::move(keyword));
  takeField(record->values.emplace_back());
  // Numbers are values until the first word, which is the format: ";printf:1:2:4:8:fmt" gives the
  // values 1, 2, 4 and 8 and the format "fmt". The loop takes the colon in front of the format as
  // well.
  for (take(':'); isAt(KIVILToken::NUMBER); take(':')) record->values.push_back(takeNumber());
  record->format = takeText();
  return record;
}

// How the kernel uses the memory may be missing, all of it or what follows the access.
std::unique_ptr<MDType> KIVILMDParser::parsePointer(std::string keyword) {
  auto record = parseArgument<MDPointer>(std::move(keyword), &MDPointer::type, &MDPointer::elements,
                                         &MDPointer::constantBuffer, &MDPointer::offset, &MDPointer::memory,
                                         &MDPointer::buffer, &MDPointer::alignment);
  if (isAt(':')) takeField(record->access);
  // These two come as a pair; a line with just the first is a syntax error.
  if (isAt(':')) {
    takeField(record->isVolatile);
    takeField(record->isRestrict);
  }
  return record;
}

}  // namespace kivil
}  // namespace llvm
