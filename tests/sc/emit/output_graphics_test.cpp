/*
 * Fills in the shader info of vertex, domain, hull, geometry and pixel stages by hand, has
 * OutputShader write the client's record and checks its fields. The Stage template owns the
 * compiler, the record and the client's element arrays and connects them by pointers, so no shader
 * has to be compiled. A test first sets up the info, the client state or the record, then calls
 * Output. That returns a reference to the one record of the fixture, so a later call writes into
 * what an earlier one returned.
 */
#include <gtest/gtest.h>

#include "sc/emit/stage_info.h"
#include "sc/ir/cfg.h"
#include "sc/sc_test.h"
#include "support/bytes.h"

using namespace sc;

namespace {

// A shader of one stage and the client's record for it.
template <class Info, class Record>
struct Stage {
  // The compiler keeps pointers into this object, and cfg and info live in the compiler's arena,
  // so a Stage must stay where it was built and outlive whatever uses them.
  Stage() {
    compiler->output = reinterpret_cast<_SC_HWSHADER*>(&record);
    compiler->cfg = compiler->irArena.New<SCCFG>(compiler.get());
    compiler.state.userElements = elements;
    // Room for two elements is the limit that the user data tests run into.
    compiler.state.userElementCapacity = std::size(elements);
    compiler.state.copyShaderUserElements = copyElements;
    info = compiler->irArena.New<Info>(compiler.get());
  }
  const Record& Output() {
    info->OutputShader(compiler->output);
    EXPECT_EQ(compiler->output->recordSize, sizeof record);
    return record;
  }
  // An input that an instruction of the finished code reads, or of code that is gone.
  void Use(SCInputUsage::Kind kind, uint32_t first, uint32_t second, uint8_t mask, bool valid = true) {
    info->inputUsage.push_back(
        compiler->irArena.New<SCInputUsage>(SCInputUsage{kind, false, valid, mask, {first, second}}));
  }

  TestCompiler compiler;
  SCClientCompileState& client = compiler.state;
  Record record = {};
  _SC_PD_USER_DATA_ELEMENT elements[2] = {};
  _SC_PD_USER_DATA_ELEMENT copyElements[2] = {};
  Info* info;
};

_SC_PD_SHADERDCL Dcl(SCUsage usage, uint32_t usageIndex, uint32_t place, uint32_t mask) {
  _SC_PD_SHADERDCL dcl = {};
  dcl.usage = usage;
  dcl.usageIndex = usageIndex;
  // One number serves as both parameter and register.
  dcl.parameter = dcl.reg = place;
  dcl.mask = mask;
  return dcl;
}

// ---- vertex ----

using VertexStage = Stage<SCShaderInfoVS, _SC_PD_HWSHADER_VS>;

// The client's list says what each stream is for, and becomes the list of what the shader reads.
TEST(VertexRecord, NamesInputsAsTheClientDoes) {
  VertexStage vertex;
  // The client's names and the finished list share this array. Entry 0, NORMAL, is overwritten by
  // the first input, POSITION, but the next two inputs still need its name, so names have to be
  // fetched before they are replaced.
  vertex.record.inputs[0].usage = SCUSAGE_NORMAL;
  vertex.record.inputs[1].usage = SCUSAGE_POSITION;
  vertex.record.inputs[1].usageIndex = 4;
  vertex.info->SetVertexInputSlot(1, 8, 0x01010000);  // x and y
  // A byte of 1 marks a component that isn't read, x in the lowest byte. Only the top byte is 0
  // here, so w alone is read: mask 8, highest component 3. With four ones, as in the next call,
  // nothing is read and both come out as 0.
  vertex.info->SetVertexInputSlot(0, 12, 0x00010101);
  vertex.info->SetVertexInputSlot(0, 16, 0x01010101);
  const _SC_PD_HWSHADER_VS& record = vertex.Output();
  const struct {
    // The list follows the order of the calls, not the slots, and slot 0 appears once for each
    // register it was set for.
    int usage, usageIndex, mask, reg, highestComponent;
  } expected[] = {
      {SCUSAGE_POSITION, 4, 3, 8, 1}, {SCUSAGE_NORMAL, 0, 8, 12, 3}, {SCUSAGE_NORMAL, 0, 0, 16, 0}};
  ASSERT_EQ(record.inputCount, std::size(expected));
  for (size_t i = 0; i < std::size(expected); ++i) {
    SCOPED_TRACE(i);
    EXPECT_EQ(record.inputs[i].usage, expected[i].usage);
    EXPECT_EQ(record.inputs[i].usageIndex, expected[i].usageIndex);
    EXPECT_EQ(record.inputs[i].mask, expected[i].mask);
    EXPECT_EQ(record.inputs[i].reg, expected[i].reg);
    EXPECT_EQ(record.inputs[i].highestComponent, expected[i].highestComponent);
  }
}

TEST(VertexRecord, SortsOutputsAndHoldsNoMoreThanFit) {
  VertexStage vertex;
  vertex.client.hwShaderStage = SCHW_VERTEX;
  vertex.info->SetInterpUsage(3, Dcl(SCUSAGE_GENERIC, 1, 0, 15));
  vertex.info->SetInterpUsage(1, Dcl(SCUSAGE_CLIPDISTANCE, 0, 0, 15));
  vertex.info->SetInterpUsage(2, Dcl(SCUSAGE_GENERIC, 0, 0, 15));
  // Bits 0 and 4 lie in different groups of four, so two vectors of distances are exported
  // although just two distances are used.
  vertex.info->clipDistances = 0x11;
  const _SC_PD_HWSHADER_VS& record = vertex.Output();
  ASSERT_EQ(record.outputCount, 3u);
  // Generic outputs come by usage index, so parameter 2 with index 0 precedes parameter 3 with
  // index 1, and the clip distances follow them.
  EXPECT_EQ(record.outputs[0].parameter, 2);
  EXPECT_EQ(record.outputs[1].parameter, 3);
  EXPECT_EQ(record.outputs[2].usage, SCUSAGE_CLIPDISTANCE);
  EXPECT_EQ(record.SPI_SHADER_POS_FORMAT, 0x444u);  // the position and two vectors of distances
  EXPECT_EQ(record.exportVertexSize, 16u);
  EXPECT_EQ(record.PA_CL_VS_OUT_CNTL.VS_OUT_CCDIST1_VEC_ENA, 1u);

  // Thirty more declarations are accepted and the next is refused. The list that stands by then is
  // already too long for the record, so Output throws as well.
  for (uint32_t i = 3; i < 33; ++i) vertex.info->SetOutputDcl(Dcl(SCUSAGE_GENERIC, i, i, 15));
  EXPECT_THROW(vertex.info->SetOutputDcl(Dcl(SCUSAGE_GENERIC, 33, 0, 15)), CompileError);
  EXPECT_THROW(vertex.Output(), CompileError);
}

TEST(VertexRecord, ListsUserDataInOrder) {
  VertexStage vertex;
  vertex.info->AddUserDataElement({PTR_RESOURCE_TABLE, 0, 4, 2}, true);
  vertex.info->AddUserDataElement({IMM_SAMPLER, 3, 6, 4}, false);
  vertex.info->AddUserDataElement({IMM_RESOURCE, 1, 0, 4}, true);
  const _SC_PD_HWSHADER_VS& record = vertex.Output();
  ASSERT_EQ(record.common.userElementCount, 2u);
  EXPECT_EQ(record.common.userElements[0].dataClass, IMM_RESOURCE);
  EXPECT_EQ(record.common.userElements[1].dataClass, PTR_RESOURCE_TABLE);
  // The sampler is not used and not listed, but its registers 6 to 9 still count, which makes 10
  // rather than 6.
  EXPECT_EQ(record.SPI_SHADER_PGM_RSRC2_VS.USER_SGPR, 10u);

  // This third used element exceeds the client's capacity of two.
  vertex.info->AddUserDataElement({IMM_RESOURCE, 2, 10, 4}, true);
  EXPECT_THROW(vertex.Output(), CompileError) << "the client has room for two";
}

TEST(VertexRecord, KeepsUserDataThatHasItsPlaces) {
  VertexStage vertex;
  // This stands for an element that was placed earlier: it is in the client's array already, and
  // the count in placedUserElements says to keep it.
  vertex.elements[0] = {IMM_RESOURCE, 1, 2, 4};
  vertex.info->placedUserElements = 1;
  vertex.info->placedExtUserElements = 3;
  vertex.info->readsWaveCount = true;
  vertex.info->AddUserDataElement({PTR_RESOURCE_TABLE, 0, 8, 2}, true);
  const _SC_PD_HWSHADER_VS& record = vertex.Output();
  ASSERT_EQ(record.common.userElementCount, 1u);
  EXPECT_EQ(record.common.userElements[0].dataClass, IMM_RESOURCE);
  EXPECT_EQ(record.common.extUserElementCount, 3u);
  // The placed element takes registers 2 to 5, so six user registers are entered from bit 1 on.
  // The table at register 8 is neither listed nor counted.
  EXPECT_EQ(kcl::loadAs<uint32_t>(&record.SPI_SHADER_PGM_RSRC2_VS), 1u << 24 | 6 << 1);
}

// ---- domain, hull and geometry ----

TEST(DomainRecord, ListsWhatTheFinishedCodeReads) {
  Stage<SCShaderInfoDS, _SC_PD_HWSHADER_VS> domain;
  // The two reads of vertex 2, element 5 become one entry with mask 1 | 8 = 9, and the invalid
  // read of vertex 3 is dropped. Entries are sorted by vertex before element, so element 31 of
  // vertex 0 comes first.
  domain.Use(SCInputUsage::ControlPoint, 2, 5, 1);
  domain.Use(SCInputUsage::ControlPoint, 0, 31, 4);
  domain.Use(SCInputUsage::ControlPoint, 2, 5, 8);
  domain.Use(SCInputUsage::ControlPoint, 3, 5, 8, false);
  domain.Use(SCInputUsage::PatchConstant, 7, 0, 2);
  const _SC_PD_HWSHADER_VS& record = domain.Output();
  ASSERT_EQ(record.controlPoints.count, 2u);
  EXPECT_EQ(record.controlPoints.entries[0].element, 31);
  EXPECT_EQ(record.controlPoints.entries[1].vertex, 2);
  EXPECT_EQ(record.controlPoints.entries[1].mask, 9);
  ASSERT_EQ(record.patchConstantCount, 1u);
  EXPECT_EQ(record.patchConstants[0].element, 7);
}

TEST(HullRecord, HasTheDomainsFactors) {
  Stage<SCShaderInfoHS, _SC_PD_HWSHADER_HS> hull;
  // Place 5 holds the domain and the others hold factors, so tessellation0 starts at place 0 and
  // tessellation5 at place 6, whose value is 16.
  for (uint32_t i = 0; i < 10; ++i) hull.info->tessellation[i] = i == 5 ? 2 : 10 + i;
  const _SC_PD_HWSHADER_HS& record = hull.Output();
  EXPECT_EQ(record.tessFactorBytes, 24u);
  EXPECT_EQ(record.tessDomain, 2u);
  EXPECT_EQ(record.tessellation0[4], 14u);
  EXPECT_EQ(record.tessellation5[0], 16u);
}

TEST(GeometryRecord, TellsTheVertexSizesOfStreams) {
  const struct {
    // The stream's index, or -1 for none; when several streams are rasterized it is a mask, so
    // 0b101 means streams 0 and 2.
    int32_t rasterizerStream;
    bool rasterizesSeveral, severalStreams, streamsOut;
    // A size is four times the number of slots. Streams 0 and 2 have slots up to 1 and 2, hence 8
    // and 12. A lone stream takes the highest slot of the whole shader, 4, hence 20. With nothing
    // rasterized or streamed out the sizes stay 0.
    uint32_t sizes[4];
  } cases[] = {
      {-1, false, true, false, {0, 0, 0, 0}},    {1, false, true, false, {0, 20, 0, 0}},
      {0b101, true, true, false, {8, 0, 12, 0}}, {-1, false, true, true, {8, 0, 12, 0}},
      {-1, false, false, true, {20, 0, 0, 0}},
  };
  for (const auto& c : cases) {
    Stage<SCShaderInfoGS, _SC_PD_HWSHADER_GS> geometry;
    SCOPED_TRACE(&c - cases);
    geometry.client.rasterizerMultiStream = c.rasterizesSeveral ? 2 : 0;
    geometry.client.stageFlags = c.streamsOut ? SCCLIENT_STREAM_IO : 0;
    geometry.info->rasterizerStream = c.rasterizerStream;
    geometry.info->severalStreams = c.severalStreams;
    geometry.info->activeStreams = 0b101;
    geometry.info->highestOutputSlot = 4;
    geometry.info->SetOutputSlotForStream(0, 1);
    geometry.info->SetOutputSlotForStream(2, 2);
    const _SC_PD_HWSHADER_GS& record = geometry.Output();
    for (int i = 0; i < 4; ++i) EXPECT_EQ(record.streamVertexSize[i], c.sizes[i]) << i;
    EXPECT_EQ(record.copyShader.common.head.recordSize, sizeof record.copyShader);
  }
}

// ---- pixel ----

using PixelStage = Stage<SCShaderInfoPS, _SC_PD_HWSHADER_PS>;

// The code was assembled for some format and gets the export for the target's own.
TEST(PixelRecord, ExportsColoursInTheClientsFormats) {
  PixelStage pixel;
  // Six words stand in for the finished code. The export at word 1 replaces words 1 to 4 with the
  // variant for 32_GR, while the one at word 3 would need a seventh word and changes nothing.
  uint32_t code[6] = {1, 2, 3, 4, 5, 6};
  pixel.info->objectHeader = code;
  pixel.info->codeLength = sizeof code;
  pixel.info->writtenTargets = 0b11;
  pixel.client.colorFormats[0] = SPI_SHADER_32_GR;
  pixel.client.colorFormats[1] = SPI_SHADER_FP16_ABGR;
  pixel.info->exports[0].position = 1;
  for (uint32_t i = 0; i < 6; ++i) pixel.info->exports[0].variants[SPI_SHADER_32_GR][i] = 100 + i;
  pixel.info->exports[1].position = 3;  // would run past the end
  const _SC_PD_HWSHADER_PS& record = pixel.Output();
  // Target 0 has two components in its format, mask 3, and target 1 has four, mask f in the next
  // digit.
  EXPECT_EQ(record.CB_SHADER_MASK, 0xf3u);
  EXPECT_EQ(record.exportCodeSize, 4u);
  const uint32_t expected[] = {1, 100, 101, 102, 103, 6};
  EXPECT_TRUE(std::equal(std::begin(code), std::end(code), expected));

  pixel.client.colorFormats[1] = 10;
  EXPECT_THROW(pixel.Output(), CompileError) << "there is no such format";
}

TEST(PixelRecord, OrdersDepthTestsAndMemoryWrites) {
  // A shader that writes memory has to run even where the depth test would reject its pixels, so
  // tests come late and a hierarchical failure doesn't skip it. Early depth, when asked for,
  // brings back the early order and sets EXEC_ON_NOOP instead.
  const struct {
    bool writesUav, earlyDepth;
    uint32_t zOrder, execOnHierFail, execOnNoop;
  } cases[] = {
      {false, false, 1, 0, 0}, {false, true, 1, 0, 0}, {true, false, 0, 1, 0}, {true, true, 1, 0, 1}};
  for (const auto& c : cases) {
    PixelStage pixel;
    SCOPED_TRACE(&c - cases);
    pixel.info->pixelWritesUav = c.writesUav;
    pixel.info->earlyDepth = c.earlyDepth;
    const SC_DB_SHADER_CONTROL control = pixel.Output().DB_SHADER_CONTROL;
    EXPECT_EQ(control.Z_ORDER, c.zOrder);
    EXPECT_EQ(control.EXEC_ON_HIER_FAIL, c.execOnHierFail);
    EXPECT_EQ(control.EXEC_ON_NOOP, c.execOnNoop);
  }
}

}  // namespace
