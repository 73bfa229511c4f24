/*
 * Stores BRIG sections as byte buffers in which offsets serve as references, and fills new items
 * with their initial values. A section starts with its own size in four bytes, so the first item
 * is at offset 4 and offset 0 can mean "none". Growth goes through extend, and adoptBuffer then
 * renews the cached pointer, the size and the stored size. The string section adds a hash index
 * over its bytes so that equal texts share one offset. Sections over the caller's memory can be
 * read but throw when asked to change.
 */
#include "hsail_asm/container.h"

#include <functional>
#include <limits>

// The bytes of the sections: their growth, the initial values of new items, strings and source positions.
namespace HSAIL_ASM {

using kcl::alignUp;
using kcl::fits;
using kcl::loadAs;
using kcl::storeAs;

#define BRIG_ITEM(Class, Base, Kind, Size) \
  if (section == Class::kSection && kind == Kind) return Size;
// The item list expands here to a chain of tests, one per item class; a kind that matches none
// yields 0.
static constexpr uint16_t findFixedItemSize(BrigSectionId section, unsigned kind) {
#include "hsail_asm/brig_items.def"
  return 0;
}

namespace {
constexpr unsigned kKinds = 24;
struct SizeTable {
  uint16_t rows[BRIG_SECTION_COUNT][kKinds] = {};
  constexpr SizeTable() {
    // The debug section takes its sizes from the directive kinds, as its items are directives too.
    for (int s = 0; s < BRIG_SECTION_COUNT; ++s)
      for (unsigned k = 0; k < kKinds; ++k)
        rows[s][k] =
            findFixedItemSize(s == BRIG_SECTION_DEBUG ? BRIG_SECTION_DIRECTIVE : BrigSectionId(s), k);
  }
};
constexpr SizeTable kSizes;
}  // namespace

// Returns 0 for a kind that the section doesn't have, including kinds beyond the table.
uint16_t fixedItemSize(BrigSectionId section, unsigned kind) {
  return kind < kKinds ? kSizes.rows[section][kind] : 0;
}

#define BRIG_CODE(at) set<uint32_t>(at, 0);
// An Unset initial value writes nothing, so the field keeps the bytes it already has: 0xFF in
// space that comes from extend.
#define BRIG_NUM(type_, name, at, initial) \
  if (int64_t value = int64_t(initial); value != Unset) set<type_>(at, type_(value));
#define BRIG_WIDE(name, at, initial) BRIG_NUM(uint64_t, name, at, initial)
#define BRIG_MOD(type_, name, at) set<type_>(at, type_());
#define BRIG_RSV(type_, at) set<type_>(at, 0);
#define BRIG_PRESET(type_, at, initial) set<type_>(at, initial);
#define BRIG_STR(name, at, initial) BRIG_NUM(uint32_t, name, at, initial)
// References and lists start at 0, which is the section's size field and so can't be the offset of
// an item.
#define BRIG_REF(Target, name, at) set<uint32_t>(at, 0);
#define BRIG_LIST(Target, name, at, count) set<uint32_t>(at, 0);
#define BRIG_REGS(name, at, count) set<uint32_t>(at, 0);
// The second pass over the item list: each item opens an initBrig body, its fields become set
// calls, and BRIG_ITEM_END closes it.
#define BRIG_ITEM(Class, Base, Kind, Size) \
  void Class::initBrig() const {           \
    header(Size, Kind);
#define BRIG_ITEM_END(Class) }
#include "hsail_asm/brig_items.def"

// ---- BrigSectionImpl ----

BrigSectionImpl::BrigSectionImpl(BrigContainer* container, BrigSectionId id)
    : container_(container), id_(id) {
  buffer_.resize(4);
  adoptBuffer();
}

// The bytes are not copied, so the caller must keep them alive while the section is in use.
BrigSectionImpl::BrigSectionImpl(BrigContainer* container, BrigSectionId id, const void* data, size_t size)
    : container_(container),
      id_(id),
      begin_(static_cast<const uint8_t*>(data)),
      size_(static_cast<uint32_t>(std::min<size_t>(size, std::numeric_limits<uint32_t>::max()))) {}

// Must follow any change to buffer_ that can move or resize it, or begin_ and size_ go stale. The
// buffer needs at least four bytes, since the size is written there.
void BrigSectionImpl::adoptBuffer() {
  if (buffer_.size() > std::numeric_limits<uint32_t>::max())
    throw std::length_error("BRIG section is too large");
  begin_ = buffer_.data();
  size_ = static_cast<uint32_t>(buffer_.size());
  storeAs<uint32_t>(buffer_.data(), size_);
}

void BrigSectionImpl::clear() {
  buffer_.assign(4, 0);
  sources_.clear();
  adoptBuffer();
}

// The size stored in the incoming bytes is overwritten with the real one. The items themselves
// aren't checked here; isWellFormed does that.
void BrigSectionImpl::assign(std::vector<uint8_t> bytes) {
  buffer_ = std::move(bytes);
  if (buffer_.size() < 4) buffer_.resize(4);
  sources_.clear();
  adoptBuffer();
}

// Walks from item to item and succeeds only if the last one ends exactly at the section's end.
bool BrigSectionImpl::isWellFormed() const {
  if (size_ < 4 || loadAs<uint32_t>(begin_) != size_) return false;
  uint32_t offset = 4;
  while (offset != size_) {
    if (!fits(offset, 4, size_)) return false;
    // A string has a 32-bit length and padded text, so 5 characters take 4 + 8 = 12 bytes; other
    // items start with their 16-bit size.
    const uint64_t itemSize = id_ == BRIG_SECTION_STRING ? 4 + alignUp(loadAs<uint32_t>(begin_ + offset), 4)
                                                         : loadAs<uint16_t>(begin_ + offset);
    // The lower bound also keeps an item of size 0 from stalling the loop.
    if (itemSize < 4 || !fits(offset, itemSize, size_)) return false;
    offset += static_cast<uint32_t>(itemSize);
  }
  return true;
}

uint8_t* BrigSectionImpl::writableBytes(uint32_t offset) {
  if (!owned()) throw std::logic_error("a BRIG section in the caller's memory can't be changed");
  return buffer_.data() + offset;
}

void BrigSectionImpl::reserve(size_t count) {
  const size_t wanted = buffer_.size() + count;
  if (!owned() || wanted <= buffer_.capacity()) return;
  // At least doubling the capacity keeps repeated small requests from copying the buffer each
  // time.
  buffer_.reserve(std::max(wanted, 2 * buffer_.capacity()));
  adoptBuffer();
}

// Returns the offset of the new bytes. Pointers into the section taken earlier may dangle
// afterwards, while offsets stay valid.
uint32_t BrigSectionImpl::extend(uint32_t count) {
  if (!owned()) throw std::logic_error("a BRIG section in the caller's memory can't be changed");
  const uint32_t offset = size_;
  // Compared by subtraction because offset + count could wrap around in 32 bits.
  if (count > std::numeric_limits<uint32_t>::max() - offset)
    throw std::length_error("BRIG section is too large");
  buffer_.resize(size_t(offset) + count, 0xFF);
  adoptBuffer();
  return offset;
}

// Returns the size the item has afterwards, which is below the wanted one when kLargestItem stops
// it. An item of 12 bytes with 18 wanted grows to 20, and the 8 added bytes are zeroed.
uint16_t BrigSectionImpl::growItem(uint32_t offset, uint32_t wanted) {
  const auto size = loadAs<uint16_t>(begin_ + offset);
  const auto newSize = static_cast<uint16_t>(std::min<uint64_t>(alignUp(uint64_t(wanted), 4), kLargestItem));
  if (size >= newSize) return size;
  // New bytes go to the end of the section, so an item with others behind it has no room to grow
  // into.
  if (offset + size != size_) throw std::logic_error("only the last item of a BRIG section can grow");
  const uint32_t added = extend(newSize - size);
  std::fill_n(buffer_.data() + added, newSize - size, uint8_t(0));
  storeAs<uint16_t>(buffer_.data() + offset, newSize);
  return newSize;
}

// Keeps sources_ sorted by offset, as the binary searches need. Items annotated in order take the
// quick path of appending.
void BrigSectionImpl::annotate(uint32_t offset, const SourceInfo& where) {
  if (sources_.empty() || sources_.back().first < offset) {
    sources_.emplace_back(offset, where);
    return;
  }
  auto at = std::lower_bound(sources_.begin(), sources_.end(), offset,
                             [](const auto& entry, uint32_t key) { return entry.first < key; });
  // The search can't reach the end here, because the last entry's offset is not below the one
  // sought.
  if (at->first == offset)
    at->second = where;
  else
    sources_.insert(at, {offset, where});
}

// The pointer leads into sources_, so a later annotate can invalidate it.
const SourceInfo* BrigSectionImpl::srcInfo(uint32_t offset) const {
  auto at = std::lower_bound(sources_.begin(), sources_.end(), offset,
                             [](const auto& entry, uint32_t key) { return entry.first < key; });
  return at != sources_.end() && at->first == offset ? &at->second : nullptr;
}

// ---- StringSection ----

void StringSection::clear() {
  BrigSectionImpl::clear();
  slots_.clear();
  indexed_ = 0;
}

void StringSection::assign(std::vector<uint8_t> bytes) {
  BrigSectionImpl::assign(std::move(bytes));
  slots_.clear();
  indexed_ = 0;
}

// The length field must be shown to lie inside the section before it is read; the 64-bit sum then
// keeps a large offset from wrapping.
bool StringSection::holdsString(uint32_t offset) const {
  return offset >= 4 && offset % 4 == 0 && fits(offset, 4, size()) &&
         fits(uint64_t(offset) + 4, loadAs<uint32_t>(data() + offset), size());
}

// The result points into the section's bytes and doesn't outlive a move of the buffer. A bad
// offset gives an empty reference.
SRef StringSection::get(uint32_t offset) const {
  if (!holdsString(offset)) return {};
  return {reinterpret_cast<const char*>(data()) + offset + 4, loadAs<uint32_t>(data() + offset)};
}

// The slot that holds this text, or the free one where it belongs.
size_t StringSection::slotOf(SRef text) const {
  // The mask works only for a table size that is a power of two, and not for an empty table.
  // Probing ends because index leaves at least half of the slots free.
  const size_t mask = slots_.size() - 1;
  size_t slot = std::hash<SRef>()(text) & mask;
  while (slots_[slot] && get(slots_[slot]) != text) slot = (slot + 1) & mask;
  return slot;
}

void StringSection::index(uint32_t offset) {
  // With 64 slots, the 33rd distinct string makes 66 > 64 and doubles the table to 128. Entries
  // are placed anew, since their slots depend on the mask.
  if (2 * (indexed_ + 1) > slots_.size()) {
    std::vector<uint32_t> old(std::max<size_t>(64, 2 * slots_.size()));
    old.swap(slots_);
    for (uint32_t entry : old)
      if (entry) slots_[slotOf(get(entry))] = entry;
  }
  uint32_t& slot = slots_[slotOf(get(offset))];
  // For a text that occurs twice in the section, the first offset stays.
  if (slot) return;
  slot = offset;
  ++indexed_;
}

uint32_t StringSection::addString(SRef text) {
  // Leaves room for the length field and the padding within 32 bits.
  if (text.size() > std::numeric_limits<uint32_t>::max() - 8)
    throw std::length_error("BRIG string is too long");
  if (slots_.empty()) {  // strings that came with a whole section
    for (uint32_t at = 4; holdsString(at); at += 4 + uint32_t(alignUp(loadAs<uint32_t>(data() + at), 4)))
      index(at);
    // A section without strings has indexed nothing, and slotOf needs a table to probe.
    if (slots_.empty()) slots_.resize(64);
  }
  if (const uint32_t known = slots_[slotOf(text)]) return known;
  const std::string copy(text);  // the text may lie in this section, which is about to move
  const uint32_t offset = extend(4 + uint32_t(alignUp(copy.size(), 4)));
  uint8_t* to = writableBytes(offset);
  storeAs(to, uint32_t(copy.size()));
  std::copy(copy.begin(), copy.end(), to + 4);
  std::fill(to + 4 + copy.size(), to + 4 + alignUp(copy.size(), 4), uint8_t(0));
  // Comes after the bytes are written, because the index reads the text back from the section.
  index(offset);
  return offset;
}

// ---- BrigContainer ----

BrigContainer::BrigContainer()
    : strings_(this, BRIG_SECTION_STRING), code_(this), directives_(this), operands_(this), debug_(this) {}

BrigContainer::BrigContainer(Bytes strings, Bytes directives, Bytes code, Bytes operands, Bytes debug)
    : strings_(this, BRIG_SECTION_STRING, strings.data, strings.size),
      code_(this, code.data, code.size),
      directives_(this, directives.data, directives.size),
      operands_(this, operands.data, operands.size),
      debug_(this, debug.data, debug.size) {}

BrigSectionImpl* BrigContainer::sectionById(int id) {
  switch (id) {
    case BRIG_SECTION_STRING:
      return &strings_;
    case BRIG_SECTION_DIRECTIVE:
      return &directives_;
    case BRIG_SECTION_CODE:
      return &code_;
    case BRIG_SECTION_OPERAND:
      return &operands_;
    case BRIG_SECTION_DEBUG:
      return &debug_;
    default:
      return nullptr;
  }
}

void BrigContainer::clear() {
  // The pointer is used unchecked, so sectionById needs a case for each id below
  // BRIG_SECTION_COUNT.
  for (int id = 0; id < BRIG_SECTION_COUNT; ++id) sectionById(id)->clear();
}

}  // namespace HSAIL_ASM
