/*
 * Ties the enum values, flags and fields of instructions to their names in the IR's text, and
 * tracks which region surrounds each block. NamesOf selects a name list by the type of its
 * argument, and SCValueNames searches that list in either direction. WalkFields selects an
 * overload by the static type of the instruction and hands out pointers to members, so one list of
 * fields can serve both reading and setting them. SCRegionNesting keeps a stack: call Restart for
 * a function, then Enter and Leave for each block in layout order.
 */
#pragma once
#include <iterator>
#include <string_view>
#include <vector>

#include "sc/ir/cfg.h"
#include "sc/ir/inst_classes.h"

// What the writer and the reader of the IR's text share. First the names that the IR's text has for fields of
// instructions, their values, flags and conditions.
namespace sc {

struct SCValueNames {
  const char* const* names;
  int first;  // the value of the first name
  int count;

  const char* Find(int value) const {
    // Values outside the list give null, such as DENORM_COUNT, which has no name.
    return value >= first && value < first + count ? names[value - first] : nullptr;
  }
  // Leaves *value untouched when the name is unknown, so the result must be checked before the
  // value is used.
  bool Find(std::string_view name, int* value) const {
    for (int i = 0; i < count; ++i)
      if (name == names[i]) return *value = first + i, true;
    return false;
  }
};

// Only the argument's type matters, its value is ignored. The array is static because the returned
// struct merely points to it.
#define SC_VALUE_NAMES(type, first, ...)                         \
  inline SCValueNames NamesOf(type) {                            \
    static constexpr const char* kNames[] = {__VA_ARGS__};       \
    return {kNames, first, static_cast<int>(std::size(kNames))}; \
  }
// Names are found by position, so each list must keep the order of its enum without gaps.
// OutputModifier starts at -1: value 2 reads names[2 - (-1)], the fourth name, "mul4".
SC_VALUE_NAMES(SCCmpCond, 0, "f", "eq", "ne", "gt", "ge", "lt", "le", "lg", "ngt", "nge", "nlt", "nle", "nlg")
SC_VALUE_NAMES(DenormModeEnum, 0, "unset", "flush_flush", "flush_keep", "keep_flush", "keep_keep", "any_any",
               "flush_any", "keep_any", "any_flush", "any_keep")
SC_VALUE_NAMES(RoundMode, 0, "any", "nearest", "up", "down", "zero")
SC_VALUE_NAMES(SCIeeeMode, 0, "any", "off", "on")
SC_VALUE_NAMES(OutputModifier, -1, "div2", "none", "mul2", "mul4")
SC_VALUE_NAMES(SCLaneControl, 0, "quad_permute", "wave_move", "row_move", "row_mirror", "row_half_mirror",
               "broadcast15", "broadcast31")
SC_VALUE_NAMES(SCLaneDirection, 0, "shift_left", "shift_right", "rotate_left", "rotate_right")
SC_VALUE_NAMES(MemoryScopeEnum, 0, "none", "workgroup", "component", "system")
SC_VALUE_NAMES(MemoryOrderEnum, 0, "none", "small_store", "relaxed", "acquire", "release", "acquire_release",
               "sequential")
#undef SC_VALUE_NAMES

struct SCFlagName {
  SCInstFlag flag;
  const char* name;
};
// Here each flag stands beside its name, so the order of entries carries no meaning.
inline constexpr SCFlagName kInstFlagNames[] = {
    {SCINST_REMOVED, "removed"},
    {SCINST_MAIN_END, "main_end"},
    {SCINST_WHOLE_QUAD, "whole_quad"},
    {SCINST_NO_MERGE, "no_merge"},
    {SCINST_ALLOC_COPY, "alloc_copy"},
    {SCINST_NO_CODE, "no_code"},
    {SCINST_INDEXED_RESOURCE, "indexed_resource"},
    {SCINST_UNIFORM, "uniform"},
    {SCINST_LEGALIZER_MOVE, "legalizer_move"},
    {SCINST_IN_BOUNDS, "in_bounds"},
    {SCINST_BALLOT, "ballot"},
    {SCINST_EXEC_DEPENDENT, "exec_dependent"},
};

// WalkFields(inst, visit) calls visit(name, pointer to member) for each field of the instruction's type.
// Modifiers of sources stand with the sources.
template <class Visit>
void WalkFields(const SCInst&, Visit&&) {}

// Call with the instruction's own type: through a plain SCInst& the empty overload is chosen and
// no field is visited. A new type without an overload likewise compiles and falls back to that of
// its nearest base. The visitor has to accept members of several types, here bool, uint8_t and
// enums.
template <class Visit>
void WalkFields(const SCInstVectorAlu&, Visit&& visit) {
  visit("dst_offset", &SCInstVectorAlu::dstOffset);
  visit("dst_width", &SCInstVectorAlu::dstWidth);
  visit("clamp", &SCInstVectorAlu::clamp);
  visit("omod", &SCInstVectorAlu::outputModifier);
  visit("denorm", &SCInstVectorAlu::denormMode);
  visit("round", &SCInstVectorAlu::roundMode);
  visit("ieee", &SCInstVectorAlu::ieeeMode);
  visit("lane", &SCInstVectorAlu::laneControl);
  visit("direction", &SCInstVectorAlu::laneDirection);
  visit("bound_control", &SCInstVectorAlu::boundControl);
  visit("receive_mode", &SCInstVectorAlu::receiveMode);
  visit("interp_mode", &SCInstVectorAlu::interpMode);
}

template <class Visit>
void WalkFields(const SCInstHsaMem&, Visit&& visit) {
  visit("scope", &SCInstHsaMem::scope);
  visit("order", &SCInstHsaMem::order);
}

template <class Visit>
void WalkFields(const SCInstInternalMisc& inst, Visit&& visit) {
  // The cast selects the base's overload; without it this function would call itself forever.
  // `visit` is passed on as an lvalue because it is used again below.
  WalkFields(static_cast<const SCInstHsaMem&>(inst), visit);
  visit("sync_barrier", &SCInstInternalMisc::syncBarrier);
  visit("group_fence", &SCInstInternalMisc::groupFence);
}

template <class Visit>
void WalkFields(const SCInstMemBuf& inst, Visit&& visit) {
  visit("offset", &SCInstMemBuf::offset);
  visit("stride", &SCInstMemBuf::stride);
  visit("idxen", &SCInstMemBuf::idxen);
  visit("offen", &SCInstMemBuf::offen);
  visit("addr64", &SCInstMemBuf::addr64);
  visit("glc", &SCInstMemBuf::glc);
  visit("slc", &SCInstMemBuf::slc);
  visit("tfe", &SCInstMemBuf::tfe);
  visit("lds", &SCInstMemBuf::lds);
  visit("scratch", &SCInstMemBuf::scratch);
  visit("range_check", &SCInstMemBuf::rangeCheck);
  visit("dfmt", &SCInstMemBuf::dfmt);
  visit("nfmt", &SCInstMemBuf::nfmt);
  // The shared memory fields come last here, whereas SCInstInternalMisc has them first.
  WalkFields(static_cast<const SCInstHsaMem&>(inst), visit);
}

template <class Visit>
void WalkFields(const SCInstFlatAddress& inst, Visit&& visit) {
  visit("addr64", &SCInstFlatAddress::addr64);
  visit("glc", &SCInstFlatAddress::glc);
  visit("slc", &SCInstFlatAddress::slc);
  visit("tfe", &SCInstFlatAddress::tfe);
  WalkFields(static_cast<const SCInstHsaMem&>(inst), visit);
}

template <class Visit>
void WalkFields(const SCInstDataShare&, Visit&& visit) {
  // The first offset goes by plain "offset", since it is also the only one of instructions with a
  // single offset.
  visit("offset", &SCInstDataShare::offset0);
  visit("offset1", &SCInstDataShare::offset1);
  visit("gds", &SCInstDataShare::gds);
  visit("wave_sync", &SCInstDataShare::waveSyncOffset);
}

template <class Visit>
void WalkFields(const SCInstImage&, Visit&& visit) {
  visit("dmask", &SCInstImage::dmask);
  visit("dimension", &SCInstImage::dimension);
  visit("unorm", &SCInstImage::unorm);
  visit("glc", &SCInstImage::glc);
  visit("slc", &SCInstImage::slc);
  visit("tfe", &SCInstImage::tfe);
  visit("lwe", &SCInstImage::lwe);
  visit("d16", &SCInstImage::d16);
}

template <class Visit>
void WalkFields(const SCInstExport&, Visit&& visit) {
  visit("channels", &SCInstExport::channels);
}

template <class Visit>
void WalkFields(const SCInstInternalOp0&, Visit&& visit) {
  visit("kind", &SCInstInternalOp0::inputKind);
  visit("value", &SCInstInternalOp0::inputValue);
}

template <class Visit>
void WalkFields(const SCInstScalarOppMisc&, Visit&& visit) {
  visit("message", &SCInstScalarOppMisc::message);
  visit("message_op", &SCInstScalarOppMisc::messageOp);
}

// Whether the text leaves it unsaid that an instruction is in the root set.
inline bool IsRootByNature(const SCInst& inst) {
  // An instruction without results has no users that could keep it alive. One that has results and
  // is neither control flow nor an export needs its root status spelled out.
  return inst.IsCF() || inst.IsExport() || inst.NumDsts() == 0;
}

// Regions nest in the layout: each begins with its header and goes on to its last block. Walk the blocks in
// order and ask which region lies around each.
class SCRegionNesting {
 public:
  // A function begins.
  void Restart(CFRegion* func) { open_.assign(1, func); }
  // Gives the region around the next block; `headed` is the one that begins with it, or null.
  CFRegion* Enter(CFRegion* headed) {
    // Read before the push, so a header block is reported as lying in the region outside the one
    // it heads. Before Restart there is nothing open and the result is null.
    CFRegion* around = open_.empty() ? nullptr : open_.back();
    if (headed) open_.push_back(headed);
    return around;
  }
  // Call it after Enter for the same block, as a region may begin and end there. Several regions
  // can share a last block: with func, A and B open and both A and B ending here, the loop closes
  // B, then A. The function's own region stays.
  void Leave(const SCBlock* block) {
    while (open_.size() > 1 && Last(*open_.back()) == block) open_.pop_back();
  }

 private:
  static const SCBlock* Last(const CFRegion& region) {
    return region.SingleExit() ? region.exit : region.footer;
  }

  // Outermost first: the function's region at the bottom, the innermost open region at the back.
  std::vector<CFRegion*> open_;
};

}  // namespace sc
