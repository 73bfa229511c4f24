// Random pictures by all stages, which have to be the same on every chip.
#include <gtest/gtest.h>

#include <cstdlib>

#include "any_picture.h"
#include "support/bytes.h"

namespace ilc {
namespace {

using Floats = std::vector<float>;

// All that is computed with them is exact: inputs are small whole numbers, and pixels lie at eighths of their
// triangle.
class RandomPicture {
 public:
  // The lowest bit is set because a xorshift that starts from 0 stays at 0.
  explicit RandomPicture(uint32_t seed) : random_(seed * 2654435761u | 1) {}

  // The stages share outputs_, sources_ and one stream of random numbers, so their order is fixed:
  // a stage settles its outputs before the next one reads them, and Pixels comes last to read
  // those of the final stage before it. One more draw anywhere changes the rest of a seed's
  // picture.
  Picture Write() {
    Picture picture;
    const bool hasPatches = Random(3) == 0, hasGeometry = Random(3) == 0;
    // The stages for patches and geometry read registers 1 and 2 by fixed names, so the vertex
    // stage then has to write just these.
    hasPatches || hasGeometry ? LeavePlainOutputs() : ChooseOutputs();
    sources_ = {"v0", "v1", "r31"};
    picture.vertex = "il_vs_2_0\ndcl_input_generic v0\ndcl_input_generic v1\ndcl_input_vertexid v9\n" +
                     Declarations() + "itof r31, v9\n";
    picture.vertex += Body();
    picture.vertex += Outputs("v0");
    picture.vertex += End();
    if (hasPatches) WritePatches(&picture, hasGeometry);
    if (hasGeometry) picture.geometry = Geometry();
    picture.pixels = Pixels();
    constexpr uint32_t kEither = 1 << 1, kOutside = 1 << 12;  // of SCCLIENT_OFFCHIP_HS
    constexpr uint32_t kForPatches[] = {0, kEither, kOutside};
    picture.stageFlags = hasPatches ? kForPatches[Random(3)] : Random(2) ? SCCLIENT_ONCHIP_GS : 0;
    return picture;
  }

 private:
  struct Output {
    std::string usage;
    uint32_t number;
    std::string mask;
  };
  // l1 holds 0 to 3, which are the valid indices of both cb0 and x0.
  static constexpr const char* kCommon =
      "dcl_literal l0, 1.0, 2.0, 0.0, -1.0\ndcl_literal l1, 0, 1, 2, 3\ndcl_cb cb0[4]\n"
      "dcl_indexed_temp_array x0[4]\n";

  // A xorshift that gives 0 to count - 1. count must not be 0.
  uint32_t Random(uint32_t count) {
    random_ ^= random_ << 13, random_ ^= random_ >> 17, random_ ^= random_ << 5;
    return random_ % count;
  }
  // A word that is listed twice is twice as likely.
  template <size_t N>
  std::string Choose(const char* const (&words)[N]) {
    return words[Random(N)];
  }
  std::string Swizzle() {
    std::string swizzle = ".";
    for (int i = 0; i < 4; ++i) swizzle += "xyzw"[Random(4)];
    return Random(2) ? "" : swizzle;
  }
  // r6 is in range as an index, since Body fills it with 0 to 3 and Statement masks what it puts
  // there later. sources_ must not be empty.
  std::string Source() {
    std::string source;
    if (Random(6) == 0)
      source = Choose({"cb0[0]", "cb0[2]", "cb0[r6.x]", "cb0[r6.y]"});
    else if (usesArray_ && Random(4) == 0)
      source = Choose({"x0[0]", "x0[3]", "x0[r6.x]", "x0[r6.z]"});
    else
      source = sources_[Random(static_cast<uint32_t>(sources_.size()))];
    source += Swizzle();
    return source + Choose({"", "", "", "_neg(xyzw)", "_neg(xz)"});
  }
  std::string Sources() {
    // A statement of its own fixes the order of the two draws, which the operands of + don't have.
    const std::string first = Source();
    return first + ", " + Source();
  }

  // For other stages than pixels.
  void LeavePlainOutputs() { outputs_ = {{"generic", 1, "xyzw"}, {"generic", 2, "xyzw"}}; }
  void ChooseOutputs() {
    outputs_.clear();
    // Number 0 is the position. With the widest gaps, six outputs end at 11 and the three single
    // ones below take 13 to 15.
    uint32_t number = 1, distances = 0;
    for (uint32_t count = 1 + Random(6); count-- > 0; number += 1 + Random(2)) {
      std::string usage = Choose({"generic", "generic", "generic", "color", "clipdistance", "culldistance"});
      // Clip and cull distances together get two outputs at most, and so no more than eight
      // components.
      if (usage[0] == 'c' && usage != "color" && ++distances > 2) usage = "generic";
      const std::string mask = Choose({"xyzw", "xyzw", "xyz", "xy", "x", "zw", "yw"});
      outputs_.push_back({usage, number, mask});
      // Puts two usages into one register, such as clipdistance in o3.xy and generic in o3.zw.
      if (mask == "xy" && Random(2))
        outputs_.push_back({usage == "generic" ? "color" : "generic", number, "zw"});
    }
    if (Random(4) == 0) outputs_.push_back({"viewport_array_index", number++, "x"});
    if (Random(4) == 0) outputs_.push_back({"rendertarget_array_index", number++, "x"});
    if (Random(4) == 0) outputs_.push_back({"pointsize", number, "x"});
  }
  static std::string NumberOf(const Output& output) {
    return std::to_string(output.number) + "." + output.mask;
  }
  std::string Declarations() const {
    std::string text = "dcl_output_position o0\n";
    for (const Output& output : outputs_)
      text += "dcl_output_" + output.usage + " o" + NumberOf(output) + "\n";
    return text + kCommon;
  }
  std::string Outputs(const std::string& position) {
    std::string text = "mov o0, " + position + "\n";
    for (const Output& output : outputs_)
      text += "mov o" + NumberOf(output) + ", r" + std::to_string(Random(3)) + Swizzle() + "\n";
    return text;
  }

  // Leaves its results in r0 to r2. The elements of arrays are those that r6 names.
  std::string Body() {
    // Source mustn't read x0 before its elements are written, so the flag is cleared first and set
    // only behind the loop that fills them.
    usesArray_ = false;
    std::string text = "mov r6, l1\nmov r0, " + Source() + "\n";
    text += "mov r1, " + Source() + "\nmov r2, l0" + Swizzle() + "\n";
    if (Random(3) == 0) {
      for (int i = 0; i < 4; ++i) text += "mov x0[" + std::to_string(i) + "], " + Source() + "\n";
      usesArray_ = true;
    }
    // Registers become sources only now that they have been set. The inputs are put back at the
    // end, as Geometry still picks corners from them.
    const std::vector<std::string> inputs = sources_;
    sources_.insert(sources_.end(), {"r0", "r1", "r2", "l0"});
    for (uint32_t count = 1 + Random(5); count-- > 0;) text += Statement();
    sources_ = inputs;
    return text;
  }
  // The operation writes to r0, r1 or r2, while comparisons use r3 and loops count in r4, so
  // inside a branch or a loop it can't disturb what controls it. Six of the 18 draws give the
  // plain operation, and cases 10 and 11 fall back to it.
  std::string Statement() {
    const std::string target = "r" + std::to_string(Random(3)) + Choose({"", "", ".xy", ".zw", ".y", ".xyz"});
    const std::string operation =
        Choose({"add ", "add ", "sub ", "max ", "min "}) + target + ", " + Sources() + "\n";
    const std::string comparison = "lt r3, " + Sources() + "\n";
    switch (Random(18)) {
      case 0:
      case 1:
        return comparison + "if_logicalnz r3.x\n" + operation + "else\n" + operation +
               "add r1, r1, l0.x\nendif\n";
      case 2:
      case 3:
        return comparison + "cmov_logical " + target + ", r3, " + Sources() + "\n";
      case 4:
      case 5:
        // Runs three times, with r4.x at 0, 1 and 2, and leaves at 3.
        return "mov r4.x, l1.x\nwhileloop\nige r4.y, r4.x, l1.w\nbreak_logicalnz r4.y\n" + operation +
               "iadd r4.x, r4.x, l1.y\nendloop\n";
      case 6:
        // Where the break is missing, case 0 runs on into case 2.
        return "switch r6.x\ncase 0\n" + operation + Choose({"", "break\n"}) +
               "case 2\nadd r1, r1, l0.x\nbreak\ndefault\nmov r2, " + Source() + "\nbreak\nendswitch\n";
      case 7:
        // The mask keeps r6 valid as an index even for negative numbers: -5 & 3 is 3.
        return "ftoi r6, " + Source() + "\niand r6, r6, l1.w\n";
      case 8:
        return "ftoi r7, " + Source() + "\nishl r7, r7, l1.y\nixor r7, r7, r6\nitof r2, r7\n";
      case 9:
        return "mad " + target + ", l0" + Swizzle() + ", " + Sources() + "\n";
      case 10:
        return usesArray_ ? "mov x0[r6.y]" + Choose({"", ".xy", ".w"}) + ", " + Source() + "\n" : operation;
      case 11:
        // There are no calls in hull phases, whose text has no End to add the function, nor in the
        // function itself.
        if (!mayCall_) return operation;
        calls_ = true;
        return comparison + Choose({"call 1\n", "call_logicalnz r3.x, 1\n"});
      default:
        return operation;
    }
  }
  // What main calls has no inputs.
  std::string End() {
    if (!calls_) return "end\n";
    // Keeps the function from calling itself, and clears calls_ for the next stage.
    mayCall_ = calls_ = false;
    sources_ = {"r0", "r1", "r2", "l0"};
    std::string text = "endmain\nfunc 1\n" + Statement();
    if (Random(3) == 0) text += "lt r3, r0, r1\nret_logicalnz r3.x\n" + Statement();
    mayCall_ = true;
    return text + "ret\nend\n";
  }

  std::string Geometry() {
    ChooseOutputs();
    std::string text =
        "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
        "dcl_max_output_vertex_count(6)\n" +
        Declarations();
    // The first three have to stay in front: they are the positions of the corners, which the
    // vertices below take in turn.
    sources_ = {"v[0][0]", "v[1][0]", "v[2][0]", "v[0][1]", "v[1][2]", "v[2][1]"};
    text += Body();
    if (Random(3) == 0) text += "itof r2.y, vPrimIndex.x\n";
    // One vertex for each corner, counted in r5, which Body never touches.
    if (Random(3) == 0) {
      text +=
          "mov r5.x, l1.x\nwhileloop\nige r5.y, r5.x, l1.w\nbreak_logicalnz r5.y\nadd r0, r0, v[r5.x][1]\n";
      text += Outputs("v[r5.x][0]") + "emit\niadd r5.x, r5.x, l1.y\nendloop\n";
      return text + End();
    }
    // Three to six vertices, within the declared maximum. From the fourth on, the corners come
    // round again.
    for (uint32_t i = 0, count = 3 + Random(4); i < count; ++i) {
      const bool depends = Random(4) == 0;
      // Such a vertex is left out where the comparison holds, so how many there are depends on the
      // data.
      if (depends) text += "lt r3, " + Sources() + "\nif_logicalz r3.x\n";
      text += "add r0, r0, l0.x\n" + Outputs(sources_[i % 3]) + "emit\n";
      if (depends) text += "endif\n";
      if (i == 2 && Random(2)) text += "cut\n";
    }
    return text + End();
  }

  void WritePatches(Picture* picture, bool areForGeometry) {
    picture->pointsOfPatch = 3;
    mayCall_ = false;
    sources_ = {"vicp[0][0]", "vicp[1][1]", "vicp[2][2]", "vicp[1][0]"};
    picture->hull =
        "il_hs_2_0\ndcl_num_icp3\ndcl_num_ocp3\ndcl_ts_domain_tri\ndcl_ts_partition_integer\n"
        "dcl_ts_output_primitive_triangle_cw\n" +
        std::string(kCommon) + "hs_cp_phase\ndcl_output_generic o0\ndcl_output_generic o1\n";
    picture->hull += Body() + "mov o0, vicp[vOutputControlPointID.x][0]\nadd o1, r0, r1\nendphase\n";
    sources_ = {"vocp[0][0]", "vocp[1][1]", "vocp[2][1]", "vicp[1][0]"};
    // Whatever Body computes, the factors stay at 1 for the edges and 2 inside. The domain stage
    // reads o4 as vpc4.
    picture->hull +=
        "hs_fork_phase 1\ndcl_output_edge_tessfactor o0.x\ndcl_output_edge_tessfactor o1.x\n"
        "dcl_output_edge_tessfactor o2.x\ndcl_output_inside_tessfactor o3.x\ndcl_output_generic o4\n" +
        Body() +
        "mov o0.x, l0.x\nmov o1.x, l0.x\nmov o2.x, l0.x\nmov o3.x, l0.y\nmov o4, r0\nendphase\nend\n";
    mayCall_ = true;
    areForGeometry ? LeavePlainOutputs() : ChooseOutputs();
    sources_ = {"vicp[0][0]", "vicp[1][1]", "vicp[2][0]", "vDomain", "vpc4"};
    picture->domain = "il_ds_2_0\n" + Declarations();
    picture->domain += Body();
    picture->domain += Outputs("vicp[0][0]");
    picture->domain += End();
  }

  // Reads some of what there is, and now and then what there isn't. Swizzles reach only what is declared.
  std::string Pixels() {
    std::string text = "il_ps_2_0\ndcl_input_position v30\n", moves;
    sources_.clear();
    // Declares an input and copies it to a register of its own, from r10 on. The copies are
    // collected apart, as they go behind the declarations. Swizzle letters come only from the
    // mask: zw may give .zwwz, but never x or y.
    const auto read = [&](const std::string& usage, const std::string& mode, const Output& input) {
      text += "dcl_input_" + usage + "_interp(" + mode + ") v" + NumberOf(input) + "\n";
      sources_.push_back("r" + std::to_string(10 + sources_.size()));
      moves += "mov " + sources_.back() + ", v" + std::to_string(input.number) + ".";
      for (int i = 0; i < 4; ++i) moves += input.mask[Random(static_cast<uint32_t>(input.mask.size()))];
      moves += "\n";
    };
    // Outputs that share a register get one mode between them. Colours are settled in a loop of
    // their own first, since the other half of their register may be listed before them.
    std::string modes[32];  // of a register
    // The first chips leave it to the application how colours come out of those of the corners.
    for (const Output& output : outputs_)
      if (output.usage == "color") modes[output.number] = "linear";
    for (const Output& output : outputs_) {
      std::string& mode = modes[output.number];
      if (mode.empty())
        mode = Choose({"linear", "linear", "constant", "linear_noperspective", "linear_centroid"});
      const bool isNumber = output.usage == "pointsize" || output.usage.find("index") != std::string::npos;
      // Skips one in four, but never while there is no source yet, as Body needs something to
      // choose from.
      if (!isNumber && (Random(4) != 0 || sources_.empty())) read(output.usage, mode, output);
    }
    // No stage writes to register 20, as their numbers end at 15.
    if (Random(4) == 0 || sources_.empty()) read("generic", "linear", {"", 20, "xyzw"});
    text += "dcl_output_generic o0\n" + (kCommon + moves);
    const std::string input = sources_[0];
    text += Body();
    if (Random(3) == 0) text += Choose({"dsx", "dsy"}) + " r1, " + input + "\n";
    if (Random(3) == 0) text += "lt r3.x, r0.x, r1.x\ndiscard_logicalnz r3.x\n";
    // r0, r1 and r2 all go into the colour, so an error in one of them can show.
    text += Choose({"", "add r0, r0, v30\n"}) + "add r0, r0, r1\nadd o0, r0, r2\n";
    return text + End();
  }

  uint32_t random_;
  std::vector<Output> outputs_;
  std::vector<std::string> sources_;
  bool usesArray_ = false, calls_ = false, mayCall_ = true;
};

// What the rasterizer itself reads.
std::vector<Floats> PlacesOf(const Picture::Drawn& drawn) {
  std::vector<Floats> places;
  for (const wave::RasterVertex& vertex : drawn.vertices) {
    Floats& all = places.emplace_back(vertex.position.begin(), vertex.position.end());
    all.insert(all.end(), vertex.distances.begin(), vertex.distances.end());
    // Outputs fills these from registers that hold floats. Compared as floats, 0 and -0 are equal,
    // which their bits aren't.
    all.push_back(kcl::loadAs<float>(&vertex.layer));
    all.push_back(kcl::loadAs<float>(&vertex.viewport));
  }
  return places;
}

TEST(Pictures, AreTheSameOnAllChips) {
  // The environment can ask for another number of pictures. Text that atoi can't read becomes 0,
  // and then none is drawn.
  const char* const wanted = std::getenv("KCL_RANDOM_PROGRAMS");
  const uint32_t count = wanted ? static_cast<uint32_t>(std::atoi(wanted)) : 30;
  // Four numbers for each of three vertices, twice: whole ones from -4 to 6 and from -5 to 7.
  std::vector<Floats> inputs(2);
  for (uint32_t i = 0; i < 12; ++i) {
    inputs[0].push_back(static_cast<float>(i * 5 % 11) - 4);
    inputs[1].push_back(static_cast<float>(i * 7 % 13) - 5);
  }
  // Stops after the first picture that differs. The seed in the trace is enough to write it again.
  for (uint32_t seed = 1; seed <= count && !HasFailure(); ++seed) {
    Picture picture = RandomPicture(seed).Write();
    picture.constants = {1, -3, 2, 5, 0, 4, -6, 2, 3, 3, -1, 0, 7, -2, 1, 1};
    SCOPED_TRACE("seed " + std::to_string(seed) + "\n" + picture.vertex + picture.hull + picture.domain +
                 picture.geometry + picture.pixels);
    // Drawn before the options are set. The loop has the first chip in it as well, which is thus
    // compared with itself under the options that the seed chooses.
    const Picture::Drawn expected = picture.Draw(kAllChips[0], inputs);
    picture.options = {seed % 3 == 0 ? SCOption_C0 : seed % 3 == 1 ? SCOption_C1 : SCOption_C2};
    for (const AnyChip& chip : kAllChips) {
      if (!picture.hull.empty() && chip.IsPlain()) continue;
      const Picture::Drawn drawn = picture.Draw(chip, inputs);
      EXPECT_EQ(drawn.targets, expected.targets) << chip.Name();
      EXPECT_EQ(PlacesOf(drawn), PlacesOf(expected)) << chip.Name();
    }
  }
}

}  // namespace
}  // namespace ilc
