// Names across scopes: what hides what, what arguments bring in, and what reopened and nominated namespaces add.
namespace geometry {
struct Point {
  int x, y;
  struct Mark {
    int id;
  };
  friend int from_friend(const Point &p) { return p.x * 7; }
};
enum Axis { horizontal = 4, vertical };
int length(const Point &p) { return p.x + p.y; }
int length(const Point::Mark &m) { return m.id + 50; }
int length(const Point *p) { return p->x * p->y; }
int length(Axis a) { return a + 300; }
int only_here(Point p, int i) { return p.x + i; }
int operator+(const Point &a, const Point &b) { return a.x * b.x + a.y * b.y; }
Point operator-(const Point &a) {
  Point r = {-a.x, -a.y};
  return r;
}
template <class T> struct Box {
  T value;
};
template <class T> int opened(const Box<T> &b) { return length(b.value) + 1; }
template <class T> int twice(T value) { return length(value) * 2; }
namespace detail {
struct Hidden {
  int v;
};
int reveal(Hidden h) { return h.v + 9; }
}  // namespace detail
typedef detail::Hidden Shown;
int reveal(int) { return -1; }
}  // namespace geometry

namespace solids {
struct Cube : geometry::Point {
  int z;
};
int volume(const Cube &c) { return c.x * c.y * c.z; }
struct Ball {
  int r;
};
int length(const Ball &b) { return b.r * 2; }
int length(geometry::Point, Ball b) { return b.r + 5000; }
}  // namespace solids

int length(int i) { return i + 10000; }

// A block's declaration of a function doesn't stop arguments from bringing others; a variable does.
int arguments(int a) {
  geometry::Point p = {a, a + 1};
  geometry::Point::Mark m = {a};
  solids::Cube c;
  c.x = 2;
  c.y = 3;
  c.z = a;
  solids::Ball b = {a};
  geometry::Box<geometry::Point> box = {p};
  geometry::Shown shown = {a};
  int sum = length(p) + length(&p) * 3 + length(m) * 5 + length(geometry::vertical) * 7 + length(a) * 11;
  sum += length(c) * 13 + volume(c) * 17 + length(b) * 19 + length(p, b) * 23;
  sum += opened(box) * 29 + twice(p) * 31 + reveal(shown) * 37 + only_here(p, 'a') + from_friend(p) * 41;
  return sum + (p + p) + (-p).x;
}

namespace caller {
int only_here(int i) { return i * 5; }
int length(char) { return 1; }
int hidden_by_inner(solids::Ball b) { return length(b) + length(70); }  // not the int of the file
struct Member {
  int length(int i) { return i + 3; }
  int go(int i) { return length(i) + only_here(i); }
};
}  // namespace caller

namespace versions {
namespace one {
int pick(int) { return 1; }
const int shared = 10;
}  // namespace one
namespace two {
int pick(float) { return 2; }
const int own = 20;
}  // namespace two
using namespace one;
using namespace two;
int before() { return pick(1.0f) * 10 + pick(1); }
namespace one {
int pick(char) { return 3; }
}  // namespace one
int after() { return pick('a') * 100 + pick(1.0f) * 10 + pick(1); }
}  // namespace versions

namespace v = versions;
namespace v2 = v::two;
namespace v2 = versions::two;

namespace {
const int count = 5;
namespace nested {
const int count = 6;
}
struct Local {
  int a;
};
int tell(Local l) { return l.a + count; }
}  // namespace
namespace {
int more() { return count * 2 + nested::count; }
}  // namespace

namespace maker {
const int base = 100;
namespace {
int unseen() { return base + 1; }
}  // namespace
namespace deep {
const int base = 200;
int both() { return base + maker::base + maker::unseen(); }
}  // namespace deep
}  // namespace maker

int blocks(int a) {
  int count = a;
  {
    using maker::base;
    int sum = base + count;
    {
      using namespace maker::deep;
      sum += both() + base;  // still the declaration's
      int base = 1;
      sum += base;
    }
    struct count {
      int v;
    };
    struct count c = {4};
    return sum + c.v;
  }
}

struct stat {
  int v;
};
int stat(struct stat *s) { return s->v + 1; }

namespace taken {
using versions::one::pick;
using versions::two::pick;
int pick(int, int) { return 4; }
int use() {
  struct stat s = {6};
  return stat(&s) * 10000 + pick(1) + pick(1.0f) * 10 + pick(1, 1) * 100;
}
}  // namespace taken

// A block's using-declaration ends with it.
struct Size {
  char bytes[3];
};
enum Level { low = 40 };
namespace wide {
struct Size {
  char bytes[12];
};
enum Level { high = 50 };
}  // namespace wide
int size_of_another() {
  using wide::Size;
  using wide::Level;
  Level level = wide::high;
  return sizeof(Size) + level;
}
int size_of_own() {
  Level level = low;
  return sizeof(Size) + level;
}

// A template doesn't see one that stands behind it.
namespace lengths {
int pick(int i) { return i + 70; }
template <class T> int of(T) { return sizeof(Size) * 100 + versions::one::pick(1); }
using wide::Size;
int now() { return sizeof(Size); }
}  // namespace lengths

// Functions of several namespaces may be alike as long as nobody calls them so.
namespace all_picks {
using versions::one::pick;
using lengths::pick;
int use() { return pick('a'); }
}  // namespace all_picks

kernel void run(global int *out) {
  int i = 0;
  out[i++] = arguments(3);
  solids::Ball b = {9};
  out[i++] = caller::hidden_by_inner(b);
  caller::Member m;
  out[i++] = m.go(4);
  out[i++] = versions::before();
  out[i++] = versions::after();
  out[i++] = v::shared + v2::own + v::own;
  Local l = {8};
  out[i++] = tell(l) + more();
  out[i++] = maker::deep::both() + maker::unseen();
  out[i++] = blocks(2);
  out[i++] = taken::use() + taken::pick(2);
  out[i++] = size_of_another() * 100 + size_of_own();
  out[i++] = lengths::of(1) * 100 + lengths::now();
  out[i++] = all_picks::use();
}
