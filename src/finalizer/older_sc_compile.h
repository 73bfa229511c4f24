#pragma once
#include "finalizer/sc_compile.h"

// Compile objects for programs in KIVIL and the chips before the PD family. Nobody makes one on the way from
// a source to a binary: runtimes compile such programs through the table of src/shader_interface.
namespace kivcl {

struct devStateSMQ : devStateBase {
  devStateSMQ(uint32_t familyNumber, uint32_t chipNumber);

  uint32_t stackEntryLimit;
  uint32_t registerLimit;
  uint32_t clauseRegisterLimit;
};

class scCompileSMQ : public scCompileImpl {
 public:
  std::vector<uint8_t> getBinary() const override;
  bool setBinary(const void* image, size_t size) override;

 protected:
  using scCompileImpl::scCompileImpl;

 private:
  const void* code() const override;
};

// For the first of these families.
class scCompileSelXX : public scCompileSMQ {
 public:
  scCompileSelXX(kclCompiler* compiler, kclBinary* binary);
};

// For the others.
class scCompileMQ : public scCompileSMQ {
 public:
  scCompileMQ(kclCompiler* compiler, kclBinary* binary);
};

}  // namespace kivcl
