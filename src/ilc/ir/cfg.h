#pragma once
#include "ilc/chip/hw_limits.h"
#include "ilc/ir/block.h"
#include "ilc/ir/literals.h"
#include "ilc/ir/registers.h"
#include "sc/core/compiler.h"

namespace ilc {

enum class ShaderType : uint8_t { Vertex, Pixel, Geometry, Compute, Hull, Domain };

// A UAV as the program declares it.
struct uav_info {
  enum Kind : uint8_t { NotDeclared, Raw, Structured, Typed };
  Kind kind = NotDeclared;
  bool arena = false;
  bool skipUsage = false;
  bool isDescription = false;  // of those that accesses reach by their numbers alone
  int32_t textureType = 0;
  int32_t stride = 0;        // in dwords
  bool countsWords = false;  // a raw one whose addresses aren't in bytes
  int32_t format = 0;
  bool readOnly = false;
  int32_t privateBytes = 0;  // each work-item has so many for itself; 0: all share the UAV
};

struct ResourceInfo {
  bool IsCube() const {
    return textureType == TextureCube || textureType == TextureCubeWithW || textureType == TextureCubeArray;
  }

  bool declared = false;
  bool isRaw = false;  // a buffer without elements
  int32_t textureType = 0;
  int32_t stride = 0;  // of structured buffers, in dwords
  int32_t format[4] = {};
  bool normalized = true;
};

// What the program says of its stage. Each group is written by the translation and read by the chips.
struct ComputeInfo {
  int32_t groupSize[3] = {};  // 0: not declared in three dimensions ...
  int32_t flatGroupSize = 0;  // ... but as a number
  int32_t gridSize[3] = {};   // in groups; 0: known only at run time
  int32_t ldsBytes = 0;
  int32_t ldsBytesPerThread = 0;
  int32_t gdsBytes = 0;
  int32_t sharedRegisters = 0;  // by the waves of a SIMD
  bool readsThreadIds = false;
  bool hasBarrier = false;
  // Before Marb a work-item hears one number, its place among all, or three. At most one of these is true.
  bool readsOneId = false;
  bool readsThreeIds = false;
  bool addressesHave32Bits = false;  // of flat memory
};

// Where the client keeps what a program reads besides its own constant buffers. -1: nowhere.
struct ClientBuffers {
  int32_t constantRegisters = -1;
  int32_t integerRegisters = -1;  // where the chip has none
  int32_t groupInfo = -1;         // in its first elements the numbers of groups, and then the groups' size
  int32_t sampleInfo = -1;        // how many samples resources have, and where their places begin ...
  int32_t samplePlaces = -1;      // ... in this one
  int32_t samplerLevels = -1;     // by how much samplers change levels, and to which they keep
  int32_t resourceSizes = -1;     // where the memory of the first chips ends
  int32_t functions = -1;         // which functions the objects behind interfaces have
  int32_t functionsOffset = 0;    // where that begins, in bytes
  int32_t objects = -1;           // what these objects hold
  int32_t objectsOffset = 0;
};

// An output that a geometry program declares for a stream.
struct StreamOutput {
  int32_t stream;
  int32_t slot;
  uint32_t channels;  // a bit for each
  ComponentSemantic semantic;
};

struct GeometryInfo {
  explicit GeometryInfo(sc::Arena* arena) : outputs(arena) {}
  int32_t maxVertices = 1;  // of all streams together
  int32_t inputTopology = 0;
  int32_t instances = 1;
  int32_t topology[4] = {3, 3, 3, 3};  // by stream
  sc::Vector<StreamOutput> outputs;
  uint32_t streams = 0;  // a bit for each to which a vertex goes
  bool declaresStreams = false;
  bool countVaries = false;     // some ways through the program make vertices, and others may not
  bool hasOneViewport = false;  // all vertices of a primitive name the same one
  bool runsForCorners = false;  // of a point's square; the vertex's number has the corner in its highest bits
};

// Where the client wants the patches that hull programs make.
enum class PatchMemory : uint8_t {
  Group,   // only in the memory of their group
  Either,  // outside the chip, too, when the tessellator has much to do with them
  Outside
};

// Where it tells how large they are: channels of a constant buffer's elements.
struct TessellationClient {
  struct Place {
    int32_t element = 0;
    int32_t channel = 0;
  };
  int32_t buffer = -1;
  Place inputStride;  // bytes of a control point that a hull program gets
  Place patches;      // of a group
  Place pointStride;  // the same of one that it makes, of all those of a patch, and where the first of them
                      // lies
  Place patchSize;
  Place points;
  Place constantSize;  // of a patch, and where they begin
  Place constants;
  Place threshold;  // of the tessellator's factors: when they are more, patches go outside
  PatchMemory memory = PatchMemory::Group;
};

struct TessellationInfo {
  TessellationClient client;
  int32_t threads = 1;        // of a patch
  int32_t pointSlots = 0;     // elements that a hull program makes of a control point ...
  int32_t constantSlots = 0;  // ... and of the patch
  bool readsOwn = false;      // it reads what it made
  int32_t domain = 0;
  int32_t partitioning = 1;
  int32_t outputTopology = 0;
  int32_t inputPoints = 0;
  int32_t outputPoints = 0;
  float maxFactor = 64;
};

// An input of another stage that an instruction reads: an element of a vertex.
struct InputUsage {
  enum Kind : uint8_t { PatchConstant, OutputPoint, InputPoint, GeometryInput };
  static constexpr int32_t kUnknown = 32;
  Kind kind;
  int32_t vertex;  // kUnknown: the program chooses it as it runs
  int32_t element;
};

// The graph of one shader. It lives in one arena with all its blocks and instructions.
//
// Edges are changed by the functions here alone, which keep both ends and the phis' inputs right.
class CFG {
 public:
  // The compiler gives options, errors and memory for passes; `arena` holds the graph.
  CFG(sc::CompilerBase* compiler, HwLimits* chip, sc::Arena* arena);
  CFG(const CFG&) = delete;
  CFG& operator=(const CFG&) = delete;

  sc::CompilerBase* const compiler;
  HwLimits* const chip;
  sc::Arena* const arena;
  const OpTables& ops() const { return chip->ops; }

  ShaderType shaderType = ShaderType::Compute;
  bool inSsa = false;       // inputs read instructions, not registers
  bool translated = false;  // the program has been read to its end

  // Blocks in the order of the program.
  sc::DList<Block> blocks;
  Block* entry = nullptr;
  Block* exit = nullptr;
  uint32_t numBlocks = 0;  // ids handed out
  int32_t numInsts = 0;

  Block* NewBlock(BlockKind kind = BlockKind::Simple);
  // Headers come with their region and its footers, which still have to be placed; an if with its first path,
  // too.
  Block* NewIf(IRInst* condition, IfRegion* outer);
  Block* NewLoop(IRInst* start, LoopRegion* outer);
  Block* NewSubroutine(int32_t function);
  Block* NewCall(Subroutine* callee);

  void Append(Block* block);
  void InsertBefore(Block* position, Block* block);
  void InsertAfter(Block* position, Block* block);
  // Without its edges and instructions, which must have been seen to.
  void Remove(Block* block);

  // Edges. Phis of the target get an input that reads nothing, or lose theirs.
  void MakeEdge(Block* from, Block* to);
  void RemoveEdge(Block* from, Block* to);
  // The inputs stay in their places: `middle` stands between both from now on, or a path from `first` to
  // `last`.
  void SplitEdge(Block* from, Block* to, Block* middle) { SplitEdge(from, to, middle, middle); }
  void SplitEdge(Block* from, Block* to, Block* first, Block* last);
  // A block with one way in and one out leaves the path.
  void Splice(Block* block);

  // Reachable blocks, from the entry on; predecessors first but for the edges back to loops. Kept until an
  // edge or block changes.
  const sc::Vector<Block*>& ReversePostOrder();
  // Estimates of how often blocks run: Block's loopDepth and frequency.
  void ComputeLoopDepths();
  void ComputeFrequencies();
  // For marks on blocks and instructions: what carries this number has been seen.
  uint32_t NewVisit() { return ++visit_; }

  VRegTable registers;
  LiteralPool literals;
  sc::Vector<Subroutine*> subroutines;

  // The entry block begins with what has no inputs: literals, loads of inputs and first states, in the order
  // of their making.
  void InsertLoad(IRInst* load);

  // The program's declarations.
  sc::Vector<ResourceInfo> resources;
  sc::Vector<uav_info> uavs;
  ComputeInfo compute;
  ClientBuffers buffers;
  sc::Vector<uint32_t> immediateBuffer;  // the constants that lie in the program
  GeometryInfo geometry;
  TessellationInfo tessellation;
  bool earlyDepth = false;  // pixels are tested before the program runs, whatever it does
  // What instructions read of vertices and patches. They have a number, which counts from 1.
  sc::Vector<InputUsage> inputUsages;
  int32_t FindInputUsage(const InputUsage& usage);
  int32_t tempDefault[4] =
      {};  // what temporaries hold that nobody wrote: 0 anything, 1 the value 0, 2 the value 1
  sc::Vector<int32_t> scratchSizes;  // of the arrays in scratch memory, in elements of four channels
  int32_t arrayRegisters = 0;        // that hold arrays
  bool hasUnrolledLoops = false;
  bool keepsDoubleDenormals = false;  // unless a block switches: see sched/denormals.h

  int32_t currentLine = -1;  // new instructions get it

 private:
  friend class IRInst;
  void OrderChanged() { orderValid_ = false; }

  sc::Vector<Block*> order_;
  bool orderValid_ = false;
  uint32_t visit_ = 0;
  IRInst* lastLoad_ = nullptr;
};

}  // namespace ilc
