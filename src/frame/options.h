#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Build options: the text that comes with every compile and link, and what it says. The options that exist
// stand in option_table.h; that table is constant, so nothing here needs setting up before use.
namespace kiv::option {

// What one option string says.
class ParsedOptions {
 public:
  ParsedOptions();  // as an empty option string: every option has its default

  // Values, by the option's name as the table spells it: boolean("g"), integer("O"), text("kernel").
  bool boolean(std::string_view name) const;
  uint32_t integer(std::string_view name) const;
  const char* text(std::string_view name) const;  // null when there is none

  // True when the string gave the option, or another one that implies it.
  bool isOptionSeen(std::string_view name) const;

  std::string optionText;       // the whole string
  std::string message;          // for the build log: the error, or the summary that "-h" asks for
  std::string frontEndOptions;  // words for the front end, a blank before each
  std::string llvmOptions;      // words for LLVM, a blank before each

  // The same words as a command line, which begins with a program name; empty when there are none.
  std::vector<std::string> llvmArguments;

  int workGroupSize[3] = {-1, -1, -1};  // -1: not given
  int derivedWaveLimit = -1;            // what the work-group size allows; -1: not computed

 protected:
  friend class OptionParser;
  struct Value {
    uint32_t number = 0;  // of a boolean or an integer
    std::string text;     // empty: none
    bool seen = false;
  };
  using OptionVariables = std::vector<Value>;  // indexed as the table
  OptionVariables values_;
};

// The option record of a binary: the latest option string, and what the driver adds to it.
class Options : public ParsedOptions {
 public:
  // Names the dump files of the coming build. `marker`: see perBuildMarker. With `computeLimit` the wave
  // limit follows from the work-group size, which is 256 work-items unless the options say otherwise.
  void setPerBuildInfo(std::string_view deviceName, int marker, bool computeLimit);

  // True when both records ask for the same compile.
  bool equals(const Options& other, bool skipFrontEnd) const;

  // Takes over the value of every option that the other record's string gave.
  void setOptionVariablesAs(const Options& other);

  uint32_t buildIdentity = 0;   // tells the dump files of one binary from those of another
  std::string dumpFileRoot;     // how the names of all dump files begin
  int perBuildMarker = 0;       // not 0: the phases write no dump files
  int libraryType = 0;          // which built-in library the target links
  std::string debugSourceName;  // a source file that was kept for the debugger; empty: none
  bool mayAddVariables = true;  // they get their addresses before another compile makes device code

 private:
  void setDumpFileRoot(std::string_view deviceName);
};

// Reads an option string into the record, in place of what an earlier one said. A link takes only the
// options of a program link, or after "-create-library" those of a library link. On failure `message` tells
// why, and the record keeps what the options before the bad one set.
bool parseAllOptions(std::string_view text, Options& options, bool forLink);

}  // namespace kiv::option
