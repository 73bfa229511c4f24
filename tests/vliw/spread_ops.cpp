// Operations that take several slots of a group: sums over the channels, and double precision.
//
// A double lies in x and y, or in z and w, its low word first. The first slot of a pair reads the high words
// of the sources and the second one the low words; products read the high words in x, y and z and the low
// ones in w.
#include <algorithm>
#include <cmath>
#include <limits>

#include "vliw/lanes.h"

namespace vliw {
namespace {

uint32_t lowOf(uint64_t bits) { return static_cast<uint32_t>(bits); }
uint32_t highOf(uint64_t bits) { return static_cast<uint32_t>(bits >> 32); }
double toDouble(uint32_t high, uint32_t low) {
  const uint64_t bits = uint64_t{high} << 32 | low;
  return kcl::loadAs<double>(&bits);
}
uint64_t toBits(double value) { return kcl::loadAs<uint64_t>(&value); }
float toFloat(uint32_t bits) { return kcl::loadAs<float>(&bits); }
uint64_t toBits(float value) { return kcl::loadAs<uint32_t>(&value); }

// Of one lane. The words are the first source's high one, for those that don't read a double there.
using DoubleOp = uint64_t (*)(double a, double b, double c, uint32_t word0, uint32_t word1);
struct SpreadOp {
  DoubleOp run;
  bool takesAll;  // four slots
};

double larger(double a, double b) { return std::isnan(a) ? b : std::isnan(b) || a > b ? a : b; }
double smaller(double a, double b) { return std::isnan(a) ? b : std::isnan(b) || a < b ? a : b; }
constexpr uint64_t all(bool condition) { return condition ? ~uint64_t{0} : 0; }

constexpr uint64_t kOnes = 0x3f8000003f800000;  // 1.0f in both words

#define DOUBLE(expression)                                                       \
  [](double a, double b, double c, uint32_t word0, uint32_t word1) -> uint64_t { \
    (void)a, (void)b, (void)c, (void)word0, (void)word1;                         \
    return expression;                                                           \
  }

const std::map<Op2, SpreadOp> kTwo = {
    {Op2::ADD_64, {DOUBLE(toBits(a + b)), false}},
    {Op2::MUL_64, {DOUBLE(toBits(a * b)), true}},
    {Op2::MAX_64, {DOUBLE(toBits(larger(a, b))), false}},
    {Op2::MIN_64, {DOUBLE(toBits(smaller(a, b))), false}},
    {Op2::SETE_64, {DOUBLE(all(a == b)), false}},
    {Op2::SETNE_64, {DOUBLE(all(a != b)), false}},
    {Op2::SETGT_64, {DOUBLE(all(a > b)), false}},
    {Op2::SETGE_64, {DOUBLE(all(a >= b)), false}},
    // Where it holds they give 0, as counters of conditions have it.
    {Op2::PREDGT_64, {DOUBLE(a > b ? 0 : kOnes), false}},
    {Op2::PREDE_64, {DOUBLE(a == b ? 0 : kOnes), false}},
    {Op2::PREDGE_64, {DOUBLE(a >= b ? 0 : kOnes), false}},
    {Op2::FRACT_64, {DOUBLE(toBits(a - std::floor(a))), false}},
    {Op2::LDEXP_64, {DOUBLE(toBits(std::ldexp(a, static_cast<int32_t>(word1)))), false}},
    {Op2::F64_TO_F32, {DOUBLE(toBits(static_cast<float>(a))), false}},
    {Op2::F32_TO_F64, {DOUBLE(toBits(static_cast<double>(toFloat(word0)))), false}},
};
const std::map<Op3, SpreadOp> kThree = {
    {Op3::MULADD_64, {DOUBLE(toBits(a * b + c)), true}},
    {Op3::FMA_64, {DOUBLE(toBits(std::fma(a, b, c))), true}},
};
#undef DOUBLE

const SpreadOp* findDoubleOp(const AluInst& inst) {
  const auto find = [](const auto& table, auto op) {
    const auto found = table.find(op);
    return found == table.end() ? nullptr : &found->second;
  };
  return inst.isOp2 ? find(kTwo, static_cast<Op2>(inst.number)) : find(kThree, static_cast<Op3>(inst.number));
}

bool isSum(const AluInst& inst) {
  return inst.Is(Op2::DOT4) || inst.Is(Op2::DOT4_e) || inst.Is(Op2::MAX4) || inst.Is(Op2::F_TO_U4);
}

// A byte of each slot's float.
uint32_t bytesOf(const GroupSources& sources, const int (&slots)[4], int lane) {
  uint32_t bytes = 0;
  for (int k = 0; k < 4; ++k) {
    const float value = toFloat(sources[slots[k]][0][lane]);
    bytes |= static_cast<uint32_t>(std::nearbyint(value > 0 ? std::min(value, 255.0f) : 0)) << 8 * k;
  }
  return bytes;
}

uint32_t sumOf(const AluInst& inst, const GroupSources& sources, const int (&slots)[4], int lane) {
  if (inst.Is(Op2::F_TO_U4)) return bytesOf(sources, slots, lane);
  float sum = 0;
  for (int k = 0; k < 4; ++k) {
    const float a = toFloat(sources[slots[k]][0][lane]), b = toFloat(sources[slots[k]][1][lane]);
    const bool isZero = inst.Is(Op2::DOT4) && (a == 0 || b == 0);
    if (inst.Is(Op2::MAX4))
      sum = k == 0 ? a : std::max(sum, a);
    else if (k == 0)
      sum = isZero ? 0 : a * b;
    else
      sum += isZero ? 0 : a * b;
  }
  return static_cast<uint32_t>(toBits(sum));
}

// These read both words in one slot, and each slot gives the word that its channel holds.
double finite(double a) {
  constexpr double kLargest = std::numeric_limits<double>::max();
  return std::isinf(a) ? std::copysign(kLargest, a) : a;
}
double (*findTrans64(const AluInst& inst))(double) {
  if (inst.Is(Op2::RCP_sat_64)) return [](double a) { return finite(1 / a); };
  if (inst.Is(Op2::RSQ_sat_64)) return [](double a) { return finite(1 / std::sqrt(a)); };
  if (inst.Is(Op2::RCP_64)) return [](double a) { return 1 / a; };
  if (inst.Is(Op2::RSQ_64)) return [](double a) { return 1 / std::sqrt(a); };
  if (inst.Is(Op2::SQRT_64)) return [](double a) { return std::sqrt(a); };
  return nullptr;
}

}  // namespace

namespace {

// Where a direction meets the cube around it: in x and y the place on the face, the second coordinate first;
// twice the largest component; and the face. The slots read z, z, x, y and y, x, z, z.
void findFace(float x, float y, float z, float* result) {
  const float ax = std::fabs(x), ay = std::fabs(y), az = std::fabs(z);
  const auto give = [result](float t, float s, float major, float face) {
    result[0] = t, result[1] = s, result[2] = 2 * major, result[3] = face;
  };
  if (az >= ax && az >= ay) return z < 0 ? give(-y, -x, z, 5) : give(-y, x, z, 4);
  if (ay >= ax) return y < 0 ? give(-z, x, y, 3) : give(z, x, y, 2);
  return x < 0 ? give(-y, z, x, 1) : give(-y, -z, x, 0);
}

void runCube(const GroupSources& sources, const int (&slots)[4], GroupResults* results) {
  for (int lane = 0; lane < kLanes; ++lane) {
    float face[4];
    findFace(toFloat(sources[slots[2]][0][lane]), toFloat(sources[slots[3]][0][lane]),
             toFloat(sources[slots[0]][0][lane]), face);
    for (int c = 0; c < 4; ++c) (*results)[slots[c]][lane] = kcl::loadAs<uint32_t>(&face[c]);
  }
}

// A double's fraction in x and y, and its exponent in the others.
void runSplit(const GroupSources& sources, const int (&slots)[4], GroupResults* results) {
  for (int lane = 0; lane < kLanes; ++lane) {
    const double number = toDouble(sources[slots[0]][0][lane], sources[slots[1]][0][lane]);
    int exponent = 0;
    const uint64_t fraction = toBits(std::isfinite(number) ? std::frexp(number, &exponent) : number);
    (*results)[slots[0]][lane] = lowOf(fraction);
    (*results)[slots[1]][lane] = highOf(fraction);
    for (const int unit : {2, 3}) (*results)[slots[unit]][lane] = static_cast<uint32_t>(exponent);
  }
}

}  // namespace

uint32_t runSpreadOps(const AluGroup& group, const GroupSources& sources, GroupResults* results) {
  int slots[4] = {-1, -1, -1, -1};  // by unit
  for (size_t i = 0; i < group.slots.size(); ++i)
    if (group.slots[i].unit < kTransUnit) slots[group.slots[i].unit] = static_cast<int>(i);
  const auto isAt = [&](const AluInst& inst, int unit) {
    if (slots[unit] < 0) return false;
    const AluInst& other = group.slots[slots[unit]].inst;
    return other.isOp2 == inst.isOp2 && other.number == inst.number;
  };

  uint32_t done = 0;
  const bool isCube = slots[0] >= 0 && group.slots[slots[0]].inst.Is(Op2::CUBE);
  if (isCube || (slots[0] >= 0 && group.slots[slots[0]].inst.Is(Op2::FREXP_64))) {
    for (int unit = 0; unit < 4; ++unit) {
      if (!isAt(group.slots[slots[0]].inst, unit)) throw Trouble{"an operation lacks some of its slots"};
      done |= 1u << slots[unit];
    }
    (isCube ? runCube : runSplit)(sources, slots, results);
  }
  for (size_t i = 0; i < group.slots.size(); ++i) {
    const AluInst& inst = group.slots[i].inst;
    const auto run = findTrans64(inst);
    if (!run) continue;
    for (int lane = 0; lane < kLanes; ++lane) {
      const uint64_t bits = toBits(run(toDouble(sources[i][0][lane], sources[i][1][lane])));
      (*results)[i][lane] = inst.dstChannel % 2 ? highOf(bits) : lowOf(bits);
    }
    done |= 1u << i;
  }
  for (int pair = 0; pair < 4; pair += 2) {
    if (slots[pair] < 0) continue;
    const AluInst& inst = group.slots[slots[pair]].inst;
    const SpreadOp* op = findDoubleOp(inst);
    const bool takesAll = isSum(inst) || (op && op->takesAll);
    if (!op && !takesAll) continue;
    for (int unit = takesAll ? 0 : pair; unit < (takesAll ? 4 : pair + 2); ++unit)
      if (!isAt(inst, unit)) throw Trouble{"an operation lacks some of its slots"};
    const int high = slots[takesAll ? 0 : pair], low = slots[takesAll ? 3 : pair + 1];
    for (int lane = 0; lane < kLanes; ++lane) {
      uint64_t bits;
      if (op) {
        const auto source = [&](int i) { return toDouble(sources[high][i][lane], sources[low][i][lane]); };
        bits = op->run(source(0), source(1), inst.isOp2 ? 0 : source(2), sources[high][0][lane],
                       sources[high][1][lane]);
      } else {
        const uint32_t sum = sumOf(inst, sources, slots, lane);
        bits = uint64_t{sum} << 32 | sum;
      }
      (*results)[slots[pair]][lane] = lowOf(bits);
      (*results)[slots[pair + 1]][lane] = highOf(bits);
    }
    done |= 1u << slots[pair] | 1u << slots[pair + 1];
  }
  return done;
}

}  // namespace vliw
