/*
 * Describes a BRIG program for debuggers: walks its directives and instructions, hands what it
 * finds to libdwarf and keeps the finished image until it is stored in the program. generate()
 * sets up DwarfImage, then DwarfProducer on top of it, then ProgramDescriber, which reads the
 * container and calls the producer. When the walk is over, libdwarf calls back to create its
 * sections in the image, and their bytes are added and written out. Offsets in the code and
 * directive sections serve as addresses throughout, tied to two section symbols by relocations.
 * Failures travel as exceptions up to generate(), which turns them into a message and false.
 */
#include "hsail_asm/debug_info.h"

#include <libdwarf/dwarf.h>
#include <libdwarf/libdwarf.h>

#include <algorithm>
#include <ostream>
#include <stdexcept>
#include <utility>

#include "hsail_asm/builder.h"
#include "support/elf_image.h"

// The program's description is a tree of entries and a table of lines. libdwarf encodes them as sections,
// which go into an ELF image of their own; its bytes are what a program stores.
namespace BrigDebug {
namespace {

using namespace HSAIL_ASM;

// What DWARF leaves to vendors.
constexpr Dwarf_Tag DW_TAG_HSA_argument_scope = 0x8000;
// This and the next attribute are flags: present with the value 1 where they hold, left out where
// they don't.
constexpr Dwarf_Half DW_AT_HSA_is_kernel = 0x3000;
constexpr Dwarf_Half DW_AT_HSA_is_outParam = 0x3001;
constexpr Dwarf_Unsigned kHsailLanguage = 0x9000;

// Thrown when libdwarf or the writing of the image fails. It doesn't leave generate(), whose
// handler takes every std::exception.
class Error : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// ---- the image ----

// Two of its sections are empty: they stand for the program's code and directives, so that addresses can
// refer to them. Each section from these on has a symbol.
class DwarfImage {
 public:
  DwarfImage();

  // Gives the section's symbol.
  uint32_t addSection(kcl::ElfSection section);
  // The bytes must live until the image is written.
  void addBytes(uint32_t section, uint8_t* bytes, uint64_t size);
  // Comes last: a section added afterwards would bring a symbol that the symbol table's info
  // doesn't count.
  std::vector<uint8_t> finalizeElf();

  uint32_t codeSymbol() const { return codeSymbol_; }
  uint32_t directiveSymbol() const { return directiveSymbol_; }
  // Names the section just created only when asked directly after addSection, before another one
  // is added.
  uint32_t lastSection() const { return image_.sectionCount() - 1; }

 private:
  static constexpr uint16_t kBrigMachine = 0xAF5A;
  static constexpr uint32_t kRelocationSize = 8;  // an offset, and a symbol above a type in the lowest byte
  static constexpr uint32_t kCodeAddress = 4, kDirectiveAddress = 5;  // types

  void setRelocationTypes(uint8_t* relocations, uint64_t size) const;

  // The class must agree with DW_DLC_POINTER32 in DwarfProducer, since relocated addresses take 4
  // bytes.
  kcl::ElfImage image_{{kcl::ElfClass::k32, kcl::ElfByteOrder::kLittle}};
  uint32_t codeSymbol_ = 0;
  uint32_t directiveSymbol_ = 0;
};

// The order matters. The name table comes first because the symbol table links to it by number,
// and the symbol table must be set before the private addSection runs, which adds a symbol for its
// section and links relocations to that table.
DwarfImage::DwarfImage() {
  image_.type = kcl::elf::kTypeRelocatable;
  image_.machine = kBrigMachine;
  const uint32_t names = image_.addSection({".shstrtab", kcl::elf::kStringTable, kcl::elf::kStrings});
  image_.setNameTable(names);
  image_.setSymbolTable(image_.addSection({".symtab", kcl::elf::kSymbolTable, 0, 4, names}));
  directiveSymbol_ = addSection({".brigdirectives", kcl::elf::kNoBits});
  codeSymbol_ = addSection({".brigcode", kcl::elf::kNoBits});
}

// Gives the number of the symbol, not of the section; lastSection() tells the latter. For
// relocation sections the link that the caller passed is replaced by the image's own symbol table,
// which their symbol numbers refer to.
uint32_t DwarfImage::addSection(kcl::ElfSection section) {
  section.alignment = 4;
  if (section.type == kcl::elf::kRel || section.type == kcl::elf::kRela) section.link = image_.symbolTable();
  if (section.type == kcl::elf::kRel) section.entrySize = kRelocationSize;
  const uint32_t index = image_.addSection(std::move(section));
  return image_.addSymbol({{}, 0, 0, kcl::elf::kSectionSymbol, 0, index});
}

// Relocations are changed in place, in the caller's memory, before they are appended; this is why
// the bytes aren't const.
void DwarfImage::addBytes(uint32_t section, uint8_t* bytes, uint64_t size) {
  if (image_.section(section).type == kcl::elf::kRel) setRelocationTypes(bytes, size);
  image_.append(section, bytes, size, 1);
}

void DwarfImage::setRelocationTypes(uint8_t* relocations, uint64_t size) const {
  for (uint64_t at = 0; kcl::fits(at, kRelocationSize, size); at += kRelocationSize) {
    uint8_t* info = relocations + at + 4;
    const uint32_t symbol = kcl::loadAs<uint32_t>(info) >> 8;
    if (symbol == codeSymbol_) kcl::storeAs(info, symbol << 8 | kCodeAddress);
    if (symbol == directiveSymbol_) kcl::storeAs(info, symbol << 8 | kDirectiveAddress);
  }
}

std::vector<uint8_t> DwarfImage::finalizeElf() {
  // In ELF this field holds the number of the first symbol that isn't local, so with local symbols
  // alone it equals their count. It can be set only now, when no more sections will come.
  image_.section(image_.symbolTable()).info = image_.symbolCount();  // all are local
  std::optional<std::vector<uint8_t>> bytes = image_.write();
  if (!bytes) throw Error("the debug information is too large");
  return std::move(*bytes);
}

// ---- the encoder ----

// Entries, their attributes and the lines, as libdwarf takes them. It keeps copies of all texts.
class DwarfProducer {
 public:
  using Entry = Dwarf_P_Die;

  explicit DwarfProducer(DwarfImage& image);
  ~DwarfProducer();
  DwarfProducer(const DwarfProducer&) = delete;
  DwarfProducer& operator=(const DwarfProducer&) = delete;

  // The entry without a parent is the program's, and there is one.
  Entry addEntry(Dwarf_Tag tag, Entry parent);
  Dwarf_Unsigned addFile(std::string name);

  void addName(Entry entry, SRef name);
  void addProducer(Entry entry, std::string name);
  void addDirectory(Entry entry, std::string name);
  void addNumber(Entry entry, Dwarf_Half attribute, Dwarf_Unsigned value);
  void addFlag(Entry entry, Dwarf_Half attribute);
  void addCodeAddress(Entry entry, Dwarf_Half attribute, uint32_t offset);
  void addDirectiveLocation(Entry entry, uint32_t offset);

  void startLines(uint32_t codeOffset);
  void addLine(uint32_t codeOffset, Dwarf_Unsigned file, const SourceInfo& where);
  void endLines(uint32_t codeOffset);

  // The image's sections point into the producer's memory.
  void createDwarfElfSections();

 private:
  // libdwarf's functions take the place of their error last.
  template <class Function, class... Arguments>
  void call(Function function, Arguments... arguments) {
    Dwarf_Error error = nullptr;
    // Any result but DW_DLV_OK is a failure here, DW_DLV_NO_ENTRY included. The error can then
    // still be null, which textOf allows for.
    if (function(arguments..., &error) != DW_DLV_OK) throw Error("dwarf error: " + textOf(error));
  }
  // By number: an error that libdwarf had no memory to describe has no text of its own.
  static std::string textOf(Dwarf_Error error) {
    return error ? dwarf_errmsg_by_number(dwarf_errno(error)) : "unknown";
  }
  static int DwarfProducerCallback2(const char* name, int size, Dwarf_Unsigned type, Dwarf_Unsigned flags,
                                    Dwarf_Unsigned link, Dwarf_Unsigned info, Dwarf_Unsigned* symbol,
                                    void* image, int* error);

  DwarfImage& image_;
  Dwarf_P_Debug debug_ = nullptr;
  Dwarf_P_Attribute attribute_ = nullptr;  // takes results that nobody needs
};

DwarfProducer::DwarfProducer(DwarfImage& image) : image_(image) {
  // The name of an instruction set chooses the types of relocations; those that matter get ours.
  Dwarf_Error error = nullptr;
  // The image goes along as the user pointer and comes back as the callback's `image`. Stream
  // relocations arrive as the bytes of sections of their own, ready for DwarfImage to change their
  // types.
  const int result =
      dwarf_producer_init(DW_DLC_WRITE | DW_DLC_POINTER32 | DW_DLC_STREAM_RELOCATIONS, DwarfProducerCallback2,
                          nullptr, nullptr, &image, "x86", "V2", nullptr, &debug_, &error);
  if (result != DW_DLV_OK) throw Error("dwarf_producer_init_c: " + textOf(error));
}

// Frees the section bytes too, so the image must have been written by then. The result is dropped
// because a destructor has nobody to report it to.
DwarfProducer::~DwarfProducer() {
  Dwarf_Error error = nullptr;
  dwarf_producer_finish_a(debug_, &error);
}

// The three nulls are a child and the two siblings: an entry is placed by its parent alone. The
// root has none and must be attached to the producer itself; the others are reached through it.
DwarfProducer::Entry DwarfProducer::addEntry(Dwarf_Tag tag, Entry parent) {
  Entry entry = nullptr;
  call(dwarf_new_die_a, debug_, tag, parent, nullptr, nullptr, nullptr, &entry);
  if (!parent) call(dwarf_add_die_to_debug_a, debug_, entry);
  return entry;
}

// Takes the name by value because libdwarf wants a pointer to non-const characters. The zeros are
// the directory, the time of change and the length; directory 0 is the compilation directory. The
// result is the number that line rows and DW_AT_decl_file use.
Dwarf_Unsigned DwarfProducer::addFile(std::string name) {
  Dwarf_Unsigned index = 0;
  call(dwarf_add_file_decl_a, debug_, name.data(), 0, 0, 0, &index);
  return index;
}

void DwarfProducer::addName(Entry entry, SRef name) {
  // A view needn't end in a zero byte, so a string is made of it; the temporary lives until the
  // call has returned.
  call(dwarf_add_AT_name_a, entry, std::string(name).data(), &attribute_);
}

void DwarfProducer::addProducer(Entry entry, std::string name) {
  call(dwarf_add_AT_producer_a, entry, name.data(), &attribute_);
}

void DwarfProducer::addDirectory(Entry entry, std::string name) {
  call(dwarf_add_AT_comp_dir_a, entry, name.data(), &attribute_);
}

void DwarfProducer::addNumber(Entry entry, Dwarf_Half attribute, Dwarf_Unsigned value) {
  call(dwarf_add_AT_unsigned_const_a, debug_, entry, attribute, value, &attribute_);
}

void DwarfProducer::addFlag(Entry entry, Dwarf_Half attribute) {
  call(dwarf_add_AT_flag_a, debug_, entry, attribute, Dwarf_Small{1}, &attribute_);
}

// Stores an offset relative to the code symbol. The relocation that libdwarf makes for it is the
// kind that setRelocationTypes marks as a code address.
void DwarfProducer::addCodeAddress(Entry entry, Dwarf_Half attribute, uint32_t offset) {
  call(dwarf_add_AT_targ_address_c, debug_, entry, attribute, offset, image_.codeSymbol(), &attribute_);
}

// A variable's location is an expression with a single address: the offset of its directive,
// relative to the directive symbol. It tells where the variable is declared in BRIG, not where its
// value lies at run time.
void DwarfProducer::addDirectiveLocation(Entry entry, uint32_t offset) {
  Dwarf_P_Expr expression = nullptr;
  Dwarf_Unsigned length = 0;
  call(dwarf_new_expr_a, debug_, &expression);
  call(dwarf_add_expr_addr_c, expression, offset, image_.directiveSymbol(), &length);
  call(dwarf_add_AT_location_expr_a, debug_, entry, Dwarf_Half{DW_AT_location}, expression, &attribute_);
}

// Opens a sequence of line rows. Rows follow through addLine, and endLines must close it before
// the next one is opened.
void DwarfProducer::startLines(uint32_t codeOffset) {
  call(dwarf_lne_set_address_a, debug_, codeOffset, image_.codeSymbol());
}

void DwarfProducer::addLine(uint32_t codeOffset, Dwarf_Unsigned file, const SourceInfo& where) {
  constexpr bool isStatement = true;
  call(dwarf_add_line_entry_c, debug_, file, codeOffset, where.line + 1, where.column + 1, isStatement, false,
       false, false, 0, 0);
}

// The offset is the first one behind the sequence, so that the last row covers its instruction up
// to there.
void DwarfProducer::endLines(uint32_t codeOffset) { call(dwarf_lne_end_sequence_a, debug_, codeOffset); }

// Must follow the last entry and line, as the transformation encodes what has been gathered so
// far. It makes libdwarf call DwarfProducerCallback2, and the numbers returned there come back
// here as `section`, so they can index the image directly.
void DwarfProducer::createDwarfElfSections() {
  Dwarf_Signed count = 0;
  call(dwarf_transform_to_disk_form_a, debug_, &count);
  for (Dwarf_Signed i = 0; i < count; ++i) {
    Dwarf_Signed section = 0;
    Dwarf_Unsigned size = 0;
    Dwarf_Ptr bytes = nullptr;
    call(dwarf_get_section_bytes_a, debug_, i, &section, &size, &bytes);
    image_.addBytes(static_cast<uint32_t>(section), static_cast<uint8_t*>(bytes), size);
  }
}

// Called by libdwarf for each section that it is about to fill; gives its number, or -1.
int DwarfProducer::DwarfProducerCallback2(const char* name, int, Dwarf_Unsigned type, Dwarf_Unsigned flags,
                                          Dwarf_Unsigned link, Dwarf_Unsigned info, Dwarf_Unsigned* symbol,
                                          void* image, int* error) try {
  // Two numbers go back to libdwarf: the symbol through the pointer, for relocations to refer to,
  // and the section as the result.
  auto& to = *static_cast<DwarfImage*>(image);
  *symbol = to.addSection({name, uint32_t(type), flags, 0, uint32_t(link), uint32_t(info)});
  return static_cast<int>(to.lastSection());
} catch (const std::exception&) {  // none may pass through the library
  *error = DW_DLE_ELF_SECT_ERR;
  return -1;
}

// ---- the program ----

class ProgramDescriber {
 public:
  using Entry = DwarfProducer::Entry;

  ProgramDescriber(const BrigContainer& program, DwarfProducer& dwarf, Entry unit, Dwarf_Unsigned file)
      : program_(program), dwarf_(dwarf), unit_(unit), file_(file) {}

  void generateDwarfForBrig();

 private:
  void generateDwarfForBrigKernelFunction(const DirectiveExecutable& executable);
  // Both give the offset behind what they went over.
  uint32_t addLines(const DirectiveExecutable& executable);
  uint32_t generateDwarfForBrigParameters(const DirectiveExecutable& executable, Entry subprogram);
  uint32_t addParameterList(uint32_t next, unsigned count, bool isOutput, Entry subprogram);
  void generateDwarfForBrigSubprogramBody(uint32_t next, uint32_t end, Entry subprogram);
  Entry generateDwarfForBrigSymbol(Dwarf_Tag tag, const DirectiveVariable& variable, Entry parent);
  void addPlace(Entry entry, const Directive& directive);

  const BrigContainer& program_;
  DwarfProducer& dwarf_;
  const Entry unit_;
  const Dwarf_Unsigned file_;
};

// Walks the top level only, from 4 because a section's first 4 bytes hold its size. The loop ends
// at the first offset where no whole item lies, be it the section's end or a damaged item.
void ProgramDescriber::generateDwarfForBrig() {
  uint32_t next = 4;
  while (const Directive directive = program_.directives().at(next)) {
    next = directive.brigEnd();
    if (const DirectiveVariable variable = directive)
      generateDwarfForBrigSymbol(DW_TAG_variable, variable, unit_);
    if (const DirectiveExecutable executable = directive) {
      generateDwarfForBrigKernelFunction(executable);
      // Skips the parameters and the body, which the executable's own description covers. The
      // maximum keeps the walk going forward: an executable that ends at 40 with a reference of
      // 120 leads to 120, but with a reference of 0 it leads to 40 instead of back.
      next = std::max(next, executable.nextTopLevelDirectiveRef());
    }
  }
}

// The lines come first because their walk also finds where the code ends. That end, the first
// offset behind the last instruction, becomes DW_AT_high_pc, given as an address and not as a
// length.
void ProgramDescriber::generateDwarfForBrigKernelFunction(const DirectiveExecutable& executable) {
  if (executable.instCount() == 0) return;  // a declaration
  const uint32_t codeEnd = addLines(executable);
  const Entry subprogram = dwarf_.addEntry(DW_TAG_subprogram, unit_);
  dwarf_.addName(subprogram, executable.name());
  dwarf_.addCodeAddress(subprogram, DW_AT_low_pc, executable.code());
  dwarf_.addCodeAddress(subprogram, DW_AT_high_pc, codeEnd);
  addPlace(subprogram, executable);
  if (DirectiveKernel(executable)) dwarf_.addFlag(subprogram, DW_AT_HSA_is_kernel);
  const uint32_t body = generateDwarfForBrigParameters(executable, subprogram);
  generateDwarfForBrigSubprogramBody(body, executable.nextTopLevelDirectiveRef(), subprogram);
}

// Steps through instCount instructions by their sizes and stops early where none can be read. With
// code at 4 and two instructions of 32 bytes the result is 68.
uint32_t ProgramDescriber::addLines(const DirectiveExecutable& executable) {
  uint32_t next = executable.code();
  bool isStarted = false;
  for (uint32_t left = executable.instCount(); left != 0; --left) {
    const Inst inst = program_.insts().at(next);
    if (!inst) break;
    if (const SourceInfo* where = inst.srcInfo()) {
      // The sequence opens at the first instruction with a known place, so an executable without
      // places gets no sequence at all. Later instructions without one add no row and fall under
      // the row before them.
      if (!std::exchange(isStarted, true)) dwarf_.startLines(next);
      dwarf_.addLine(next, file_, *where);
    }
    next = inst.brigEnd();
  }
  if (isStarted) dwarf_.endLines(next);
  return next;
}

// Output parameters follow the function's directive, input parameters follow them.
uint32_t ProgramDescriber::generateDwarfForBrigParameters(const DirectiveExecutable& executable,
                                                          Entry subprogram) {
  const uint32_t outputsEnd =
      addParameterList(executable.brigEnd(), executable.outArgCount(), true, subprogram);
  const uint32_t inputsEnd =
      addParameterList(executable.firstInArgRef(), executable.inArgCount(), false, subprogram);
  // Without input parameters, inputsEnd is just firstInArgRef as it was stored, which needn't
  // point at anything useful, so it is ignored. Otherwise the maximum keeps the body from starting
  // before the end of the outputs.
  return executable.inArgCount() != 0 ? std::max(inputsEnd, outputsEnd) : outputsEnd;
}

// Ends early at an item that isn't a variable. The result is then that item's offset, so the walk
// over the body still sees it.
uint32_t ProgramDescriber::addParameterList(uint32_t next, unsigned count, bool isOutput, Entry subprogram) {
  for (; count != 0; --count) {
    const DirectiveVariable parameter = program_.directives().at(next);
    if (!parameter) break;
    const Entry entry = generateDwarfForBrigSymbol(DW_TAG_formal_parameter, parameter, subprogram);
    if (isOutput) dwarf_.addFlag(entry, DW_AT_HSA_is_outParam);
    next = parameter.brigEnd();
  }
  return next;
}

// The arguments of each call have an entry around them.
void ProgramDescriber::generateDwarfForBrigSubprogramBody(uint32_t next, uint32_t end, Entry subprogram) {
  bool isInArgScope = false;
  Entry argScope = nullptr;
  // `end` is the next top-level directive; if it isn't above `next`, the body adds nothing.
  while (const Directive directive = next < end ? program_.directives().at(next) : Directive()) {
    next = directive.brigEnd();
    if (DirectiveArgScopeStart(directive) || DirectiveArgScopeEnd(directive)) {
      // Both the start and the end of a scope drop the current entry, so two calls in a row don't
      // share one.
      isInArgScope = bool(DirectiveArgScopeStart(directive));
      argScope = nullptr;
    }
    const DirectiveVariable variable = directive;
    if (!variable) continue;
    const bool isArgument = isInArgScope && variable.segment() == BRIG_SEGMENT_ARG;
    // The entry is made with the first argument found, so a scope without arguments leaves none.
    // Variables of other segments inside the scope go directly under the subprogram.
    if (isArgument && !argScope) argScope = dwarf_.addEntry(DW_TAG_HSA_argument_scope, subprogram);
    generateDwarfForBrigSymbol(DW_TAG_variable, variable, isArgument ? argScope : subprogram);
  }
}

ProgramDescriber::Entry ProgramDescriber::generateDwarfForBrigSymbol(Dwarf_Tag tag,
                                                                     const DirectiveVariable& variable,
                                                                     Entry parent) {
  const Entry entry = dwarf_.addEntry(tag, parent);
  dwarf_.addName(entry, variable.name());
  dwarf_.addDirectiveLocation(entry, variable.brigOffset());
  addPlace(entry, variable);
  return entry;
}

void ProgramDescriber::addPlace(Entry entry, const Directive& directive) {
  const SourceInfo* where = directive.srcInfo();
  if (!where) return;
  dwarf_.addNumber(entry, DW_AT_decl_file, file_);
  dwarf_.addNumber(entry, DW_AT_decl_line, where->line + 1);
  dwarf_.addNumber(entry, DW_AT_decl_column, where->column + 1);
}

}  // namespace

// Only keeps the texts; nothing is encoded before generate().
BrigDwarfGenerator BrigDwarfGenerator::Create(std::string producerName, std::string compilationDirectory,
                                              std::string sourceFileName) {
  BrigDwarfGenerator generator;
  generator.producerName_ = std::move(producerName);
  generator.compilationDirectory_ = std::move(compilationDirectory);
  generator.sourceFileName_ = std::move(sourceFileName);
  return generator;
}

// The old image is dropped first, so after a failure storeInBrig has nothing to store, not even
// the result of an earlier run.
bool BrigDwarfGenerator::generate(const BrigContainer& program, std::ostream& errs) try {
  image_.clear();
  // Declared before the producer, which holds a reference to it, and so destroyed after it.
  DwarfImage image;
  DwarfProducer dwarf(image);
  const DwarfProducer::Entry unit = dwarf.addEntry(DW_TAG_compile_unit, nullptr);
  dwarf.addProducer(unit, producerName_);
  dwarf.addDirectory(unit, compilationDirectory_);
  dwarf.addNumber(unit, DW_AT_language, kHsailLanguage);
  // The file is declared before the walk because its number goes into the line rows and the
  // entries' places.
  const Dwarf_Unsigned file = dwarf.addFile(sourceFileName_);
  ProgramDescriber(program, dwarf, unit, file).generateDwarfForBrig();
  dwarf.createDwarfElfSections();
  // Must run while `dwarf` still lives: the image's sections point into its memory until they are
  // written.
  image_ = image.finalizeElf();
  return true;
} catch (const std::exception& error) {
  errs << "BrigDwarfGenerator_impl: error: " << error.what() << "\n";
  return false;
}

// Without a successful generate() before it, this leaves the program unchanged.
void BrigDwarfGenerator::storeInBrig(BrigContainer& program) const {
  if (!image_.empty()) Brigantine(program).storeDWARF(image_.data(), image_.size());
}

}  // namespace BrigDebug
