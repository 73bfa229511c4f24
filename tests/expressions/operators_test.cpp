// Generated expressions give on the device what the host's model says: computed from run-time operands,
// folded from constants, and inlined with some of each.
#include <gtest/gtest.h>

#include "expression_model.h"
#include "wave/runtime.h"

namespace {

using model::Case;

constexpr size_t kSlot = 128;  // holds a value of any type

enum class Form { RunTime, Constant, Inlined };

// A kernel that stores the result of case i in slot i of its output.
class Program {
 public:
  Program(const std::vector<Case>& cases, Form form) {
    for (size_t i = 0; i < cases.size(); ++i) {
      const Case& each = cases[i];
      const std::string store = slot("out", each.result.type, i * kSlot) + " = ";
      if (form == Form::Inlined)
        body_ += store + inlinedCall(each, "f" + std::to_string(i)) + ";\n";
      else
        body_ += "{ " + statementsWithOperands(each, form) + store + "r; }\n";
    }
  }

  std::string source() const {
    return functions_ + "kernel void k(global char* out, global char* in) {\n" + body_ + "}\n";
  }

  std::vector<uint8_t> input = std::vector<uint8_t>(kSlot);

 private:
  static std::string slot(const char* buffer, model::Type type, size_t offset) {
    return "(*(global " + type.name() + "*)(" + buffer + " + " + std::to_string(offset) + "))";
  }

  std::string loaded(const model::Value& value) {
    const size_t offset = input.size();
    std::vector<uint8_t> bytes = value.bytes();
    bytes.resize(kSlot);
    input.insert(input.end(), bytes.begin(), bytes.end());
    return slot("in", value.type, offset);
  }

  std::string statementsWithOperands(const Case& each, Form form) {
    std::string text;
    for (size_t i = 0; i < each.operands.size(); ++i) {
      const std::string name = "x" + std::to_string(i);
      const model::Value& value = each.operands[i];
      text += "\n#undef " + name + "\n#define " + name + ' ' +
              (form == Form::Constant ? value.literal() : loaded(value));
    }
    return text + '\n' + each.statements;
  }

  std::string inlinedCall(const Case& each, const std::string& name) {
    std::string parameters, arguments;
    for (size_t i = 0; i < each.operands.size(); ++i) {
      const model::Value& value = each.operands[i];
      parameters += (i ? ", " : "") + value.type.name() + " x" + std::to_string(i);
      arguments += (i ? ", " : "") + (++argumentCount_ % 3 ? value.literal() : loaded(value));
    }
    functions_ += "static inline " + each.result.type.name() + ' ' + name + '(' + parameters + ") { " +
                  each.statements + " return r; }\n";
    return name + '(' + arguments + ')';
  }

  std::string functions_;
  std::string body_;
  unsigned argumentCount_ = 0;
};

void expectModelValues(model::Type type, Form form, unsigned nested) {
  const std::vector<Case> cases = model::generateCases(type, nested, type.lanes * 3 + unsigned(form));
  Program program(cases, form);
  std::vector<uint8_t> output(cases.size() * kSlot), outputInCplusplus = output;
  wave::Executable(wave::Language::OpenCl, program.source()).run("k", {{1}, {1}}, {output, program.input});
  wave::Executable(wave::Language::OpenCl, program.source(), {wave::Chip::Vessa, "-x clc++"})
      .run("k", {{1}, {1}}, {outputInCplusplus, program.input});
  EXPECT_EQ(output, outputInCplusplus);
  for (size_t i = 0; i < cases.size(); ++i) {
    const std::vector<uint8_t> expected = cases[i].result.bytes();
    std::string operands;
    for (const model::Value& value : cases[i].operands) operands += '\n' + value.literal();
    EXPECT_EQ(std::vector<uint8_t>(&output[i * kSlot], &output[i * kSlot] + expected.size()), expected)
        << cases[i].statements << operands;
  }
}

// The parameter is the index of a scalar type.
class Operators : public testing::TestWithParam<size_t> {
 protected:
  model::Type withLanes(unsigned lanes) const { return {&model::kScalars[GetParam()], lanes}; }

  // Code for a vector is long, so each element type runs at one width.
  model::Type someVector() const {
    constexpr unsigned kWidths[std::size(model::kScalars)] = {16, 3, 4, 8, 3, 4, 2, 2, 8, 3};
    return withLanes(kWidths[GetParam()]);
  }
};

TEST_P(Operators, OnScalars) {
  for (const Form form : {Form::RunTime, Form::Constant, Form::Inlined})
    expectModelValues(withLanes(1), form, 8);
}

TEST_P(Operators, OnVectors) {
  for (const Form form : {Form::RunTime, Form::Inlined}) expectModelValues(someVector(), form, 3);
}

TEST_P(Operators, OnConstantVectorsOfEveryWidth) {
  for (const unsigned lanes : {2, 3, 4, 8, 16}) expectModelValues(withLanes(lanes), Form::Constant, 3);
}

INSTANTIATE_TEST_SUITE_P(Types, Operators, testing::Range(size_t{0}, std::size(model::kScalars)),
                         [](const auto& test) { return model::kScalars[test.param].name; });

}  // namespace
