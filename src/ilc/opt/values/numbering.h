#pragma once
#include "ilc/ir/cfg.h"
#include "ilc/opt/values/definitions.h"
#include "sc/core/hash.h"

namespace ilc {

// Gives each channel of each instruction its value. Blocks are walked until nothing changes: at first all
// paths are taken for dead and all phis for equal to what is known of their inputs, and each round finds
// fewer of that to be true.
class Numbering {
 public:
  explicit Numbering(CFG* cfg);
  void Run();

  bool IsReached(const Block* block) const { return reached_[block->id]; }
  // What an instruction has in a channel, and what an input reads at a position.
  Value ValueOf(IRInst* inst, int channel) const;
  Value ValueOf(const Operand& input, int position) const;

  // Whether the instruction computes channel by channel, and so can be written anew.
  static bool IsOrdinary(const IRInst* inst);
  // The simplest way to compute a value that an ordinary instruction had first. Null when it reads what isn't
  // defined.
  const Expression* DefinitionOf(const Value& value) const { return definitions_.Find(value); }
  Range RangeOf(const Value& value) const { return definitions_.RangeOf(value); }
  // The way that an if always takes; null: nobody knows.
  Block* DecidedPath(const IfRegion& region) const;

 private:
  struct Channels {
    Value value[4];
  };
  struct Known {
    Expression expression;
    Value value;
  };
  // An operation that isn't known by channels, with all that it reads.
  struct Whole {
    IRInst* inst;
    Value in[3][4];
  };
  struct ByInputs {
    static constexpr bool kOrderIsStable = true;
    static uint32_t Hash(const Whole& whole);
    static bool Equal(const Whole& a, const Whole& b);
  };
  struct ByExpression {
    static constexpr bool kOrderIsStable = true;
    static uint32_t Hash(const Value& value);
    static uint32_t Hash(const Expression& e);
    static uint32_t Hash(const Known& known) { return Hash(known.expression); }
    static bool Equal(const Known& known, const Expression& e);
  };

  // What rules may look at: the shader compiler has its own for the newer chips.
  const Definitions* KnownDefinitions() const { return cfg_->chip->IsPDFamily() ? nullptr : &definitions_; }
  void Walk();
  bool IsEntered(const Block* block) const;
  void Number(IRInst* inst);
  Value NewValue(IRInst* inst, int channel);
  bool Describe(const IRInst* inst, int channel, Expression* expression) const;
  uint32_t ImmediateAt(uint32_t element, int channel) const;
  // One half of a double, or of what is computed from doubles.
  bool FoldDouble(const IRInst* inst, int channel, uint32_t* half) const;
  bool FoldDotProduct(const IRInst* inst, uint32_t* sum) const;
  Value PhiValue(IRInst* phi, int channel);
  // Of two phis that always have the same, the first.
  Value FindOrCreatePhi(IRInst* phi, int channel);
  // The first instruction that computes the same, if only by being written twice; or the instruction itself.
  IRInst* FindTwin(IRInst* inst);
  Value FindOrCreate(IRInst* inst, int channel, const Expression& expression);

  CFG* const cfg_;
  sc::Vector<Channels> values_;  // by instruction id
  sc::Vector<bool> reached_;     // by block id
  sc::InternalHashTable<Known, ByExpression> known_;
  sc::Vector<uint32_t> firstWay_;  // by block id: numbers the ways into blocks
  sc::InternalHashTable<Whole, ByInputs> wholes_;
  Definitions definitions_;
  bool isHopeful_ = true;
  bool changed_ = false;
};

// The way that an if takes when its condition is known; else null.
Block* DecidedPath(const IfRegion& region, Value first, Value second,
                   const Definitions* definitions = nullptr);

}  // namespace ilc
