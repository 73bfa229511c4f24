#pragma once
#include <cstdlib>
#include <cstring>
#include <deque>
#include <map>
#include <string>
#include <vector>

#include "sc/core/compiler.h"
#include "sc/target/target_info.h"

using namespace sc;

// A client of the shader compiler that counts its memory and can run out of it.
struct TestClient {
  std::map<uint32_t, uint64_t> variables;  // addresses of the program's global variables, by directive
  std::deque<std::vector<uint8_t>> kept;   // what compiles leave to the client: code and the like
  std::string log;
  int live = 0;                            // pieces that were not given back
  int requests = 0;                        // so far
  int failAt = 0;  // this request, counted from 1, gets nothing; 0: all get what they ask for

  _SC_SC2CLIENT_INTERFACE interface(uint32_t instructionSet = E_SC_INSTRUCTION_SET_SABREL) {
    _SC_SC2CLIENT_INTERFACE client = {};
    client.instructionSet = instructionSet;
    client.client = this;
    client.allocSysMem = [](void* self, uint32_t size) {
      return static_cast<TestClient*>(self)->Alloc(size);
    };
    client.freeSysMem = [](void* self, void* memory) {
      --static_cast<TestClient*>(self)->live;
      std::free(memory);
      return 0;
    };
    client.outputDebugString = [](void* self, const char*, const char* format, va_list arguments) {
      char text[1000];
      const int length = std::vsnprintf(text, sizeof text, format, arguments);
      static_cast<TestClient*>(self)->log += text;
      return length;
    };
    client.queryRegistry = [](void*, const char*, uint32_t*) { return 0; };
    client.openFile = [](void*, const char*, int32_t) -> FILE* { return nullptr; };
    client.closeFile = [](void*, FILE*) { return 0; };
    client.writeFile = [](void*, FILE*, const void*, uint32_t, uint32_t) -> uint32_t { return 0; };
    client.readFile = [](void*, FILE*, void*, uint32_t) -> uint32_t { return 0; };
    client.allocShaderMem = client.allocRetainedSysMem = [](void* self, uint32_t size, void** address) {
      auto* client = static_cast<TestClient*>(self);
      if (++client->requests == client->failAt) return *address = nullptr;
      client->kept.emplace_back(size, uint8_t{0xa5});
      return *address = client->kept.back().data();
    };
    client.brigDirectiveAllocOffset = [](void* self, uint32_t directive, uint64_t* address) {
      const auto& variables = static_cast<TestClient*>(self)->variables;
      const auto variable = variables.find(directive);
      if (variable == variables.end()) return 29;
      *address = variable->second;
      return 0;
    };
    return client;
  }

  void* Alloc(uint32_t size) {
    if (++requests == failAt) return nullptr;
    ++live;
    void* memory = std::malloc(size);
    std::memset(memory, 0xa5, size);
    return memory;
  }
};

// A compiler in the middle of a compile, for tests that build IR by hand:
//
//   TestCompiler c;
//   c->cfg = c->irArena.New<SCCFG>(c.get());
struct TestCompiler {
  explicit TestCompiler(TargetChip chip = SCCHIP_SABREL, const uint32_t* clientOptions = nullptr)
      : compiler(client.interface(), chip) {
    static constexpr uint32_t kNoOptions[4] = {};
    state.wavefrontSize = 64;
    state.shaderEngines = 2;
    state.vectorRegisters = 256;
    state.scalarRegisters = 102;
    state.userDataScalarRegisters = 16;
    compiler.clientState = &state;
    compiler.target = compiler.irArena.New<TargetInfo>(&compiler);
    compiler.options.SetOptFlagsWithDriver(clientOptions ? clientOptions : kNoOptions, SCOPTMODE_BRIG);
  }
  CompilerBase* get() { return &compiler; }
  CompilerBase* operator->() { return &compiler; }
  operator CompilerBase*() { return &compiler; }

  TestClient client;
  SCClientCompileState state = {};
  CompilerBase compiler;
};
