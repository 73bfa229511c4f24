// The display of the IL, and the walk over its records.
#include "frontend/il_text/display.h"

#include <gtest/gtest.h>

#include <regex>
#include <set>
#include <sstream>

#include "fixture.h"
#include "frontend/driver/settings.h"
#include "frontend/host/output.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/record_walk.h"

namespace fe::test {
namespace {

const std::string program = R"(
void *operator new(unsigned);
void operator delete(void *);
struct S { int a; };
struct __attribute__((deprecated)) V { virtual void v() = 0; };
namespace N {
  enum E { one, two };
  namespace M {}
  struct D;
  int g(D &, int D::*);
  struct D : S, virtual V {
    D();
    ~D() throw(int);
    void v();
    int f(int x = 3) const;
    union { int u; float w; };
    static int count;
    struct Inner { unsigned bits : 3; } inner;
    typedef int number;
    friend int g(D &, int D::*);
  };
  template <class T> struct P { T t; enum { size = 3 }; T get() { return t; } };
  extern P<int> p;
  int D::count = 4;
}
namespace A = N;
const char *text = "a\0b";
double real = 0.5;
int (*pointer)(N::D &, int N::D::*) = N::g;
int N::g(N::D &d, int N::D::*member) {
  struct Local { int q; } l = {3}, *made = new Local(l);
  static int calls;
  for (int i = 0; i != 3; ++i) {
    switch (i) { case 1 ... 2: continue; default: if (calls) goto out; }
    do { int inner = i; calls += inner; } while (0);
  }
  try { if (calls) throw l; } catch (const Local &caught) { return caught.q; }
out:
  asm("nop" : : "r"(calls) : "memory");
  delete made;
  return d.f() + N::p.get() + l.q + d.*member + ({ int s = 1; s; });
}
N::D::D() : u(1) {}
)";

const Options all_entities = {"--c++", "--opencl=0", "--no_remove_unneeded_entities"};

void inspect(const std::string& source, const Options& options, const std::function<void()>& check) {
  bool inspected = false;
  const Compiled compiled = compile(source, options, [&] {
    inspected = true;
    check();
  });
  EXPECT_TRUE(inspected) << compiled.log;
}

std::string textOf(const std::function<void()>& display) {
  std::string text;
  an_output output(text);
  const a_scoped_value to_text(f_debug, &output);
  display();
  return text;
}

TEST(Display, ShowsEveryEntityOnceAndAllThatItRefersTo) {
  std::string text;
  inspect(program, all_entities, [&] {
    text = textOf([] {
      disp_file_scope_il();
      dump_il();
    });
  });

  const std::regex head("(file|func)-scope ([a-z_-]+)@([0-9a-f]+)");
  const std::regex name("  (unmangled_)?name[a-z_]*: *f[a-z]+-scope id-name@[0-9a-f]+: \"(.*)\"");
  const std::regex reference(".*: +f[a-z]+-scope ([a-z_-]+)@([0-9a-f]+).*");
  std::set<std::string> shown, referredTo, entities;
  std::istringstream lines(std::regex_replace(text, std::regex(":\n {25}"), ": "));
  std::smatch match;
  std::string kind;
  for (std::string line; std::getline(lines, line);) {
    if (std::regex_match(line, match, head)) {
      kind = match[2];
      EXPECT_TRUE(shown.insert(match[3]).second) << line;
    } else if (std::regex_match(line, match, name)) {
      entities.insert(kind + ' ' + match[2].str());
    } else if (std::regex_match(line, match, reference) && match[1] != "id-name" &&
               match[1] != "other-text" && match[1] != "string-text") {
      referredTo.insert(match[2]);
    }
  }
  for (const std::string& address : referredTo) EXPECT_EQ(shown.count(address), 1u) << address;
  for (const char* entity :
       {"type S",      "field a",         "type V",     "namespace N",   "type E",         "constant two",
        "namespace M", "type D",          "field u",    "field w",       "variable count", "type Inner",
        "field bits",  "type number",     "type P",     "constant size", "variable p",     "variable text",
        "variable d",  "namespace A",     "type Local", "variable made", "variable calls", "variable inner",
        "label out",   "variable caught", "routine g",  "routine f",     "routine get",    "routine v"})
    EXPECT_EQ(entities.count(entity), 1u) << entity;
}

TEST(Display, WritesAFieldOnALineOfItsOwn) {
  inspect("constant char text[] __attribute__((section(\"a\\\"\\n\"))) = \"b\\0c\"; kernel void k() {}", {},
          [] {
            std::string text = textOf(disp_file_scope_il);
            text = std::regex_replace(text, std::regex("@[0-9a-f]+"), "");
            const std::string expected = R"(
file-scope constant
source_corresp:
  parent_scope:          NULL
  enclosing_routine:     NULL
  referenced:            TRUE
  needed:                FALSE
next:                    NULL
type:                    file-scope type: __constant char [4]
kind:                    ck_string
length:                  4
value:                   file-scope string-text: ""

file-scope variable
source_corresp:
  name:                  file-scope id-name: "text"
  decl_position.seq:     1
  decl_position.column:  15
  parent_scope:          file-scope scope
  enclosing_routine:     NULL
  referenced:            TRUE
  needed:                TRUE
  name_linkage:          external
  attributes:            file-scope attribute
next:                    NULL
type:                    file-scope type: __constant char [4]
storage_class:           sc_unspecified
init_kind:               initk_static
constant:                file-scope constant: "b\000c"
section:                 file-scope other-text: "a\"\012"
)";
            EXPECT_NE(text.find(expected), std::string::npos) << text;
            EXPECT_NE(textOf(dump_il).find("(function \"__OpenCL_k_kernel\"):\n"), std::string::npos);
          });
}

TEST(Display, TellsWhereTheFileScopeLeadsIntoABody) {
  inspect("void f() { struct Local { int a; } l; } int v;", {"--opencl=0"}, [] {
    a_variable* variable = il_header.primary_scope->variables;
    variable->assoc_param_type = new_il<a_param_type>();
    EXPECT_NE(textOf(disp_file_scope_il).find("assoc_param_type:        **NON FILE SCOPE PTR** ("),
              std::string::npos);
  });
}

TEST(Display, ShowsTemplatesAndOnlyIfAskedWhatTheyAreMadeOf) {
  const std::string templates = R"(
template <class> struct A {};
template <class T, int n = 3, template <class> class C = A> struct B;
template <class T, int n, template <class> class C> struct B { static T t; T f(); };
template <class T, int n, template <class> class C> T B<T, n, C>::f() { return t; }
template <class T, int n, template <class> class C> T B<T, n, C>::t = n;
template <class... U> int g(U...);
)";
  const auto shown = [&](bool has_prototypes) {
    std::string text;
    compile(
        templates, {"--c++11", "--opencl=0"}, [&] { text = textOf(disp_file_scope_il); },
        [=] { settings.prototype_instantiations_in_il = has_prototypes; });
    return text;
  };
  const auto found = [](const std::string& text, const char* pattern) {
    std::string all;
    const std::regex regex(pattern);
    for (std::sregex_iterator match(text.begin(), text.end(), regex), end; match != end; ++match)
      all += (*match)[1].str() + ' ';
    return all;
  };
  const std::string without = shown(false), with = shown(true);
  const char* kinds = "\nkind: +templk_([a-z_]+)";
  EXPECT_EQ(found(without, kinds), "class class class member_function static_data_member function ");
  EXPECT_EQ(found(without, "\n(template_decl|type|routine): +file-scope"), "");
  EXPECT_EQ(found(with, "\ntype: +file-scope type@[0-9a-f]+: ([AB]<.*>)\n"),
            "A<<unnamed>> B<T, n, C> B<T, n, C> ");
  EXPECT_EQ(found(with, "\nroutine: +file-scope routine@[0-9a-f]+: ([a-z]+)\n"), "g ");
  EXPECT_EQ(found(with, "\ndefault_arg_([a-z]+): +file-scope"), "constant template ");
  const std::string ofB = "type nontype type template ";
  EXPECT_EQ(found(with, "\nkind: +tpk_([a-z]+)"), "type " + ofB + ofB + ofB + ofB + "type ");
}

TEST(RecordWalk, EntersEachRecordOnceBehindItsParts) {
  inspect(program, all_entities, [] {
    an_il_record_walk walk;
    for (int time = 0; time != 2; ++time) {
      std::set<const void*> entered;
      bool typeCameFirst = false;
      walk.walk_file_scope_il([&](const a_record& record) {
        EXPECT_TRUE(entered.insert(address_of(record)).second);
        if (const auto* variable = std::get_if<const a_variable*>(&record))
          typeCameFirst = entered.count((*variable)->type);
      });
      EXPECT_TRUE(typeCameFirst);
      EXPECT_GT(entered.size(), 200u);
    }
    std::set<const void*> entered;
    for (const a_routine* routine : each(il_header.primary_scope->routines)) {
      if (!routine->assoc_scope) continue;
      walk.walk_routine_scope_il(*routine, [&](const a_record& record) {
        EXPECT_FALSE(walk.is_in_file_scope(record));
        EXPECT_TRUE(entered.insert(address_of(record)).second);
      });
    }
    EXPECT_GT(entered.size(), 200u);
  });
}

}  // namespace
}  // namespace fe::test
