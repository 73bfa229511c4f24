// A text of options, taken apart: the front end's own, and a marked block with OpenCL's and internal ones.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace diz2llvm {

struct OclOption {
  explicit OclOption(std::string_view options);

  std::string frontEndOptions;                       // all but the block and its markers
  std::string internalOptions;                       // the block
  std::vector<std::string_view> standardOptionList;  // OpenCL's options in the block
  std::string extendedOptions;                       // the rest of the block
};

}  // namespace diz2llvm
