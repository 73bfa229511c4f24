// Objects at program scope that constructors build before any kernel runs.
#ifdef __OPENCL_VERSION__
#define CONSTANT constant
#else
#define CONSTANT const
#endif

struct Point {
  int x, y;
  Point(int a, int b) : x(a), y(b) {}
  Point() : x(7) { y = x > 6 ? x * 2 : 1; }
  int sum() const { return x + y; }
};
struct Line {
  Point from, to;
  int length;
  Line(int start);
};
struct Settings {
  int first;
  Point place;
};

CONSTANT Point origin(3, 4);
CONSTANT Point standard;
CONSTANT Point copied = Point(11, 12);
CONSTANT Point pair[2] = {Point(1, 2), Point(5, 6)};
CONSTANT Settings settings = {5, Point(13, 14)};
CONSTANT Line line(9);  // needs `origin`
const Point plain(8, 9);

Line::Line(int start) : from(start, start + 1), to(from), length(origin.sum()) {}

kernel void run(global int *out) {
  CONSTANT Point inner(21, 22);
  out[0] = origin.sum();
  out[1] = standard.sum();
  out[2] = copied.sum();
  out[3] = pair[0].sum() * 100 + pair[1].sum();
  out[4] = settings.first * 100 + settings.place.sum();
  out[5] = line.to.sum() * 100 + line.length;
  out[6] = plain.sum();
  out[7] = inner.sum();
}
