// The command kcl-hx5: assembles the shader "main" of a program, writes it as two files for a test bench, and
// prints its listing.
#include <cstdio>
#include <cstring>
#include <memory>

#include "hx5/hx5.h"

using namespace hx5;

namespace {

// False when the file can't be written.
template <class Write>
bool write_file(const char* path, Write write) {
  FILE* file = std::fopen(path, "w");
  if (file) {
    write(file);
    const bool failed = std::ferror(file);
    if (std::fclose(file) == 0 && !failed) return true;
  }
  std::perror(path);
  return false;
}

void write_shader_mem(FILE* out, const hx5_shader& shader) {
  std::fputs(
      "window shader\n"
      "start_addr\t=  0x0\n"
      "height\t=  0x2000000\n"
      "width\t=  0x000001\n"
      "pitch\t=  0x000001\n"
      "bits\t=  0x000020\n"
      "format\t=  hex\n"
      "pack\t=  sparse\n"
      "endian\t=  little\n"
      "endwindow\n"
      "\n"
      "data shader\n",
      out);
  for (size_t i = 0; i < shader.code.size(); ++i) std::fprintf(out, "@%07zx %08x\n", i, shader.code[i]);
  std::fputs("enddata\n", out);
}

void write_registers(FILE* out, const hx5_shader& shader) {
  std::fputs(
      "stream GRBM_SH_reg\n"
      "field[0] = 1'h send\n"
      "field[1] = 16'h addr\n"
      "field[2] = 1'h op\n"
      "field[3] = 32'h wd\n"
      "endstream\n"
      "\n"
      "data\n",
      out);
  for (size_t i = 0; i < shader.registers.size(); ++i)
    std::fprintf(out, "GRBM_SH_reg 1 %04x 1 %08x @ %08zx\n", shader.registers[i].address,
                 shader.registers[i].value, i);
  std::fputs("enddata\n", out);
}

bool run(hx5_state& ctx, const char* path) {
  hx5_set_option(ctx, "Werror", "true");
  hx5_set_param_int(ctx, "hx5_standalone", 1);
  if (!hx5_parse_file(ctx, path)) return false;
  const std::optional<hx5_shader> shader = hx5_compile(ctx, "main");
  if (!shader) return false;
  if (!write_file("shader_test.mem", [&](FILE* out) { write_shader_mem(out, *shader); }) ||
      !write_file("grbm_sh_reg_test.vec", [&](FILE* out) { write_registers(out, *shader); }))
    return false;
  hx5_vm image = hx5_vm_new_ptr(0, shader->code.size(), shader->code.data());
  const auto listing =
      hx5_disasm(ctx, image, 0, "main", shader->type, {}, shader->code.size(), HX5_DISASM_SWEEP);
  return listing && std::fputs(listing->c_str(), stdout) >= 0 && std::fflush(stdout) == 0;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc > 1 && !std::strcmp(argv[1], "-v")) {
    std::fprintf(stderr, "hx5 version %s\n", hx5_version());
    return 0;
  }
  std::unique_ptr<hx5_state> ctx = hx5_new();
  const bool is_done = run(*ctx, argc > 1 ? argv[1] : "");
  return is_done && hx5_close(std::move(ctx)) ? 0 : 1;
}
