#include "frame/option_table.h"

// The summary of options, written from their table.
namespace kiv::option {
namespace {

constexpr char summaryHeader[] =
    "Option Summary:\n"
    "\tUse those options in clBuildProgram() directly in the OpenCL host application or\n"
    "\tduring runtime by setting environment variables : KIV_OCL_BUILD_OPTIONS and \n"
    "\tKIV_OCL_BUILD_OPTIONS_APPEND. KIV_OCL_BUILD_OPTIONS will override the options\n"
    "\tused in the host application, whereas KIV_OCL_BUILD_OPTIONS_APPEND appends to\n"
    "\tthe options. For example, assume '-cl-opt-disable' is used in the host application,\n"
    "\tand with\n"
    "\t\tset KIV_OCL_BUILD_OPTIONS=-O\n"
    "\tit will override '-cl-opt-disable' with '-O';  with\n"
    "\t\tset KIV_OCL_BUILD_OPTIONS_APPEND=-g\n"
    "\tit will append '-g' to '-cl-opt-disable' (ie '-cl-opt-disable -g').\n"
    "\n"
    "\tThose environment variables are useful for changing build options without changing\n"
    "\tand re-building (compiling) the host application.\n"
    "\n"
    "OPTIONS:\n";

std::string valueName(const OptionDescriptor& option) {
  std::string_view name = option.name;
  if (option.type == Boolean) return "0|1";
  if (option.type == Integer) return "<number>";
  if (name == "Wf," || name == "Wb,") return "<options>";
  return name == "save-temps" ? "<prefix>" : "<value>";
}

std::string valueUsage(const OptionDescriptor& option) {
  std::string_view name = option.name;
  if (option.syntax == Switch) return "";
  if (name == "D") return " name[=<definition>]";
  if (name == "I") return " dir";
  std::string value = option.syntax & Equals ? "=" : option.syntax & Space ? " " : "";
  value += valueName(option);
  return option.syntax & Optional ? "[" + value + "]" : value;
}

std::string usage(const OptionDescriptor& option) {
  std::string name = option.name;
  if (option.syntax == FSwitch) return "-f[no-]" + name;
  if (option.syntax == MSwitch) return "-m[no-]" + name;
  std::string value = valueUsage(option);
  std::string text = "-" + name + value;
  if (option.longName) text += std::string("  --") + option.longName + value;
  return text;
}

}  // namespace

std::string describeOptions(Level level) {
  std::string text = summaryHeader;
  for (const OptionDescriptor& option : optionTable)
    if (option.level <= level) text += "\t" + usage(option) + "\n\t    " + option.help + "\n\n";
  return text;
}

}  // namespace kiv::option
