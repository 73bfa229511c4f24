// While a class with virtual bases is built or destroyed, calls reach the functions of what is there already.
static int *events;
static int count;
static void add(int event) { events[count++] = event; }

struct Top {
  int t;
  Top(int i) : t(i) { add(100 + i), hello(); }
  virtual void hello() { add(1); }
  virtual ~Top() { hello(), add(200 + t); }
};
struct Left : virtual Top {
  int l;
  Left() : Top(1), l(10) { add(300), hello(); }
  void hello() { add(2 + l + t); }
  ~Left() { hello(), add(301); }
};
struct Right : virtual Top {
  int r;
  Right() : Top(2), r(20) { add(400), hello(); }
  virtual int right() { return r + t; }
  ~Right() { hello(), add(401); }
};
struct Bottom : Left, Right {
  int b;
  Bottom() : Top(3), b(30) { add(500), hello(); }
  void hello() { add(3 + b + l + r + t); }
  int right() { return 7000 + b; }
  ~Bottom() { hello(), add(501); }
};
struct Last : Bottom {
  int z;
  Last() : Top(4), z(40) {}
  void hello() { add(z); }
};
struct Plain : virtual Right {
  int p;
  Plain() : Top(5), p(50) {}
};

struct Second {
  int s;
  Second() : s(70) {}
  virtual int second() { return s; }
};
struct Mixed : virtual Plain, Second {  // an ordinary base behind a virtual one
  int m;
  Mixed() : Top(7), m(80) {}
  int second() { return m + p + t; }
};

extern "C" void run(int *out) {
  events = out, count = 0;
  {
    Bottom b;
    Top *t = &b;
    t->hello();
    Right &r = b;
    add(r.right()), r.hello();
  }
  {
    Last l;
    Left &left = l;
    left.hello();
    Top copy(left);
    add(copy.t);
  }
  {
    Plain p, q(p);
    q.p = 60, q.t = 6;
    p = q;
    add(p.p + p.t), p.hello();
  }
  {
    Mixed first;
    first.m = 81;
    Mixed copy(first);
    Second &second = copy;
    add(second.second()), add(copy.s);
  }
}
