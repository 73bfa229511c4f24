// Atomic operations on global, group and flat memory.
#include "sc/brig/handlers.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace HSAIL_ASM;

namespace {

// ---- which instruction does what ----

enum { U32, U64, S32, S64, F32, F64, TYPE_COUNT };

struct AtomicOps {
  // Indexed by what TypeColumn gives, so each list below keeps the order of the enum. op::none
  // marks a type that the operation lacks.
  SCOpcode byType[TYPE_COUNT];
};

// In the data share, by how the operation sees its values: as bits, as integers, as numbers with an order.
#define DS_BITS(name)                                                                                  \
  {                                                                                                    \
    { op::name##_b32, op::name##_b64, op::name##_b32, op::name##_b64, op::name##_b32, op::name##_b64 } \
  }
// Adding and subtracting give the same bits for signed and unsigned values, so both share the
// unsigned opcode. Floats have none here, and GenAtomic reports them as unsupported.
#define DS_SUM(name)                                                                       \
  {                                                                                        \
    { op::name##_u32, op::name##_u64, op::name##_u32, op::name##_u64, op::none, op::none } \
  }
// 0xffffffff is the largest u32 but -1 as an s32, so the signed types need opcodes of their own.
#define DS_ORDER(name)                                                                                 \
  {                                                                                                    \
    { op::name##_u32, op::name##_u64, op::name##_i32, op::name##_i64, op::name##_f32, op::name##_f64 } \
  }
// Integers are equal when their bits are, so signed ones use the _b opcodes. Floats differ: 0 and
// -0 are equal with different bits.
#define DS_COMPARE(name)                                                                               \
  {                                                                                                    \
    { op::name##_b32, op::name##_b64, op::name##_b32, op::name##_b64, op::name##_f32, op::name##_f64 } \
  }
// Through a descriptor or a flat address.
#define BITS(name)                                                                \
  {                                                                               \
    { op::name, op::name##_x2, op::name, op::name##_x2, op::name, op::name##_x2 } \
  }
#define SUM(name)                                                            \
  {                                                                          \
    { op::name, op::name##_x2, op::name, op::name##_x2, op::none, op::none } \
  }
// `kind` goes behind the letter of the type: ORDER(buffer_atomic, max) gives buffer_atomic_umax,
// buffer_atomic_smax and buffer_atomic_fmax, and the same with _x2 for 64 bits.
#define ORDER(name, kind)                                                                       \
  {                                                                                             \
    {                                                                                           \
      op::name##_u##kind, op::name##_u##kind##_x2, op::name##_s##kind, op::name##_s##kind##_x2, \
          op::name##_f##kind, op::name##_f##kind##_x2                                           \
    }                                                                                           \
  }
#define COMPARE(name)                                                                       \
  {                                                                                         \
    {                                                                                       \
      op::name##_cmpswap, op::name##_cmpswap_x2, op::name##_cmpswap, op::name##_cmpswap_x2, \
          op::name##_fcmpswap, op::name##_fcmpswap_x2                                       \
    }                                                                                       \
  }
// A plain load or store.
#define PLAIN(narrow, wide)                                          \
  {                                                                  \
    { op::narrow, op::wide, op::none, op::none, op::none, op::none } \
  }
#define NOTHING                                                    \
  {                                                                \
    { op::none, op::none, op::none, op::none, op::none, op::none } \
  }

// One operation in each way to reach memory. The data share has two lists, since its opcodes with
// and without a result differ; for the others OpcodeFor picks the same one in both cases.
struct AtomicRow {
  AtomicOps group;  // with a result
  AtomicOps groupNoResult;
  AtomicOps buffer;  // with and without
  AtomicOps flat;
};

// In the order of BrigAtomicOperation.
constexpr AtomicRow kAtomics[] = {
    {DS_SUM(ds_add_rtn), DS_SUM(ds_add), SUM(buffer_atomic_add), SUM(flat_atomic_add)},
    {DS_BITS(ds_and_rtn), DS_BITS(ds_and), BITS(buffer_atomic_and), BITS(flat_atomic_and)},
    {DS_COMPARE(ds_cmpst_rtn), DS_COMPARE(ds_cmpst), COMPARE(buffer_atomic), COMPARE(flat_atomic)},
    {DS_SUM(ds_dec_rtn), DS_SUM(ds_dec), SUM(buffer_atomic_dec), SUM(flat_atomic_dec)},
    {DS_BITS(ds_wrxchg_rtn), DS_BITS(ds_write), BITS(buffer_atomic_swap), BITS(flat_atomic_swap)},
    {DS_SUM(ds_inc_rtn), DS_SUM(ds_inc), SUM(buffer_atomic_inc), SUM(flat_atomic_inc)},
    {PLAIN(ds_read_b32, ds_read_b64), NOTHING, PLAIN(buffer_load_dword, buffer_load_dwordx2),
     PLAIN(flat_load_dword, flat_load_dwordx2)},
    {DS_ORDER(ds_max_rtn), DS_ORDER(ds_max), ORDER(buffer_atomic, max), ORDER(flat_atomic, max)},
    {DS_ORDER(ds_min_rtn), DS_ORDER(ds_min), ORDER(buffer_atomic, min), ORDER(flat_atomic, min)},
    {NOTHING, PLAIN(ds_write_b32, ds_write_b64), PLAIN(buffer_store_dword, buffer_store_dwordx2),
     PLAIN(flat_store_dword, flat_store_dwordx2)},
    {DS_SUM(ds_sub_rtn), DS_SUM(ds_sub), SUM(buffer_atomic_sub), SUM(flat_atomic_sub)},
    {DS_BITS(ds_or_rtn), DS_BITS(ds_or), BITS(buffer_atomic_or), BITS(flat_atomic_or)},
    {DS_BITS(ds_xor_rtn), DS_BITS(ds_xor), BITS(buffer_atomic_xor), BITS(flat_atomic_xor)},
};
// OpcodeFor uses the operation's number as the index. This checks the count and not the order, so
// a row in the wrong place still compiles.
static_assert(std::size(kAtomics) == BRIG_ATOMIC_XOR + 1);

// Bit types share the columns of the unsigned ones. Plain loads and stores have opcodes in those
// two columns alone, so one with type s32 or f32 finds op::none. Types without a column give -1.
int TypeColumn(uint32_t type) {
  switch (type) {
    case BRIG_TYPE_U32:
    case BRIG_TYPE_B32:
      return U32;
    case BRIG_TYPE_U64:
    case BRIG_TYPE_B64:
      return U64;
    case BRIG_TYPE_S32:
      return S32;
    case BRIG_TYPE_S64:
      return S64;
    case BRIG_TYPE_F32:
      return F32;
    case BRIG_TYPE_F64:
      return F64;
    default:
      return -1;
  }
}

// op::none when the chip or the segment has no such operation.
SCOpcode OpcodeFor(const BrigTranslator& t, const InstAtomic& inst, AddrKind memKind, bool hasResult) {
  const int column = TypeColumn(inst.type());
  // Both are checked before the table is read, as -1 or an operation behind xor would index
  // outside it.
  if (column < 0 || inst.atomicOperation() >= std::size(kAtomics)) return op::none;
  const AtomicRow& row = kAtomics[inst.atomicOperation()];
  const AtomicOps* ops = nullptr;
  if (memKind == ADDR_DS) ops = hasResult ? &row.group : &row.groupNoResult;
  if (memKind == ADDR_BUFFER) ops = &row.buffer;
  if (memKind == ADDR_FLAT) ops = &row.flat;
  const SCOpcode opcode = ops ? ops->byType[column] : op::none;
  return opcode != op::none && t.compiler->target->OpcodeIsSupported(opcode) ? opcode : op::none;
}

// ---- atomic and atomicnoret ----

bool Acquires(MemoryOrderEnum order) { return order >= SCORDER_ACQUIRE && order != SCORDER_RELEASE; }
// Acquires and Releases count on the order of the enum: acquire comes before release, and what
// lies above release does both. With a result, such an order may get a fence on each side of the
// access.
bool Releases(MemoryOrderEnum order) { return order >= SCORDER_RELEASE; }

// Work-items that wait for each other in one memory may hand over what lies in the other one.
void GenSharedFence(BrigTranslator& t, MemoryOrderEnum order) {
  t.GenFence(SPACE_GLOBAL | SPACE_GROUP)->order = order;
}

// The steps depend on each other: the address gives the kind of memory, which decides on the
// opcode and on the form of the data. An operation without an opcode ends before its data or
// fences are made.
void GenAtomic(BrigTranslator& t, InstAtomic inst) {
  const bool hasResult = inst.opcode() == BRIG_OPCODE_ATOMIC;
  // Operand 0 is the result if there is one, which moves the address and the data behind it up by
  // one.
  const uint32_t address = hasResult ? 1 : 0;
  const Addr addr = t.DecomposeAddrOperand(inst, address);
  const SCOpcode opcode = OpcodeFor(t, inst, addr.memKind, hasResult);
  if (opcode == op::none) return t.Unsupported(inst, MissingPart::AtomicOpcode);

  const AnyOperand dst = hasResult ? t.GenBrigOperand(inst, 0) : AnyOperand();
  AnyOperand data = t.GenBrigOperand(inst, address + 1);
  AnyOperand secondData = t.GenBrigOperand(inst, address + 2);
  // Compare-and-swap names the expected value first. So does the data share; the others take both in one
  // register, with the new value first.
  if (!secondData.IsNone() && addr.memKind != ADDR_DS) {
    // With 5 expected and 7 as the new value, the register holds 7 and then 5. The second operand
    // is emptied afterwards so that the access doesn't get it again.
    data = t.GenOp(VTemp(), op::merge, secondData, data);
    secondData = {};
  }
  const MemoryOrderEnum order = MemoryOrderOf(inst.memoryOrder());
  // An access that may touch all three memories is left to its own order. One with fewer, such as
  // group memory alone, gets fences that also cover global and group memory together.
  const bool needsFences = addr.spaces != SPACE_ALL;
  // Has to come before the access: what this work-item wrote earlier must be visible to others by
  // the time they see the atomic's effect.
  if (needsFences && Releases(order)) GenSharedFence(t, order);
  t.GenMemoryOp(opcode, dst, addr, data, MemoryScopeOf(inst.memoryScope()), order, secondData);
  // Without a result a work-item learns nothing from others.
  if (needsFences && Acquires(order) && hasResult) GenSharedFence(t, order);
}

constexpr BrigHandler kRows[] = {
    BrigHandler::Of<GenAtomic>(BRIG_OPCODE_ATOMIC),
    BrigHandler::Of<GenAtomic>(BRIG_OPCODE_ATOMICNORET),
};

}  // namespace

// GenAtomic serves both opcodes and tells them apart by itself; a further opcode needs a row in
// kRows.
const BrigHandlers kAtomicHandlers = kRows;

}  // namespace sc
