// A directory for the files of one test.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

namespace fe::test {

class ScratchDirectory {
 public:
  ScratchDirectory() : root_(std::filesystem::temp_directory_path() / "kcl-frontend-XXXXXX") {
    if (!mkdtemp(root_.data())) std::abort();
  }
  ~ScratchDirectory() { std::filesystem::remove_all(root_); }

  std::string path(const std::string& name = "") const { return root_ + '/' + name; }

  void write(const std::string& name, const std::string& text) const {
    std::filesystem::create_directories(std::filesystem::path(path(name)).parent_path());
    std::ofstream(path(name)) << text;
  }

  std::string read(const std::string& name) const {
    std::ostringstream text;
    text << std::ifstream(path(name)).rdbuf();
    return text.str();
  }

 private:
  std::string root_;
};

}  // namespace fe::test
