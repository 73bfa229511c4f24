// What vertices and pixels get, and what they hand on.
#include "sc/dump/older/format.h"
#include "support/bytes.h"
#include "vliw/wave.h"

namespace vliw {

// Runs a program over `count` items, kLanes at a time, and collects what they hand on in the
// Machine. `runItems` clears the earlier results, gives each wave its registers and runs the waves
// one after another; the Wave methods below are what the instructions do meanwhile. They file
// results under `firstItem` plus the lane, so the items of all waves form one sequence. Vertices,
// triangle corners and parameters come from the Machine as well, and have to be there before the
// run.
void Machine::runItems(const Program& program, uint32_t count, const std::vector<bool>& hidden) {
  Code code(chip, program.code);
  WorkGroup shared = {groupMemory};
  exported.clear();
  streamed.clear();
  for (int stream = 0; stream < kStreams; ++stream) {
    // One entry for each item from the start: `tellVertices` reaches its entry with `at`, which
    // would throw without this.
    left[stream].assign(count, {});
    messages[stream].assign(count, {});
  }
  for (uint32_t first = 0; first < count; first += kLanes) {
    Wave wave(*this, program, code, shared, 0);
    wave.firstItem = first;
    // The last wave may be partly filled: 3 items left give the mask 7. A full wave is left out,
    // since a shift by the whole width of the mask would be undefined.
    if (count - first < kLanes) wave.active = (uint64_t{1} << (count - first)) - 1;
    // `hidden` may be shorter than the number of items; the rest are visible. Hidden lanes run
    // like others, but `exportItems` leaves them out.
    for (size_t lane = 0; lane < kLanes && first + lane < hidden.size(); ++lane)
      wave.hidden |= uint64_t{hidden[first + lane]} << lane;
    for (const auto& [gpr, items] : inputs)
      for (uint32_t lane = 0; lane < kLanes && first + lane < items.size(); ++lane)
        for (int c = 0; c < 4; ++c) wave.at(static_cast<int>(gpr), c)[lane] = items[first + lane][c];
    // A false result means that the wave waits. A lone wave can simply go on, but of several each
    // runs to its end before the next exists, so there is nobody to wait for.
    while (!wave.run())
      if (count > kLanes) throw Fault("the program waits for other waves");
    // `exported` holds the places of earlier waves too, so each wave has to end every kind of
    // export seen so far.
    for (const auto& [place, items] : exported)
      if (!(wave.finishedExports >> place.first & 1))
        throw Fault("the last export of its kind doesn't say so");
  }
  // The waves worked on a copy. It is kept for the next run only if no exception cut this one
  // short.
  groupMemory = std::move(shared.memory);
}

void Wave::loadFetched() {
  // x of register 0 counts the vertex that each lane wants. Where it lies beyond the items, the
  // registers stay as they are.
  const auto& vertices = at(registerOf(0, Relative::None, 0), 0);
  for (const auto& [gpr, items] : machine_.fetched)
    for (uint32_t lane = 0; lane < kLanes; ++lane)
      for (int c = 0; c < 4 && vertices[lane] < items.size(); ++c)
        at(registerOf(static_cast<int>(gpr), Relative::None, 0), c)[lane] = items[vertices[lane]][c];
}

void Wave::exportItems(const CfExport& inst) {
  if (inst.type > Machine::Parameters) throw Trouble{"there is no such kind of export"};
  const auto kind = static_cast<Machine::ExportKind>(inst.type);
  if (finishedExports >> kind & 1) throw Trouble{"an export follows the last one of its kind"};
  // Any form but EXP is the last of its kind. The bit is set after the check, so that the last
  // export itself gets through.
  if (inst.op != ExportOp::EXP) finishedExports |= 1u << kind;
  // The count leaves out the first row: a burstCount of 2 exports three registers to three places
  // in a row.
  for (uint32_t i = 0; i <= inst.burstCount; ++i) {
    std::vector<Machine::Exported>& items = machine_.exported[{kind, inst.arrayBase + i}];
    // Done even if no lane is visible, so the place is on record and `runItems` still asks for its
    // last export.
    items.resize(std::max<size_t>(items.size(), firstItem + kLanes));
    const int gpr = registerOf(static_cast<int>(inst.gpr + i), Relative::None, 0);
    for (uint32_t lane = 0; lane < kLanes; ++lane) {
      if (!((active & ~hidden) >> lane & 1)) continue;
      Machine::Exported& item = items[firstItem + lane];
      for (int c = 0; c < 4; ++c) {
        const Select select = inst.selects[c];
        if (select == Select::Masked) continue;
        constexpr float kOne = 1;
        // Records which channels were ever exported. Masked ones are skipped before this and keep
        // what an earlier export to the same place gave them.
        item.written |= 1u << c;
        item.words[c] = select <= Select::W      ? at(gpr, static_cast<int>(select))[lane]
                        : select == Select::Zero ? 0
                                                 : kcl::loadAs<uint32_t>(&kOne);
      }
    }
  }
}

// ---- on the way to and from geometry programs ----

void Wave::leaveItems(const CfExport& inst, std::vector<std::vector<uint32_t>>* items) {
  constexpr uint32_t kElement = 4;
  // The lowest bit of the type tells whether each lane adds an index of its own to the base.
  const bool isIndexed = inst.type & 1;
  for (uint32_t lane = 0; lane < kLanes; ++lane) {
    if (!(active >> lane & 1)) continue;
    uint32_t place = inst.arrayBase;
    if (!isIndexed && inst.burstCount > inst.arraySize) throw Trouble{"the export is larger than it says"};
    if (isIndexed) {
      const uint32_t index = at(registerOf(inst.indexGpr, Relative::None, 0), 0)[lane];
      if (index > inst.arraySize) throw Trouble{Format("element %u lies beyond the memory", index)};
      // The index counts elements of four words: base 2 and index 3 start at word 14.
      place += kElement * index;
    }
    items->resize(std::max<size_t>(items->size(), firstItem + lane + 1));
    std::vector<uint32_t>& words = (*items)[firstItem + lane];
    for (uint32_t n = 0; n <= inst.burstCount; ++n, place += kElement) {
      const int gpr = registerOf(static_cast<int>(inst.gpr + n), Relative::None, 0);
      for (uint32_t c = 0; c < 4; ++c) {
        if (!(inst.compMask >> c & 1)) continue;
        // Grows just as far as the last word written; words that were skipped on the way are 0.
        words.resize(std::max<size_t>(words.size(), place + c + 1));
        words[place + c] = at(gpr, static_cast<int>(c))[lane];
      }
    }
  }
}

// Keeps a record of each item's calls in order, v for a vertex and c for a cut: two vertices, then
// one with a cut, read "vvvc". The instruction's count names the stream.
void Wave::tellVertices(const CfInst& inst) {
  if (inst.count >= Machine::kStreams) throw Trouble{"there is no such stream"};
  for (uint32_t lane = 0; lane < kLanes; ++lane)
    if (active >> lane & 1)
      machine_.messages[inst.count].at(firstItem + lane) += inst.op == CfOp::EMIT_VERTEX  ? "v"
                                                            : inst.op == CfOp::CUT_VERTEX ? "c"
                                                                                          : "vc";
}

// ---- from the triangle's corners ----

const std::array<std::array<float, 4>, 3>& Wave::parameterOf(const AluSource& source) const {
  const auto found = machine_.parameters.find(static_cast<uint32_t>(source.select - kParams));
  if (found == machine_.parameters.end())
    throw Trouble{Format("there is no parameter %d", source.select - kParams)};
  return found->second;
}

// The slots share their coordinates: the odd ones have the first, the even ones the second.
void Wave::interpolate(const AluGroup& group) {
  const auto isOne = [](const AluInst& inst) { return inst.Is(Op2::INTERP_XY) || inst.Is(Op2::INTERP_ZW); };
  const Lanes* places[4] = {};
  // Notes the first source of each slot by its unit. All four are needed before any result can be
  // computed, hence the separate pass.
  for (size_t i = 0; i < group.slots.size(); ++i)
    if (isOne(group.slots[i].inst) && group.slots[i].unit < 4) places[group.slots[i].unit] = &sources_[i][0];
  for (size_t i = 0; i < group.slots.size(); ++i) {
    const auto& [inst, unit] = group.slots[i];
    if (!isOne(inst)) continue;
    for (const Lanes* place : places)
      if (!place) throw Trouble{"interpolation takes the slots x, y, z and w"};
    const auto& corners = parameterOf(inst.sources[1]);
    const size_t channel = static_cast<size_t>(unit);
    for (size_t lane = 0; lane < kLanes; ++lane) {
      // Slots work in pairs: x and y take `across` from y and `down` from x, and z and w take them
      // from w and z.
      const float across = kcl::loadAs<float>(&(*places[unit | 1])[lane]);
      const float down = kcl::loadAs<float>(&(*places[unit & ~1])[lane]);
      // Starts from the first corner and adds the way to each of the others: corners of 1, 3 and 5
      // with 0.5 across and 0.25 down give 1 + 1 + 1 = 3.
      const float value = corners[0][channel] + (corners[1][channel] - corners[0][channel]) * across +
                          (corners[2][channel] - corners[0][channel]) * down;
      results_[i][lane] = kcl::loadAs<uint32_t>(&value);
    }
  }
}

}  // namespace vliw
