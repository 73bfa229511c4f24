// Programs in which each of 64 work-items finds a number.
#pragma once
#include <string>
#include <vector>

#include "wave/runtime_shader.h"

namespace ilc {

using Words = std::vector<uint32_t>;

constexpr uint32_t kItems = 64;

// The body has the item's number in r0.x, and 0, 1, 2 and 3 in l0. What it leaves in `result` is the answer.
struct ItemProgram {
  std::string body;
  std::string result = "r9.x";
  std::string declarations = {};
  std::string functions = {};

  std::string Text() const {
    return "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\n" + declarations +
           "dcl_literal l0, 0, 1, 2, 3\nmov r0, vAbsTid0.x000\n" + body +
           "\nishl r0.x, vAbsTid0.x, l0.z\nuav_raw_store_id(0) mem.x, r0.x, " + result + "\nendmain\n" +
           functions + "\nend\n";
  }
};

template <class Shader>
Words AnswersOf(Shader&& shader) {
  Words answers(kItems);
  shader.bind(IMM_UAV, 0, answers.data(), 4 * answers.size());
  shader.run({kItems});
  return answers;
}

template <class F>
Words ForItems(F&& answer) {
  Words answers;
  for (uint32_t i = 0; i < kItems; ++i) answers.push_back(answer(i));
  return answers;
}

}  // namespace ilc
