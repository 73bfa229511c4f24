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
  explicit RandomPicture(uint32_t seed) : random_(seed * 2654435761u | 1) {}

  Picture Write() {
    Picture picture;
    const uint32_t kind = Random(3);
    picture.vertex = "il_vs_2_0\ndcl_input_generic v0\ndcl_input_generic v1\n";
    sources_ = {"v0", "v1"};
    if (kind == 0)
      ChooseOutputs();
    else
      outputs_ = {{"generic", 1, "xyzw"}, {"generic", 2, "xyzw"}};
    picture.vertex += Declarations() + Body() + Outputs(sources_[0]) + "end\n";
    if (kind == 1) WritePatches(&picture);
    if (kind == 2) picture.geometry = Geometry();
    picture.pixels = Pixels();
    return picture;
  }

 private:
  struct Output {
    std::string usage;
    uint32_t number;
    std::string mask;
  };

  uint32_t Random(uint32_t count) {
    random_ ^= random_ << 13, random_ ^= random_ >> 17, random_ ^= random_ << 5;
    return random_ % count;
  }
  template <size_t N>
  std::string Choose(const char* const (&words)[N]) {
    return words[Random(N)];
  }
  std::string Swizzle() {
    std::string swizzle = ".";
    for (int i = 0; i < 4; ++i) swizzle += "xyzw"[Random(4)];
    return Random(2) ? "" : swizzle;
  }
  std::string Source() {
    const std::string source = sources_[Random(static_cast<uint32_t>(sources_.size()))];
    return source + Swizzle() + Choose({"", "", "", "_neg(xyzw)", "_neg(xz)"});
  }

  void ChooseOutputs() {
    outputs_.clear();
    uint32_t number = 1, distances = 0;
    for (uint32_t count = 1 + Random(6); count-- > 0; number += 1 + Random(2)) {
      std::string usage = Choose({"generic", "generic", "generic", "color", "clipdistance", "culldistance"});
      if (usage[0] == 'c' && usage != "color" && ++distances > 2) usage = "generic";
      const std::string mask = Choose({"xyzw", "xyzw", "xyz", "xy", "x", "zw", "yw"});
      outputs_.push_back({usage, number, mask});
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
    return text + "dcl_literal l0, 1.0, 2.0, 0.0, -1.0\ndcl_literal l1, 0, 1, 2, 3\n";
  }
  std::string Outputs(const std::string& position) {
    std::string text = "mov o0, " + position + "\n";
    for (const Output& output : outputs_)
      text += "mov o" + NumberOf(output) + ", r" + std::to_string(Random(3)) + Swizzle() + "\n";
    return text;
  }

  // Leaves its results in r0 to r2.
  std::string Body() {
    std::string text = "mov r0, " + Source() + "\nmov r1, " + Source() + "\nmov r2, l0" + Swizzle() + "\n";
    const std::vector<std::string> inputs = sources_;
    sources_.insert(sources_.end(), {"r0", "r1", "r2", "l0"});
    for (uint32_t count = 1 + Random(5); count-- > 0;) text += Statement();
    sources_ = inputs;
    return text;
  }
  std::string Statement() {
    const std::string target = "r" + std::to_string(Random(3)) + Choose({"", "", ".xy", ".zw", ".y", ".xyz"});
    const std::string operation =
        Choose({"add ", "add ", "sub ", "max ", "min "}) + target + ", " + Source() + ", " + Source() + "\n";
    const std::string comparison = "lt r3, " + Source() + ", " + Source() + "\n";
    switch (Random(8)) {
      case 0:
        return comparison + "if_logicalnz r3.x\n" + operation + "else\n" + operation +
               "add r1, r1, l0.x\nendif\n";
      case 1:
        return comparison + "cmov_logical " + target + ", r3, " + Source() + ", " + Source() + "\n";
      case 2:
        return "mov r4.x, l1.x\nwhileloop\nige r4.y, r4.x, l1.w\nbreak_logicalnz r4.y\n" + operation +
               "iadd r4.x, r4.x, l1.y\nendloop\n";
      default:
        return operation;
    }
  }

  std::string Geometry() {
    ChooseOutputs();
    std::string text =
        "il_gs_2_0\ndcl_input_primitive_triangle\ndcl_output_topology_triangle_strip\n"
        "dcl_max_output_vertex_count(6)\n" +
        Declarations();
    sources_ = {"v[0][0]", "v[1][0]", "v[2][0]", "v[0][1]", "v[1][2]", "v[2][1]"};
    text += Body();
    if (Random(3) == 0)
      return text + "mov r5.x, l1.x\nwhileloop\nige r5.y, r5.x, l1.w\nbreak_logicalnz r5.y\n" +
             "add r0, r0, v[r5.x][1]\n" + Outputs("v[r5.x][0]") +
             "emit\niadd r5.x, r5.x, l1.y\nendloop\nend\n";
    for (uint32_t i = 0, count = 3 + Random(4); i < count; ++i) {
      text += "add r0, r0, l0.x\n" + Outputs(sources_[i % 3]) + "emit\n";
      if (i == 2 && Random(2)) text += "cut\n";
    }
    return text + "end\n";
  }

  void WritePatches(Picture* picture) {
    picture->pointsOfPatch = 3;
    sources_ = {"vicp[0][0]", "vicp[1][1]", "vicp[2][2]", "vicp[1][0]"};
    picture->hull =
        "il_hs_2_0\ndcl_num_icp3\ndcl_num_ocp3\ndcl_ts_domain_tri\ndcl_ts_partition_integer\n"
        "dcl_ts_output_primitive_triangle_cw\ndcl_literal l0, 1.0, 2.0, 0.0, -1.0\n"
        "dcl_literal l1, 0, 1, 2, 3\nhs_cp_phase\ndcl_output_generic o0\ndcl_output_generic o1\n" +
        Body() + "mov o0, vicp[vOutputControlPointID.x][0]\nadd o1, r0, r1\nendphase\nhs_fork_phase 1\n";
    sources_ = {"vocp[0][0]", "vocp[1][1]", "vocp[2][1]", "vicp[1][0]"};
    picture->hull +=
        "dcl_output_edge_tessfactor o0.x\ndcl_output_edge_tessfactor o1.x\ndcl_output_edge_tessfactor o2.x\n"
        "dcl_output_inside_tessfactor o3.x\ndcl_output_generic o4\n" +
        Body() +
        "mov o0.x, l0.x\nmov o1.x, l0.x\nmov o2.x, l0.x\nmov o3.x, l0.y\nmov o4, r0\nendphase\nend\n";
    ChooseOutputs();
    sources_ = {"vicp[0][0]", "vicp[1][1]", "vicp[2][0]", "vDomain", "vpc4"};
    picture->domain = "il_ds_2_0\n" + Declarations() + Body() + Outputs(sources_[0]) + "end\n";
  }

  // Reads some of what there is, and now and then what there isn't. Swizzles reach only what is declared.
  std::string Pixels() {
    std::string text = "il_ps_2_0\n", moves;
    sources_.clear();
    const auto read = [&](const std::string& usage, const std::string& mode, const Output& input) {
      text += "dcl_input_" + usage + "_interp(" + mode + ") v" + NumberOf(input) + "\n";
      sources_.push_back("r" + std::to_string(10 + sources_.size()));
      moves += "mov " + sources_.back() + ", v" + std::to_string(input.number) + ".";
      for (int i = 0; i < 4; ++i) moves += input.mask[Random(static_cast<uint32_t>(input.mask.size()))];
      moves += "\n";
    };
    std::string modes[32];  // of a register
    for (const Output& output : outputs_) {
      std::string& mode = modes[output.number];
      if (mode.empty())
        mode = Choose({"linear", "linear", "constant", "linear_noperspective", "linear_centroid"});
      const bool isNumber = output.usage == "pointsize" || output.usage.find("index") != std::string::npos;
      if (!isNumber && (Random(4) != 0 || sources_.empty()))
        read(output.usage, output.usage == "color" ? "linear" : mode, output);
    }
    if (Random(4) == 0 || sources_.empty()) read("generic", "linear", {"", 20, "xyzw"});
    text +=
        "dcl_output_generic o0\ndcl_literal l0, 1.0, 2.0, 0.0, -1.0\ndcl_literal l1, 0, 1, 2, 3\n" + moves;
    text += Body();
    if (Random(3) == 0) text += Choose({"dsx", "dsy"}) + " r1, " + sources_[0] + "\n";
    if (Random(3) == 0) text += "lt r3.x, r0.x, r1.x\ndiscard_logicalnz r3.x\n";
    return text + "add r0, r0, r1\nadd o0, r0, r2\nend\n";
  }

  uint32_t random_;
  std::vector<Output> outputs_;
  std::vector<std::string> sources_;
};

// What the rasterizer itself reads.
std::vector<Floats> PlacesOf(const Picture::Drawn& drawn) {
  std::vector<Floats> places;
  for (const wave::RasterVertex& vertex : drawn.vertices) {
    Floats& all = places.emplace_back(vertex.position.begin(), vertex.position.end());
    all.insert(all.end(), vertex.distances.begin(), vertex.distances.end());
    all.push_back(kcl::loadAs<float>(&vertex.layer));
    all.push_back(kcl::loadAs<float>(&vertex.viewport));
  }
  return places;
}

TEST(Pictures, AreTheSameOnAllChips) {
  const char* const wanted = std::getenv("KCL_RANDOM_PROGRAMS");
  const uint32_t count = wanted ? static_cast<uint32_t>(std::atoi(wanted)) : 30;
  std::vector<Floats> inputs(2);
  for (uint32_t i = 0; i < 12; ++i) {
    inputs[0].push_back(static_cast<float>(i * 5 % 11) - 4);
    inputs[1].push_back(static_cast<float>(i * 7 % 13) - 5);
  }
  for (uint32_t seed = 1; seed <= count && !HasFailure(); ++seed) {
    Picture picture = RandomPicture(seed).Write();
    SCOPED_TRACE("seed " + std::to_string(seed) + "\n" + picture.vertex + picture.hull + picture.domain +
                 picture.geometry + picture.pixels);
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
