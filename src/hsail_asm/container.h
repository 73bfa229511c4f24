#pragma once
#include <algorithm>
#include <cstdint>
#include <iosfwd>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "hsail_asm/brig.h"
#include "support/bytes.h"

// A BRIG program in memory: five sections of items, and typed views that read and write an item's fields.
//
//   for (Directive d : container.directives())
//     if (DirectiveKernel kernel = d) use(kernel.name(), kernel.instCount());
//
// A view is a section and an offset, cheap to copy and valid while its container lives. One made from an
// offset or from an item of another kind may be the null view, which tests false and reads as zeros; so a
// chain of references can be followed first and checked last. Views never read outside their item.
namespace HSAIL_ASM {

class BrigContainer;
class BrigSectionImpl;
using SRef = std::string_view;

// A place in a text. Both numbers count from 0, the column in bytes; unknown places are 0, 0.
struct SourceInfo {
  int line = 0;
  int column = 0;
};
using SrcLoc = SourceInfo;  // as the scanner calls it

// What is wrong with a text or with the use of the builder, and where.
class SyntaxError : public std::runtime_error {
 public:
  explicit SyntaxError(const std::string& message, SourceInfo where = {})
      : std::runtime_error(message), where_(where) {}
  const SourceInfo& where() const { return where_; }

 private:
  SourceInfo where_;
};

enum BrigSectionId : int {
  BRIG_SECTION_STRING,
  BRIG_SECTION_DIRECTIVE,
  BRIG_SECTION_CODE,
  BRIG_SECTION_OPERAND,
  BRIG_SECTION_DEBUG,
  BRIG_SECTION_COUNT
};

// The fixed size of an item of this kind, or 0 when the section has no such kind.
uint16_t fixedItemSize(BrigSectionId section, unsigned kind);

// ---- sections ----

class BrigSectionImpl {
 public:
  BrigSectionImpl(BrigContainer* container, BrigSectionId id);
  // Views bytes that the caller owns and keeps. Such a section can be read but not changed.
  BrigSectionImpl(BrigContainer* container, BrigSectionId id, const void* data, size_t size);
  BrigSectionImpl(const BrigSectionImpl&) = delete;
  BrigSectionImpl& operator=(const BrigSectionImpl&) = delete;
  virtual ~BrigSectionImpl() = default;

  virtual void clear();
  // Takes the place of the section's content; the bytes start with their own size.
  virtual void assign(std::vector<uint8_t> bytes);

  BrigContainer* container() const { return container_; }
  BrigSectionId id() const { return id_; }
  const uint8_t* data() const { return begin_; }
  uint32_t size() const { return size_; }
  bool owned() const { return !buffer_.empty(); }

  // True when the items' sizes lead from the first item exactly to the section's end.
  bool isWellFormed() const;

  static constexpr uint32_t kLargestItem = 0xFFFB;  // the size field has 16 bits

  // Makes room for so many more bytes at once.
  void reserve(size_t count);
  // Appends bytes of 0xFF and gives their offset.
  uint32_t extend(uint32_t count);
  // Gives the last item room for `wanted` bytes. An item never shrinks, and never outgrows its size field:
  // the result is the size that it has then. Any other item than the last can't grow (std::logic_error).
  uint16_t growItem(uint32_t offset, uint32_t wanted);
  uint8_t* writableBytes(uint32_t offset);

  void annotate(uint32_t offset, const SourceInfo& where);
  const SourceInfo* srcInfo(uint32_t offset) const;

 private:
  void adoptBuffer();

  BrigContainer* container_;
  BrigSectionId id_;
  const uint8_t* begin_ = nullptr;
  uint32_t size_ = 0;
  std::vector<uint8_t> buffer_;
  std::vector<std::pair<uint32_t, SourceInfo>> sources_;  // sorted by offset
};

// Strings, each stored once.
class StringSection : public BrigSectionImpl {
 public:
  using BrigSectionImpl::BrigSectionImpl;
  void clear() override;
  void assign(std::vector<uint8_t> bytes) override;

  uint32_t addString(SRef text);
  // The string at an offset; empty when none lies there.
  SRef get(uint32_t offset) const;
  bool holdsString(uint32_t offset) const;

 private:
  void index(uint32_t offset);
  size_t slotOf(SRef text) const;

  std::vector<uint32_t> slots_;  // open addressing over the strings' hashes; 0 is free
  size_t indexed_ = 0;
};

// ---- views ----

class ItemBase {
 public:
  ItemBase() = default;
  ItemBase(BrigSectionImpl* section, uint32_t offset) : section_(section), offset_(offset) {}

  explicit operator bool() const { return section_ != nullptr; }
  bool operator==(const ItemBase& other) const {
    return section_ == other.section_ && offset_ == other.offset_;
  }
  bool operator!=(const ItemBase& other) const { return !(*this == other); }

  BrigSectionImpl* section() const { return section_; }
  BrigContainer* container() const { return section_->container(); }
  // Where the item lies in its section: the number by which others refer to it. 0 for the null view.
  uint32_t brigOffset() const { return offset_; }
  uint32_t brigEnd() const { return offset_ + size(); }
  uint16_t size() const { return get<uint16_t>(0); }
  uint16_t kind() const { return get<uint16_t>(2); }

  const SourceInfo* srcInfo() const { return section_ ? section_->srcInfo(offset_) : nullptr; }
  void annotate(const SourceInfo& where) const { section_->annotate(offset_, where); }

  // A field by its place. Callers outside the views are those that walk brig_items.def.
  template <class T>
  T get(unsigned at) const {
    return section_ ? kcl::loadAs<T>(section_->data() + offset_ + at) : T{};
  }
  template <class T>
  void set(unsigned at, T value) const {
    kcl::storeAs<T>(section_->writableBytes(offset_ + at), value);
  }

 protected:
  SRef str(unsigned at) const;
  void str(unsigned at, SRef text) const;
  template <class Target>
  Target ref(unsigned at) const;
  void header(uint16_t size, unsigned kind) const {
    set<uint16_t>(0, size);
    set<uint16_t>(2, static_cast<uint16_t>(kind));
  }

 private:
  BrigSectionImpl* section_ = nullptr;
  uint32_t offset_ = 0;
};

class Directive : public ItemBase {
 public:
  using Family = Directive;
  static constexpr BrigSectionId kSection = BRIG_SECTION_DIRECTIVE;
  using ItemBase::ItemBase;
};

class Operand : public ItemBase {
 public:
  using Family = Operand;
  static constexpr BrigSectionId kSection = BRIG_SECTION_OPERAND;
  using ItemBase::ItemBase;
};

class Inst : public ItemBase {
 public:
  using Family = Inst;
  static constexpr BrigSectionId kSection = BRIG_SECTION_CODE;
  static constexpr unsigned kOperands = 5;
  using ItemBase::ItemBase;

  BrigOpcode opcode() const { return get<BrigOpcode>(4); }
  void opcode(BrigOpcode value) const { set(4, value); }
  BrigTypeX type() const { return get<BrigTypeX>(6); }
  void type(BrigTypeX value) const { set(6, value); }
  Operand operand(unsigned i) const;
  uint32_t operandRef(unsigned i) const { return get<uint32_t>(8 + 4 * i); }
  void operandRef(unsigned i, uint32_t offset) const { set<uint32_t>(8 + 4 * i, offset); }
  void operand(unsigned i, const Operand& value) const { operandRef(i, value.brigOffset()); }

 protected:
  void header(uint16_t size, unsigned kind) const {
    ItemBase::header(size, kind);
    for (unsigned i = 0; i < kOperands; ++i) operand(i, Operand());
  }
};

// A list of references at the end of an item.
template <class Target>
class TrailingRefs {
 public:
  TrailingRefs(const ItemBase& item, unsigned at, unsigned count)
      : item_(item), at_(at), count_(std::min(count, capacity())) {}

  unsigned size() const { return count_; }
  uint32_t ref(unsigned i) const { return item_.get<uint32_t>(at_ + 4 * i); }
  void ref(unsigned i, uint32_t offset) const { item_.set<uint32_t>(at_ + 4 * i, offset); }
  Target operator[](unsigned i) const;

 private:
  unsigned capacity() const { return item_.size() > at_ ? (item_.size() - at_) / 4 : 0; }

  ItemBase item_;
  unsigned at_;
  unsigned count_;
};

// One argument of a signature, in place.
class DirectiveSignatureArgument {
 public:
  static constexpr unsigned kSize = 12;
  DirectiveSignatureArgument(const ItemBase& item, unsigned at) : item_(item), at_(at) {}

  BrigTypeX type() const { return item_.get<BrigTypeX>(at_); }
  void type(BrigTypeX value) const { item_.set(at_, value); }
  uint8_t align() const { return item_.get<uint8_t>(at_ + 2); }
  void align(uint8_t value) const { item_.set(at_ + 2, value); }
  SymbolModifier modifier() const { return item_.get<SymbolModifier>(at_ + 3); }
  void modifier(SymbolModifier value) const { item_.set(at_ + 3, value); }
  uint64_t dim() const { return item_.get<uint64_t>(at_ + 4); }
  void dim(uint64_t value) const { item_.set(at_ + 4, value); }
  void initBrig() const { modifier(SymbolModifier()); }

 private:
  ItemBase item_;
  unsigned at_;
};

// Output arguments first, then input arguments.
class DirectiveSignatureArguments {
 public:
  DirectiveSignatureArguments(const ItemBase& item, unsigned at, unsigned count)
      : item_(item), at_(at), count_(std::min(count, capacity())) {}

  unsigned size() const { return count_; }
  DirectiveSignatureArgument operator[](unsigned i) const {
    return {item_, at_ + i * DirectiveSignatureArgument::kSize};
  }

 private:
  unsigned capacity() const {
    return item_.size() > at_ ? (item_.size() - at_) / DirectiveSignatureArgument::kSize : 0;
  }

  ItemBase item_;
  unsigned at_;
  unsigned count_;
};

constexpr int64_t Unset = -1;

#define BRIG_CODE(at)                                 \
  uint32_t code() const { return get<uint32_t>(at); } \
  void code(uint32_t offset) const { set<uint32_t>(at, offset); }
#define BRIG_NUM(type_, name, at, initial)      \
  type_ name() const { return get<type_>(at); } \
  void name(type_ value) const { set<type_>(at, value); }
#define BRIG_WIDE(name, at, initial) BRIG_NUM(uint64_t, name, at, initial)
#define BRIG_MOD(type_, name, at) BRIG_NUM(type_, name, at, 0)
#define BRIG_STR(name, at, initial)                        \
  SRef name() const { return str(at); }                    \
  void name(SRef text) const { str(at, text); }            \
  uint32_t name##Ref() const { return get<uint32_t>(at); } \
  void name##Ref(uint32_t stringOffset) const { set<uint32_t>(at, stringOffset); }
#define BRIG_REF(Target, name, at)                                                \
  template <class T = Target>                                                     \
  T name() const {                                                                \
    return ItemBase::ref<T>(at);                                                  \
  }                                                                               \
  void name(const ItemBase& item) const { set<uint32_t>(at, item.brigOffset()); } \
  uint32_t name##Ref() const { return get<uint32_t>(at); }                        \
  void name##Ref(uint32_t itemOffset) const { set<uint32_t>(at, itemOffset); }
#define BRIG_LIST(Target, name, at, count) \
  TrailingRefs<Target> name() const { return {*this, at, count()}; }
#define BRIG_REGS(name, at, count) \
  TrailingRefs<SRef> name() const { return {*this, at, count()}; }
#define BRIG_ARGS(name, at)                                               \
  DirectiveSignatureArguments name() const {                              \
    return {*this, at, unsigned(inArgCount()) + unsigned(outArgCount())}; \
  }
#define BRIG_BYTES(name, at, count)                                               \
  SRef name() const {                                                             \
    if (size() <= at) return {};                                                  \
    return {reinterpret_cast<const char*>(section()->data()) + brigOffset() + at, \
            std::min<size_t>(count(), size() - at)};                              \
  }
#define BRIG_ITEM(Class, Base, Kind, Size)                                                         \
  class Class : public Base {                                                                      \
   public:                                                                                         \
    static constexpr unsigned kKind = Kind;                                                        \
    static constexpr uint16_t kSize = Size;                                                        \
    Class() = default;                                                                             \
    Class(const Base::Family& item) : Base(item && item.kind() == Kind ? item : Base::Family()) {} \
    /* Gives the bytes of a new item its header and initial values. */                             \
    void initBrig() const;
#define BRIG_ITEM_END(Class) \
  }                          \
  ;

// A kernel or a function.
class DirectiveExecutable : public Directive {
 public:
  DirectiveExecutable() = default;
  DirectiveExecutable(const Directive& item)
      : Directive(item && (item.kind() == BRIG_DIRECTIVE_FUNCTION || item.kind() == BRIG_DIRECTIVE_KERNEL)
                      ? item
                      : Directive()) {}
  BRIG_CODE(4)
  BRIG_STR(name, 8, 0)
  BRIG_NUM(uint16_t, inArgCount, 12, 0)
  BRIG_NUM(uint16_t, outArgCount, 14, 0)
  BRIG_REF(Directive, firstInArg, 16)
  BRIG_REF(Directive, firstScopedDirective, 20)
  BRIG_REF(Directive, nextTopLevelDirective, 24)
  BRIG_NUM(uint32_t, instCount, 28, 0)
  BRIG_MOD(ExecutableModifier, modifier, 32)
};

// An operand that names a directive.
class OperandRef : public Operand {
 public:
  OperandRef() = default;
  OperandRef(const Operand& item)
      : Operand(item && item.kind() >= BRIG_OPERAND_FBARRIER_REF &&
                        item.kind() <= BRIG_OPERAND_LABEL_VARIABLE_REF
                    ? item
                    : Operand()) {}
  BRIG_REF(Directive, ref, 4)
};

#include "hsail_asm/brig_items.def"

// ---- the container ----

template <class Item, BrigSectionId Id>
class BrigSection : public BrigSectionImpl {
 public:
  explicit BrigSection(BrigContainer* container) : BrigSectionImpl(container, Id) {}
  BrigSection(BrigContainer* container, const void* data, size_t size)
      : BrigSectionImpl(container, Id, data, size) {}

  // The item at an offset, or the null view when no whole item of its kind's size can lie there.
  Item at(uint32_t offset) const {
    if (offset < 4 || !kcl::fits(offset, 4, size())) return {};
    const auto itemSize = kcl::loadAs<uint16_t>(data() + offset);
    const auto kind = kcl::loadAs<uint16_t>(data() + offset + 2);
    const uint16_t least = std::max<uint16_t>(fixedItemSize(Id, kind), Id == BRIG_SECTION_CODE ? 28 : 4);
    if (itemSize < least || !kcl::fits(offset, itemSize, size())) return {};
    return Item(const_cast<BrigSection*>(this), offset);
  }

  // Steps by the items' sizes; ends early where one is damaged (see isWellFormed). An item that is too short
  // for its kind comes as the null view.
  class Iterator {
   public:
    Iterator(const BrigSection* section, uint32_t offset) : section_(section), offset_(offset) { stop(); }
    Item operator*() const { return section_->at(offset_); }
    Iterator& operator++() {
      offset_ += kcl::loadAs<uint16_t>(section_->data() + offset_);
      stop();
      return *this;
    }
    bool operator!=(const Iterator& other) const { return offset_ != other.offset_; }

   private:
    void stop() {
      const uint32_t end = section_->size();
      if (!kcl::fits(offset_, 4, end)) {
        offset_ = end;
        return;
      }
      const auto itemSize = kcl::loadAs<uint16_t>(section_->data() + offset_);
      if (itemSize < 4 || !kcl::fits(offset_, itemSize, end)) offset_ = end;
    }

    const BrigSection* section_;
    uint32_t offset_;
  };
  Iterator begin() const { return {this, 4}; }
  Iterator end() const { return {this, std::max(4u, size())}; }
};

using DirectiveSection = BrigSection<Directive, BRIG_SECTION_DIRECTIVE>;
using CodeSection = BrigSection<Inst, BRIG_SECTION_CODE>;
using OperandSection = BrigSection<Operand, BRIG_SECTION_OPERAND>;
using DebugSection = BrigSection<Directive, BRIG_SECTION_DEBUG>;

class BrigContainer {
 public:
  struct Bytes {
    const void* data;
    size_t size;
  };

  BrigContainer();
  // Reads a program that lies in the caller's memory.
  BrigContainer(Bytes strings, Bytes directives, Bytes code, Bytes operands, Bytes debug);
  BrigContainer(const BrigContainer&) = delete;
  BrigContainer& operator=(const BrigContainer&) = delete;

  StringSection& strings() { return strings_; }
  DirectiveSection& directives() { return directives_; }
  CodeSection& insts() { return code_; }
  OperandSection& operands() { return operands_; }
  DebugSection& debugInfo() { return debug_; }
  const StringSection& strings() const { return strings_; }
  const DirectiveSection& directives() const { return directives_; }
  const CodeSection& insts() const { return code_; }
  const OperandSection& operands() const { return operands_; }
  const DebugSection& debugInfo() const { return debug_; }

  BrigSectionImpl* sectionById(int id);
  const BrigSectionImpl* sectionById(int id) const {
    return const_cast<BrigContainer*>(this)->sectionById(id);
  }
  void clear();

  // A new item at the end of its section, with its initial values.
  template <class T>
  T append(const SourceInfo* where = nullptr) {
    return appendTo<T>(*sectionById(T::kSection), where);
  }
  template <class T>
  T appendTo(BrigSectionImpl& section, const SourceInfo* where = nullptr) {
    const uint32_t offset = section.extend(T::kSize);
    section.writableBytes(offset)[2] = static_cast<uint8_t>(T::kKind);
    section.writableBytes(offset)[3] = 0;
    const T item(typename T::Family(&section, offset));
    item.initBrig();
    if (where) item.annotate(*where);
    return item;
  }

  // Makes references to a declared function or variable refer to its definition, across modules.
  void patchDecl2Defs();
  // Stores each register once and renumbers the references to operands.
  void optimizeOperands();
  // Adds the DWARF bytes that the debug section holds.
  void ExtractDebugInformationToVector(std::vector<char>& bytes) const;
  void ExtractDebugInformationToStream(std::ostream& out) const;

 private:
  StringSection strings_;
  CodeSection code_;
  DirectiveSection directives_;
  OperandSection operands_;
  DebugSection debug_;
};

inline SRef ItemBase::str(unsigned at) const {
  return section_ ? container()->strings().get(get<uint32_t>(at)) : SRef();
}
inline void ItemBase::str(unsigned at, SRef text) const {
  set<uint32_t>(at, container()->strings().addString(text));
}

namespace detail {
template <class Target>
Target resolve(const BrigContainer& container, uint32_t offset) {
  if constexpr (std::is_same_v<Target, SRef>) {
    return container.strings().get(offset);
  } else if constexpr (Target::kSection == BRIG_SECTION_DIRECTIVE) {
    return container.directives().at(offset);
  } else {
    return container.operands().at(offset);
  }
}
}  // namespace detail

template <class Target>
Target ItemBase::ref(unsigned at) const {
  return section_ ? detail::resolve<Target>(*container(), get<uint32_t>(at)) : Target();
}
template <class Target>
Target TrailingRefs<Target>::operator[](unsigned i) const {
  return item_ && i < count_ ? detail::resolve<Target>(*item_.container(), ref(i)) : Target();
}
inline Operand Inst::operand(unsigned i) const { return ref<Operand>(8 + 4 * i); }

// Calls `visit` with the item as the view of its own kind. Kinds outside the tables are passed over.
#define BRIG_ITEM(Class, Base, Kind, Size)                      \
  if constexpr (std::is_same_v<typename Class::Family, Family>) \
    if (item.kind() == Kind) return void(visit(Class(item)));
template <class Family, class Visitor>
void dispatchByItemKind_gen(const Family& item, Visitor&& visit) {
  if (!item) return;
#include "hsail_asm/brig_items.def"
}

}  // namespace HSAIL_ASM
