// Each construction, copy, assignment and destruction is logged, and the log compared with the host's.
struct Log {
  global int *out;
  int count;
  void add(int event) { out[count++] = event; }
};

struct Tracer {
  Log *log;
  int id;
  Tracer(Log *to, int number) : log(to), id(number) { log->add(100 + id); }
  Tracer(const Tracer &other) : log(other.log), id(other.id + 1) { log->add(200 + id); }
  Tracer &operator=(const Tracer &other) {
    id = other.id;
    log->add(300 + id);
    return *this;
  }
  ~Tracer() { log->add(400 + id); }
  int value() const { return id; }
};

struct Base : Tracer {
  Tracer part;
  Base(Log *to, int number) : Tracer(to, number), part(to, number + 10) { to->add(500); }
  ~Base() { log->add(501); }
};

// Everything here is left to the compiler, but for the constructor.
struct Whole : Base {
  Tracer first;
  int plain[3];
  Tracer second;
  Whole(Log *to) : Base(to, 20), first(to, 40), second(first) { plain[0] = 1, plain[1] = 2, plain[2] = 3; }
};

class Number {
  int value_;

 public:
  Number(int value = 7) : value_(value) {}
  explicit Number(float value);
  int get() const { return value_; }
};
Number::Number(float value) : value_((int)value * 100) {}

struct Defaults {
  Number a, b[2];
  int c;
};

int early(Log *log, int when) {
  Tracer a(log, 1);
  if (when == 1) return a.value();
  Tracer b(log, 2);
  for (int i = 0; i < 2; ++i) {
    Tracer c(log, 3 + i);
    if (when == 2) return 50;
    if (when == 3) continue;
    log->add(600);
  }
  return b.value();
}

Tracer make(Log *log, int id) { return Tracer(log, id); }
int take(Tracer tracer) { return tracer.value(); }
int sum(Number a, const Number &b) { return a.get() * 1000 + b.get(); }

Tracer named(Log *log) {
  Tracer result(log, 9);
  result.id += 3;
  return result;
}
Tracer either(Log *log, bool first) {
  Tracer result(log, 19);
  if (first) return Tracer(log, 30);
  return result;
}

struct Pair {
  Tracer a, b;
};
struct Mixed {
  int plain;
  Number n, m;
};
struct Anonymous {
  union {
    int i;
    float f;
  };
  int k;
  Anonymous() : f(1.5f), k(2) {}
};
// Its members have constructors, and it has none.
struct Counted {
  Number n;
  int uses;
  Counted *next;
};
int sum(const Counted &c) { return c.n.get() * 10 + c.uses + (c.next ? 5 : 0); }
Counted fresh() { return Counted(); }
struct Holder {
  int &r;
  const int c;
  Holder(int &x) : r(x), c(5) {}
  int get() const { return r + c; }
};

kernel void run(global int *out) {
  Log log;
  log.out = out;
  log.count = 0;
  {
    Tracer a(&log, 5);
    Tracer b = a;
    Tracer c = make(&log, 8);
    b = c;
    log.add(take(b));
    log.add(take(make(&log, 60)));
    Tracer(&log, 70);
    log.add(Tracer(&log, 80).value());
  }
  log.add(1000);
  for (int when = 1; when < 5; ++when) log.add(early(&log, when));
  log.add(1001);
  {
    Base base(&log, 30);
    log.add(1002);
    Base other(base);
    log.add(1003);
    other = base;
    log.add(1004);
  }
  {
    Whole whole(&log);
    log.add(1005);
    Whole copy = whole;
    log.add(copy.plain[0] + copy.plain[1] * 10 + copy.plain[2] * 100);
    copy.plain[1] = 9;
    whole = copy;
    log.add(whole.plain[1]);
  }
  log.add(1006);
  Number n, m(3), k = 4, f(2.5f), list[2];
  log.add(n.get() + m.get() * 10 + k.get() * 100 + f.get() * 1000);
  log.add(list[0].get() + list[1].get());
  log.add(sum(5, 6));
  log.add(sum(Number(), Number(2.0f)));
  Defaults defaults;
  log.add(defaults.a.get() + defaults.b[0].get() + defaults.b[1].get());
  const Number fixed, given(8);
  log.add(fixed.get() * 10 + given.get());
  int five(5);
  log.add(five);

  {
    Tracer x = named(&log);
    log.add(x.id);
    Tracer y = either(&log, true);
    Tracer z = either(&log, false);
  }
  log.add(1007);
  {
    const Tracer &bound = Tracer(&log, 40);
    log.add(bound.id);
    const Tracer &part = Base(&log, 50);
    log.add(part.id);
  }
  log.add(1008);
  {
    Tracer list[2] = {Tracer(&log, 70), Tracer(&log, 71)};
    log.add(list[1].id);
    Pair pair = {list[0], Tracer(&log, 81)};
    Pair other = pair;
    other = pair;
    log.add(other.b.id);
    Tracer chosen = log.count > 3 ? list[0] : Tracer(&log, 91);
  }
  Number some[3] = {5}, open[] = {1, 2};
  Mixed mixed = {1, 2};
  log.add(some[0].get() * 100 + some[1].get() * 10 + some[2].get());
  log.add(sizeof(open) / sizeof(Number) * 100 + mixed.n.get() * 10 + mixed.m.get());
  Anonymous anonymous;
  log.add((int)(anonymous.f * 10) + anonymous.k);
  int target = 6;
  Holder holder(target), copy(holder);
  target = 7;
  log.add(holder.get());
  copy.r = 9;
  log.add(target);
  Counted counted = Counted();
  log.add(sum(counted));
  counted.uses = 3;
  counted = Counted();
  log.add(sum(counted) * 10000 + sum(fresh()) * 100 + sum(Counted()));
}
