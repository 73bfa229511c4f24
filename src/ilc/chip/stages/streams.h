#pragma once
#include "ilc/ir/cfg.h"
#include "kcl_shader_compiler.h"

namespace ilc {

// What a client does with the vertices that a geometry program makes: some streams are drawn, and of some the
// client has outputs written to buffers. What nobody wants is neither stored nor sent.
class Streams {
 public:
  static constexpr int32_t kCount = 4;

  struct Client {
    bool writesBuffers;
    const SCStreamDcl* writes;  // whose outputs go to buffers
    uint32_t writeCount;
    uint32_t
        drawing;     // 0 nothing, 2 several streams, else one; it counts when the client writes buffers, too
    uint32_t drawn;  // that stream, or a bit for each
  };
  Streams(const CFG* cfg, const Client& client);

  bool IsDrawn(int32_t stream) const { return drawn_ >> stream & 1; }
  // Whether vertices of the stream have this output.
  bool Has(int32_t stream, int32_t slot) const { return slots_[stream] >> slot & 1; }
  bool IsWanted(int32_t stream) const { return slots_[stream] != 0 || IsDrawn(stream); }
  // The stream that is drawn, or a bit for each when the client draws several; -1: none.
  int32_t Drawn() const;

 private:
  const bool drawsSeveral_;
  uint32_t drawn_ = 0;           // a bit for each stream
  uint32_t slots_[kCount] = {};  // a bit for each output
};

}  // namespace ilc
