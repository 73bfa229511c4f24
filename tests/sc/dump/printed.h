/*
 * Captures the text and tags that a dump sends through its print callback, and makes zeroed shader
 * records whose head already holds size, stage and instruction set, so that tests can compare
 * whole dumps as strings.
 */
#pragma once
#include <cstdio>
#include <string>

#include "kcl_shader.h"
#include "sc/dump/dump.h"

using namespace sc;

// Collects what a dump prints, as a client does.
struct Printed {
  std::string text;
  std::string tags;  // those that aren't empty

  static int32_t print(void* user, const char* tag, const char* format, va_list arguments) {
    auto* self = static_cast<Printed*>(user);
    va_list again;
    // The first vsnprintf, which measures the length, uses up its argument list, so it works on a
    // copy and the second call gets the untouched one.
    va_copy(again, arguments);
    std::string piece(static_cast<size_t>(std::vsnprintf(nullptr, 0, format, again)) + 1, '\0');
    va_end(again);
    std::vsnprintf(piece.data(), piece.size(), format, arguments);
    piece.pop_back();
    self->text += piece;
    self->tags += tag;
    return static_cast<int32_t>(piece.size());
  }
};

// A shader's record that hasn't been filled yet.
template <class Record>
Record recordOf(SCShaderStage stage, uint32_t instructionSet = E_SC_INSTRUCTION_SET_SABREL) {
  Record record = {};
  // This holds only for record types that begin with the common part.
  auto& common = reinterpret_cast<_SC_PD_HWSHADER&>(record);
  common.head.recordSize = sizeof record;
  common.head.shaderStage = stage;
  common.head.instructionSet = instructionSet;
  return record;
}

inline std::string dataOf(const _SC_HWSHADER& shader) {
  Printed printed;
  DumpHwShaderData(&printed, &shader, Printed::print);
  return printed.text;
}
