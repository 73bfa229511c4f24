// Texts, token streams and macros through the interface for clients.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "kcl_shader_compiler.h"

namespace {

struct Client {
  std::string messages, text;
  std::vector<uint32_t> tokens;

  _XLT_CALLBACKS callbacks() {
    _XLT_CALLBACKS all{};
    all.clientData = this;
    all.printfFn = [](void* client, const char* message) {
      static_cast<Client*>(client)->messages += message;
      return 0;
    };
    all.outputBufferFn = [](void* client, void* tokens, uint32_t size) {
      const auto* words = static_cast<const uint32_t*>(tokens);
      static_cast<Client*>(client)->tokens.assign(words, words + size / 4);
    };
    return all;
  }

  static int32_t print(void* client, const char*, const char* format, va_list arguments) {
    char line[200];
    const int length = vsnprintf(line, sizeof line, format, arguments);
    static_cast<Client*>(client)->text += line;
    return length;
  }
};

TEST(Kivil, TextsBecomeStreams) {
  Client client;
  const _XLT_CALLBACKS callbacks = client.callbacks();
  bool usesGenericIo = true, readsFog = false;
  const _XLT_SOURCE good = {"il_ps_2_0\nmov r0, vFog0\nend", 0};
  EXPECT_EQ(ILXltText2Stream(&good, &callbacks, &usesGenericIo, &readsFog), 1);
  EXPECT_EQ(client.tokens, (std::vector<uint32_t>{0, 0x10200, 71, 4 << 16, 16 << 16, 40}));
  EXPECT_FALSE(usesGenericIo);
  EXPECT_TRUE(readsFog);
  EXPECT_EQ(client.messages, "");

  const _XLT_SOURCE bad = {"il_cs_2_0\nmov_b64 r0, r1\nend", 0};
  EXPECT_EQ(ILXltText2Stream(&bad, &callbacks, nullptr, nullptr), 0);
  EXPECT_EQ(client.tokens.size(), 3u);
  EXPECT_EQ(client.messages.substr(0, 52), "Error: IL Text Translator(line=2) near _b64:  \n\tmodi");
  const _XLT_CALLBACKS none{};
  EXPECT_EQ(ILXltText2Stream(&good, &none, nullptr, nullptr), 1);
  EXPECT_EQ(ILXltText2Stream(nullptr, &none, nullptr, nullptr), 0);
}

TEST(Kivil, StreamsLoseTheirMacrosAndBecomeText) {
  SCExportTable sc;
  ASSERT_EQ(SCGetExportFunctions(&sc), E_SC_OK);
  Client client;
  const _XLT_CALLBACKS callbacks = client.callbacks();
  const _XLT_SOURCE source = {"mdef(4)_out(1)_in(0)\nmov out0, r5\nmend\nil_cs_2_0\nmcall(4)(r0),()\nend", 0};
  ASSERT_EQ(ILXltText2Stream(&source, &callbacks, nullptr, nullptr), 1);
  const auto allocate = [](void*, uint32_t size) { return malloc(size); };
  SCExpandedTokens expanded;
  ASSERT_EQ(sc.ilMacroExpand(nullptr, client.tokens.data(), static_cast<uint32_t>(client.tokens.size()),
                             allocate, 0, &expanded),
            E_SC_OK);
  EXPECT_EQ(expanded.status, 0u);
  sc.dumpILShader(&client, expanded.tokens, expanded.size, Client::print);
  EXPECT_EQ(client.text, "il_cs_2_0\nmov r1, r2\nmov r0, r1\nendmain\nend\n");
  free(expanded.tokens);
}

}  // namespace
