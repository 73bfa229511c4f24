// What has no name lives to the end of its expression, or as long as the reference that is bound to it.
extern "C" int printf(const char*, ...);

struct Made {
  int n;
  static int count;
  Made() : n(++count) { printf("+%d ", n); }
  Made(int i) : n(i) { printf("+%d ", n); }
  Made(const Made& other) : n(other.n + 100) { printf("%d>%d ", other.n, n); }
  ~Made() { printf("-%d ", n); }
  operator int() const { return n; }
};
int Made::count;
struct Plain {
  int a, b;
  Plain(int i) : a(i), b(i + 1) {}
};
struct Derived : Made {
  Derived(int i) : Made(i) {}
};
struct Holder {
  const Made& made;
  const int& number;
};
int seven() { return 7; }

const int &five = 5, &computed = seven(), &part = Plain(6).b;
const Made &object = Made(50), &chosen = computed ? Made(51) : Made(52), &base = Derived(53);
Holder holder = {Made(54), seven() + 1};

int localStatics() {
  static const Made& made = Made(60);
  static const int& number = seven() + 2;
  return made.n + number;
}

struct Numbered {
  int n;
  Numbered(const Made& made = Made()) : n(made.n) {
    if (n == 14) throw n;
  }
  ~Numbered() { printf("~%d ", n); }
};
struct Array {
  Numbered all[2], last;
};
struct Mixed {
  Made first;
  int number;
  Made last;
};

int mixed(bool takes) {
  Mixed mixed = {Made(1), takes ? Made(2).n : 3, Made(4)};
  int numbers[] = {takes && Made(5).n, takes || Made(6).n};
  return mixed.number + numbers[0] + numbers[1];
}

struct Nested {
  int number;
  Mixed mixed;
};
Nested nested() {
  Nested nested = {1, {Made(8), 2, Made(9)}};
  return nested;
}

Made named(int __result) {
  Made result(__result);
  return __result > 5 ? result : Made(5);
}

int main() {
  printf("\n%d %d %d %d %d %d ", five, computed, part, object.n, chosen.n, base.n);
  printf("%d %d %d\n", holder.made.n, holder.number, localStatics() + localStatics());
  printf("%d %d\n", mixed(true), mixed(false));
  printf("%d\n", named(7).n + named(3).n);
  {
    Holder own = {Made(70), 8};
    const int& number = Made(71).n;
    const Made& made = own.number ? Made(72) : Made(73);
    printf("| %d %d ", own.made.n, own.number);
  }
  printf("\n");
  {
    Made last = nested().mixed.last;
    const Made& first = nested().mixed.first;
    printf("| %d %d ", last.n, first.n);
  }
  printf("\n");
  {
    Numbered two[2];
    Array array = Array();
    Numbered* created = new Numbered[2];
    printf("| ");
    delete[] created;
  }
  printf("\n");
  try {
    Numbered failing[10];
  } catch (int n) {
    printf("caught %d\n", n);
  }
  return 0;
}
