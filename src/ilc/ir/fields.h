/*
 * Pairs the names that texts use with the members of instruction payloads, of declared resources
 * and compute settings, and of the regions of ifs and loops. Each VisitFields overload hands the
 * members by reference to its visitor, one call after another, so the same list serves a visitor
 * that reads a record and one that sets it. The members differ in type, so the visitor's call must
 * be generic. A name has to be unique within its record only: "offset" stands in several. Each
 * payload type in kPayloads of inst.cpp has its overload here, and a new one needs both.
 */
#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// The members of each record, by name, for texts. A visitor is called with each name and a reference to the
// member; print.cpp says those that differ from a new record's, parse.cpp sets those that a text names.

// Marks of an instruction that texts show.
constexpr struct {
  // A single bit of IRInst::marks. An instruction may bear several at once, so test it with `&`
  // and not for equality.
  InstMark mark;
  // The word need not follow the enumerator: InstYield goes by "clause", InstPreNamed by
  // "assigned".
  const char* name;
} kNamedMarks[] = {{InstInvariant, "invariant"},
                   {InstGrouped, "grouped"},
                   {InstYield, "clause"},
                   {InstTransSlot, "trans"},
                   {InstPreNamed, "assigned"}};

template <class V>
void VisitFields(LiteralPayload& p, V&& v) {
  // Each channel goes out as a whole Konst. Its bits alone would not tell a float from an integer
  // or from a value that the driver supplies, so the visitor has to handle kind and value
  // together.
  v("x", p.value[0]), v("y", p.value[1]), v("z", p.value[2]), v("w", p.value[3]);
}
template <class V>
void VisitFields(ComparePayload& p, V&& v) {
  v("relation", p.relation), v("forVertex", p.forVertex);
}
template <class V>
void VisitFields(InterfacePayload& p, V&& v) {
  // The letters stand for `channel` here but for `value` in a literal, so a visitor cannot tell by
  // the name alone what it is given.
  v("x", p.channel[0]), v("y", p.channel[1]), v("z", p.channel[2]), v("w", p.channel[3]);
  v("type", p.type), v("number", p.number), v("slot", p.slot), v("stream", p.stream), v("indexed", p.indexed);
  v("constant", p.constant), v("corner", p.corner), v("custom", p.custom),
      v("noPerspective", p.noPerspective), v("centroid", p.centroid), v("atSample", p.atSample);
  v("half", p.half), v("paired", p.paired), v("highHalf", p.highHalf);
}
template <class V>
void VisitFields(InterpolationPayload& p, V&& v) {
  v("type", p.type), v("number", p.number), v("mode", p.mode), v("half", p.half), v("highHalf", p.highHalf);
  v("fine", p.fine);
}
template <class V>
void VisitFields(FetchPayload& p, V&& v) {
  v("resource", p.resource), v("textureType", p.textureType), v("coordinates", p.coordinates);
  v("uavResource", p.uavResource), v("wideResource", p.wideResource), v("fetchStatus", p.fetchStatus);
  v("lodClamp", p.lodClamp), v("lodWarn", p.lodWarn), v("halfResult", p.halfResult), v("mipLoad", p.mipLoad);
  // From `sampler` to `gatherUsesLod` the members lie in the nested `params`. Their names are flat
  // all the same and share one space with the payload's own members.
  v("swizzle", p.swizzle), v("sampler", p.params.sampler);
  // The offset in `params` is called "texelOffset" because the payload has an `offset` of its own
  // below. Under one name a text could not say which of the two it sets.
  v("state", p.params.state), v("texelOffset", p.params.offset), v("unshared", p.params.unshared);
  v("gatherComponent", p.params.gatherComponent), v("gatherUsesLod", p.params.gatherUsesLod);
  v("format", p.format), v("numberFormat", p.numberFormat), v("offset", p.offset), v("elements", p.elements);
  v("indexedAccess", p.indexedAccess), v("usage", p.usage), v("fine", p.fine);
  v("infoDword", p.infoDword), v("infoOffset", p.infoOffset), v("infoWidth", p.infoWidth);
}
template <class V>
void VisitFields(UavPayload& p, V&& v) {
  v("uav", p.uav), v("returnsOld", p.returnsOld), v("resourceInRegister", p.resourceInRegister);
  v("wideResource", p.wideResource), v("indexedAccess", p.indexedAccess), v("address64", p.address64);
  v("fetchStatus", p.fetchStatus), v("atLevel", p.atLevel);
  v("glcRequest", p.glcRequest), v("signExtend", p.signExtend), v("cachedResourceLoad", p.cachedResourceLoad);
  v("elementWidth", p.elementWidth), v("elementWords", p.elementWords), v("wide", p.wide),
      v("format", p.format), v("numberFormat", p.numberFormat);
  v("offset", p.offset), v("returnBuffer", p.returnBuffer), v("stride", p.stride), v("swizzle", p.swizzle);
}
template <class V>
void VisitFields(MemoryPayload& p, V&& v) {
  v("buffer", p.buffer), v("offset", p.offset), v("offsetKind", p.offsetKind),
      v("offsetValue", p.offsetValue);
  v("swizzle", p.swizzle), v("usage", p.usage), v("exchanges", p.exchanges);
}
template <class V>
void VisitFields(LdsPayload& p, V&& v) {
  v("offset", p.offset), v("distance", p.distance), v("usage", p.usage);
}
template <class V>
void VisitFields(FencePayload& p, V&& v) {
  v("kind", p.kind), v("threads", p.threads), v("lds", p.lds), v("memory", p.memory);
  v("sharedRegisters", p.sharedRegisters), v("gds", p.gds);
}
template <class V>
void VisitFields(FlatPayload& p, V&& v) {
  v("kind", p.kind), v("atomic", p.atomic), v("atomic64", p.atomic64), v("slc", p.slc), v("glc", p.glc);
  v("tfe", p.tfe);
}
template <class V>
void VisitFields(GdsPayload& p, V&& v) {
  v("counter", p.counter), v("offset", p.offset), v("value", p.value), v("mode", p.mode);
}
template <class V>
void VisitFields(LanePayload& p, V&& v) {
  v("mode", p.mode), v("pattern", p.pattern), v("rowMask", p.rowMask), v("bankMask", p.bankMask);
  v("select", p.select), v("bound", p.bound);
}
template <class V>
void VisitFields(ProjectionPayload& p, V&& v) {
  v("first", p.first), v("output", p.output), v("status", p.status);
}
template <class V>
void VisitFields(AllocationPayload& p, V&& v) {
  v("count", p.count);
}
template <class V>
void VisitFields(VertexInputPayload& p, V&& v) {
  v("input", p.input), v("vertex", p.vertex);
}
template <class V>
void VisitFields(RegisterKeyPayload& p, V&& v) {
  v("key", p.key);
}

// What the shader declares.
template <class V>
void VisitFields(uav_info& u, V&& v) {
  // This record and the two after it are no payloads: no instruction holds them, and IRInst::Data
  // does not reach them.
  v("kind", u.kind), v("arena", u.arena), v("skipUsage", u.skipUsage), v("isDescription", u.isDescription),
      v("textureType", u.textureType);
  v("stride", u.stride), v("countsWords", u.countsWords), v("format", u.format), v("readOnly", u.readOnly),
      v("privateBytes", u.privateBytes);
}
template <class V>
void VisitFields(ResourceInfo& r, V&& v) {
  v("declared", r.declared), v("isRaw", r.isRaw), v("textureType", r.textureType), v("stride", r.stride),
      v("format", r.format);
  v("normalized", r.normalized);
}
template <class V>
void VisitFields(ComputeInfo& c, V&& v) {
  v("groupSize", c.groupSize), v("flatGroupSize", c.flatGroupSize), v("gridSize", c.gridSize),
      v("ldsBytes", c.ldsBytes);
  v("ldsBytesPerThread", c.ldsBytesPerThread), v("gdsBytes", c.gdsBytes),
      v("readsThreadIds", c.readsThreadIds);
  v("hasBarrier", c.hasBarrier), v("addressesHave32Bits", c.addressesHave32Bits);
  v("sharedRegisters", c.sharedRegisters), v("readsOneId", c.readsOneId), v("readsThreeIds", c.readsThreeIds);
}

// What a block's kind adds, the blocks of its region among it. Only the header says what a region is; a
// footer, a break and a continue name the header.
template <class V>
void VisitFields(IfRegion& r, V&& v) {
  // `else`, `static` and `switch` are C++ keywords, so the members must be called otherwise. Texts
  // hold only the strings: a member can be renamed freely, but a changed string no longer matches
  // texts written before.
  v("then", r.thenBlock), v("else", r.elseBlock), v("footer", r.footer), v("static", r.isStatic);
  v("noCall", r.noCall), v("switch", r.isSwitchPart), v("switchBlock", r.switchBlock);
}
template <class V>
void VisitFields(LoopRegion& r, V&& v) {
  // "footer" and "exit" are two different members; the second is postFooter. "breaks" and
  // "continues" below are the counts, not the blocks.
  v("footer", r.footer), v("exit", r.postFooter), v("while", r.isWhile), v("rep", r.isRep);
  v("indexUsed", r.indexUsed), v("breaks", r.numBreaks), v("continues", r.numContinues);
  v("unroll", r.unrollFactor);
}

}  // namespace ilc
