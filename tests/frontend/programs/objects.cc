// The lives of objects. Each knows its address, so that one moved by a copy of its bits is found out.
extern "C" int printf(const char*, ...);
extern "C" void* malloc(unsigned long);
extern "C" void free(void*);
void* operator new(unsigned long size) { return malloc(size); }
void operator delete(void* p) { free(p); }

struct Logged {
  int id;
  Logged* self;
  Logged(int i = 0) : id(i), self(this) { printf("+%d ", id); }
  Logged(const Logged& other) : id(other.id + 100), self(this) { printf("c%d ", id); }
  ~Logged() { printf("-%d%s ", id, self == this ? "" : "!"); }
  Logged& operator=(const Logged& other) {
    id = other.id;
    printf("=%d ", id);
    return *this;
  }
  Logged operator+(const Logged& other) const { return Logged(id + other.id); }
};

// Without a destructor, nobody else needs a place for the results of functions.
struct Placed {
  int value;
  Placed* self;
  Placed(int i) : value(i), self(this) {}
  Placed(const Placed& other) : value(other.value + 1), self(this) {}
  bool is_in_place() const { return self == this; }
};

struct Lender {
  Placed object;
  Lender() : object(7) {}
  operator const Placed&() const { return object; }
};

struct Outer {
  Logged a, array[2];
  Outer() : a(1) { printf("O "); }
  ~Outer() { printf("~O "); }
};
struct Derived : Outer {
  Logged c;
  Derived(int n) : c(n) {
    if (n > 5) return;
    printf("D ");
  }
};

Logged make(int i) {
  Logged object(i);
  return object;
}
Logged pick(bool c, const Logged& a, const Logged& b) {
  if (c) return a;
  return b;
}
int take(Logged object) { return object.id; }
Placed place(int i) { return Placed(i); }
bool take(Placed object) { return object.is_in_place(); }
int depth(int n) {
  Logged object(n);
  return n ? depth(n - 1) + object.id : 0;
}
bool lazy(int n) { return (n > 1 && Logged(n).id > 2) || Logged(40 + n).id == 41; }

int jumps(int n) {
  for (int i = 0; i < 4; i++) {
    Logged first(i + 10);
    if (i == n) return first.id;
    if (i == 1) continue;
    Logged second(i + 20);
    if (i == 2) break;
  }
  switch (n) {
    case 4: {
      Logged in_case(30);
      break;
    }
    case 5: {
      Logged falls(31);
    }
    default:
      printf("default ");
  }
  {
    Logged last(32);
    if (n == 6) goto end;
  }
  printf("not reached by 6 ");
end:
  return 0;
}

int main() {
  Lender lender;
  Placed borrowed = lender;
  printf("%d%d%d ", borrowed.value, borrowed.is_in_place(), take(lender));
  borrowed = lender;
  printf("%d\n", borrowed.value);
  {
    Logged a(1), b(2);
    Logged c = a + b;
    printf("%d\n", c.id);
  }
  {
    Logged made = make(3);
    printf("%d\n", take(made));
    printf("%d\n", take(make(4)));
  }
  {
    const Logged& bound = make(6);
    printf("bound %d\n", bound.id);
  }
  {
    Logged a(1), b(2);
    printf("%d\n", pick(true, a, b).id);
    a = make(7);
    (a = b).id = 8;
    printf("%d\n", a.id);
  }
  {
    Logged chosen = make(9).id ? Logged(1) : Logged(2);
    Logged last = (printf("x "), Logged(3));
  }
  printf("\n%d %d %d\n", place(3).is_in_place(), take(place(4)), place(5).value);
  {
    Outer outer;
    Outer copy = outer;
    printf("%d\n", copy.array[1].id);
  }
  {
    Derived d(3), e(7);
    printf("\n");
  }
  for (int i = 0; i < 7; i++) printf("%d\n", jumps(i));
  for (int i = 0; i < 4; i++) printf("%d\n", lazy(i));
  for (Logged i(70); i.id < 73; i.id++) {
    if (i.id == 71) continue;
    printf("%d ", i.id);
  }
  {
    Logged arrays[2][2] = {{Logged(1), Logged(2)}, {Logged(3)}};
    printf("%d\n", arrays[0][1].id);
  }
  Logged* p = new Logged(88);
  delete p;
  printf("%d\n", depth(3));
  return 0;
}
