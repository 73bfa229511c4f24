// Generated C++ classes have the sizes and offsets that the host's compiler gives them.
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "frontend/fixture.h"
#include "frontend/scratch_directory.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"

namespace fe::test {
namespace {

struct Class {
  std::set<int> bases;               // also the indirect ones
  std::vector<int> direct, members;  // a member that isn't a class is -1
  std::string text;
  bool isEmpty = false;
};

class Generator {
 public:
  explicit Generator(unsigned seed) : random_(seed) {
    for (int i = 0; i < 60; ++i) add();
  }

  const std::vector<Class>& classes() const { return classes_; }
  std::string text() const {
    std::string all;
    for (const Class& each : classes_) all += each.text;
    return all;
  }

 private:
  size_t below(size_t limit) { return random_() % limit; }

  void add() {
    const std::string name = "C" + std::to_string(classes_.size());
    Class added;
    const bool isUnion = below(8) == 0;
    const bool isPacked = !isUnion && below(6) == 0;
    if (!isUnion && !isPacked) addBases(added);
    std::string head = isUnion ? "union " : "struct ";
    if (isPacked) head += "__attribute__((packed)) ";
    head += name;
    for (size_t i = 0; i < added.direct.size(); ++i)
      head += (i ? ", C" : " : C") + std::to_string(added.direct[i]);
    added.isEmpty = !isUnion && !isPacked && below(4) == 0;
    std::string members;
    for (size_t i = 0, count = added.isEmpty ? 0 : 1 + below(4); i < count; ++i)
      members += addMember(added, "m" + std::to_string(i), isUnion || isPacked);
    for (const int base : added.direct) added.isEmpty &= classes_[base].isEmpty;
    const int pack = below(5) ? 0 : 1 << below(4);
    added.text = head + " {" + members + " };\n";
    // Packing applies to plain classes alone.
    if (pack && isPlain(added))
      added.text = "#pragma pack(" + std::to_string(pack) + ")\n" + added.text + "#pragma pack()\n";
    classes_.push_back(added);
  }

  bool isPlain(const Class& c) const {
    if (!c.direct.empty()) return false;
    for (const int member : c.members)
      if (member >= 0 && !isPlain(classes_[member])) return false;
    return true;
  }

  // No class is a base in two ways of which one is direct, as nobody could name it.
  void addBases(Class& derived) {
    for (size_t i = 0, count = below(4); i < count && !classes_.empty(); ++i) {
      const int base = below(classes_.size());
      const Class& chosen = classes_[base];
      bool fits = chosen.text.find("union") == std::string::npos && !derived.bases.count(base);
      for (const int other : derived.direct) fits &= !chosen.bases.count(other);
      if (!fits) continue;
      derived.direct.push_back(base);
      derived.bases.insert(base);
      derived.bases.insert(chosen.bases.begin(), chosen.bases.end());
    }
  }

  std::string addMember(Class& owner, const std::string& name, bool isPlainOnly) {
    constexpr const char* types[] = {"char",   "short", "int",    "long",   "float",   "double",
                                     "uchar4", "int2",  "float4", "float8", "double2", "global int*"};
    const std::string array = below(4) ? "" : '[' + std::to_string(1 + below(3)) + ']';
    const int type = classes_.empty() || below(3) ? -1 : int(below(classes_.size()));
    const bool isClass = type >= 0 && (!isPlainOnly || isPlain(classes_[type]));
    owner.members.push_back(isClass ? type : -1);
    return ' ' + (isClass ? 'C' + std::to_string(type) : types[below(std::size(types))]) + ' ' + name +
           array + ';';
  }

  std::mt19937 random_;
  std::vector<Class> classes_;
};

// Of each class its size, its alignment, and the offsets of its direct bases and its members.
using Layouts = std::vector<std::vector<int>>;

Layouts layoutsOnHost(const Generator& program, const std::string& options) {
  std::string text =
      R"(
#define long long long
#define global
#define VECTOR(type, count) typedef type type##count __attribute__((vector_size(count * sizeof(type))))
typedef unsigned char uchar;
VECTOR(uchar, 4); VECTOR(int, 2); VECTOR(float, 4); VECTOR(float, 8); VECTOR(double, 2);
)" + program.text() +
      "extern const int numbers[] __attribute__((section(\"results\")));\nconst int numbers[] = {\n";
  for (size_t i = 0; i < program.classes().size(); ++i) {
    const Class& c = program.classes()[i];
    const std::string name = 'C' + std::to_string(i);
    text += "sizeof(" + name + "), __alignof__(" + name + "),\n";
    const auto addOffset = [&](const std::string& address) {
      text += "(int)((__SIZE_TYPE__)(" + address + ") - 1024),\n";
    };
    for (const int base : c.direct) addOffset("(C" + std::to_string(base) + "*)(" + name + "*)1024");
    for (size_t member = 0; member < c.members.size(); ++member)
      addOffset("&((" + name + "*)1024)->m" + std::to_string(member));
  }
  const ScratchDirectory directory;
  directory.write("classes.cc", text + "};\n");
  const std::string object = directory.path("object"), results = directory.path("results");
  const std::string command = "c++ -std=gnu++98 -w -c " + options + " -o " + object + ' ' +
                              directory.path("classes.cc") + " && objcopy -O binary --only-section=results " +
                              object + ' ' + results;
  EXPECT_EQ(std::system(command.c_str()), 0);
  const std::string bytes = directory.read("results");
  std::vector<int> numbers(bytes.size() / sizeof(int));
  bytes.copy(reinterpret_cast<char*>(numbers.data()), bytes.size());
  Layouts layouts;
  auto next = numbers.begin();
  for (const Class& c : program.classes()) {
    const size_t count = 2 + c.direct.size() + c.members.size();
    if (size_t(numbers.end() - next) < count) return {};
    layouts.emplace_back(next, next + count);
    next += count;
  }
  return layouts;
}

Layouts layoutsHere(const Generator& program, const std::string& target) {
  Layouts layouts;
  const Compiled compiled =
      compile(program.text(), {"--c++", "--march=" + target, "--no_remove_unneeded_entities"}, [&] {
        for (const a_type* type : each(il_header.primary_scope->types)) {
          if (!is_class_struct_union_type(type) || !type->source_corresp.name ||
              type->source_corresp.name[0] != 'C')
            continue;
          std::vector<int>& numbers = layouts.emplace_back();
          numbers = {int(type->size), int(type->alignment)};
          for (const a_field* field : each(type->field_list)) numbers.push_back(field->offset);
        }
      });
  EXPECT_EQ(compiled.status, exit_compiled) << compiled.log;
  return layouts;
}

// The host's compiler puts members into what a base with bases of its own leaves free at its end. We don't.
class ReusedSpace {
 public:
  ReusedSpace(const std::vector<Class>& classes, const Layouts& host) : classes_(classes), host_(host) {}

  // To be asked for each class in turn.
  bool isIn(size_t number) {
    const Class& c = classes_[number];
    bool found = false;
    for (const int part : c.direct) found |= found_[part];
    for (const int part : c.members) found |= part >= 0 && found_[part];
    for (size_t i = 0; i < c.direct.size(); ++i) {
      if (classes_[c.direct[i]].isEmpty) continue;
      const int end = offset(number, i) + host_[c.direct[i]][0];
      for (size_t later = i + 1; later < c.direct.size() + c.members.size(); ++later)
        found |=
            offset(number, later) < end && !(later < c.direct.size() && classes_[c.direct[later]].isEmpty);
    }
    found_.push_back(found);
    return found;
  }

 private:
  int offset(size_t number, size_t part) const { return host_[number][2 + part]; }

  const std::vector<Class>& classes_;
  const Layouts& host_;
  std::vector<bool> found_;
};

TEST(ClassLayout, IsTheHostsOnBothTargets) {
  for (const auto& [target, options] : {std::pair("gpu", "-m32 -malign-double"), {"gpu-64", "-m64"}}) {
    size_t compared = 0;
    for (unsigned seed = 1; seed <= 12; ++seed) {
      const Generator program(seed);
      const Layouts host = layoutsOnHost(program, options), here = layoutsHere(program, target);
      ASSERT_EQ(here.size(), program.classes().size());
      ASSERT_EQ(host.size(), here.size());
      ReusedSpace reused(program.classes(), host);
      for (size_t i = 0; i < host.size(); ++i) {
        if (reused.isIn(i)) continue;
        EXPECT_EQ(here[i], host[i]) << target << seed << program.classes()[i].text;
        ++compared;
      }
    }
    EXPECT_GT(compared, 500u);
  }
}

}  // namespace
}  // namespace fe::test
