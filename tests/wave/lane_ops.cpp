// Vector instructions that move values, between lanes and registers among them.
#include "lanes.h"

namespace wave {

namespace {

// ---- One lane ----

uint32_t laneNumber(Wave& w, const Instruction& i) { return w.source32(i, 1) & (laneCount - 1); }

unsigned sourceRegister(const Instruction& i) {
  if (i.source[0] < VECTOR) throw Trouble("reads no vector register");
  return i.source[0] - VECTOR;
}

void addSingleLanes(Table& t) {
  t["v_readlane_b32"] = {[](Wave& w, const Instruction& i) {
    w.writeFromLanes(i.destination, w.readVector(sourceRegister(i), 1)[laneNumber(w, i)]);
  }};
  t["v_readfirstlane_b32"] = {[](Wave& w, const Instruction& i) {
    uint64_t lanes = w.exec();
    w.writeFromLanes(i.destination, w.readVector(sourceRegister(i), 1)[lanes ? __builtin_ctzll(lanes) : 0]);
  }};
  t["v_writelane_b32"] = {[](Wave& w, const Instruction& i) {
    w.writeVector(i.destination - VECTOR, 1)[laneNumber(w, i)] = w.source32(i, 0);
  }};
}

// ---- Registers by M0 ----

void move(Wave& w, const Instruction& i) {
  static const Operation bits = lanes([](uint32_t a) { return a; });
  static const Operation number = lanes([](float a) { return a; });
  (i.omod || i.clamp ? number : bits).step(w, i);
}

uint16_t relative(Wave& w, uint16_t code) {
  uint32_t index = w.readScalar(M0);
  if (code < VECTOR || index > 255) throw Trouble("adds m0, " + hex(index) + ", to a register's number");
  return static_cast<uint16_t>(code + index);
}

void addMoves(Table& t) {
  t["v_mov_b32"] = t["v_mov_fed_b32"] = {move};
  t["v_movrels_b32"] = {[](Wave& w, const Instruction& i) {
    Instruction moved = i;
    moved.source[0] = relative(w, i.source[0]);
    move(w, moved);
  }};
  t["v_movreld_b32"] = {[](Wave& w, const Instruction& i) {
    Instruction moved = i;
    moved.destination = relative(w, i.destination);
    move(w, moved);
  }};
  t["v_movrelsd_b32"] = {[](Wave& w, const Instruction& i) {
    Instruction moved = i;
    moved.source[0] = relative(w, i.source[0]);
    moved.destination = relative(w, i.destination);
    move(w, moved);
  }};
}

}  // namespace

void addLaneOperations(Table& t) {
  addSingleLanes(t);
  addMoves(t);
  t["v_cndmask_b32"] = lanes([](uint32_t a, uint32_t b, Bit bit) { return bit.set ? b : a; });
  t["v_nop"] = t["v_clrexcp"] = {[](Wave&, const Instruction&) {}};
}

}  // namespace wave
