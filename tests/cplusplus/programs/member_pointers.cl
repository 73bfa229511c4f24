// Pointers to data members: as values, arguments and members, of bases, and in all address spaces.
struct Left {
  int l;
  union {
    int whole;
    float part;
  };
};
struct Point {
  int x, y;
  int row[3];
  const int fixed;
  Point(int a, int b) : x(a), y(b), fixed(a + b) { row[0] = a, row[1] = b, row[2] = 9; }
  int by(int Point::*which) const { return this->*which + (*this).*which; }
  int first() { return *&(Point::x); }
};
struct Both : Left, Point {
  int b;
  Both() : Point(50, 60), b(70) { l = 80, whole = 90; }
};
struct Sorter {
  int Point::*key;
  bool operator()(const Point& a, const Point& b) const { return a.*key < b.*key; }
};
struct Handle {
  Point* target;
  int& operator->*(int Point::*member) const { return target->*member; }
};
template <class T>
int total(const T* objects, int count, int T::*member) {
  int sum = 0;
  for (int i = 0; i < count; ++i) sum += objects[i].*member;
  return sum;
}
template <class T, class M>
void set(T& object, M T::*member, M value) {
  object.*member = value;
}

kernel void run(global int* out) {
  Point p(1, 2), q(3, 4);
  int Point::*m = &Point::x;
  out[0] = p.*m * 10 + q.*m;
  m = &Point::y;
  p.*m = 7;
  Point* pp = &q;
  pp->*m += 5;
  ++(pp->*m);
  out[1] = p.y * 100 + q.y;
  out[2] = p.by(&Point::x) * 100 + p.by(m) + p.first() * 10000;
  int Point::*const members[] = {&Point::y, &Point::x};
  out[3] = (*pp).*members[0] + *&(pp->*members[1]) * 100;
  int Point::*none = 0;
  out[4] = (none == 0) + (m == &Point::y) * 2 + (m != members[1]) * 4 + (none ? 8 : 16) + (!m ? 32 : 64) + (m && !none) * 128;
  int(Point::*row)[3] = &Point::row;
  (q.*row)[1] = 33;
  out[5] = q.row[1] + (p.*row)[2] * 100;
  const int Point::*fixed = &Point::fixed;
  const int Point::*both_ways = m;
  out[6] = p.*fixed * 100 + p.*both_ways;

  Both both;
  int Both::*of_both = &Point::y;
  out[7] = both.*of_both * 100 + both.*m;
  of_both = m = out[0] > 0 ? &Point::x : &Point::y;
  out[8] = both.*of_both + (of_both == m) * 1000;
  m = static_cast<int Point::*>(of_both);
  out[9] = q.*m;
  none = 0;
  of_both = none;
  out[10] = of_both == 0;
  of_both = &Both::b;
  out[11] = both.*of_both + both.*&Left::l * 100;
  out[12] = both.*&Left::whole;
  Left& left = both;
  float Left::*part = &Left::part;
  left.*part = 1.0f;
  out[13] = left.whole;

  Sorter by_y = {&Point::y};
  out[14] = by_y(p, q) + by_y(q, p) * 2;
  Handle handle = {&p};
  handle->*(&Point::y) = 12;
  out[15] = p.y;
  const Point points[2] = {Point(5, 6), Point(7, 8)};
  out[16] = total(points, 2, &Point::x) * 100 + total(points, 2, &Point::y);
  set(q, &Point::x, 77);
  out[17] = q.x;
  out[18] = Point(8, 9).*m;

  global Left* far = (global Left*)(out + 100);
  far->*(&Left::l) = 5;
  int Left::*l = &Left::l;
  (*far).*l *= 3;
  out[19] = out[100];
}
