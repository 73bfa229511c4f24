// Memory goes back to the function that the whole object's class has for it, whatever pointer leads there.
extern "C" int printf(const char*, ...);
extern "C" void* malloc(unsigned long);
extern "C" void free(void*);

void* operator new(unsigned long size) { return malloc(size); }
void operator delete(void* memory) {
  printf("global ");
  free(memory);
}

struct Sized {
  int a[3];
  virtual ~Sized() { printf("~Sized "); }
  void* operator new(unsigned long size) { return malloc(size); }
  void operator delete(void* memory, unsigned long size) {
    printf("%d ", int(size / sizeof(Sized)));
    free(memory);
  }
};
struct Larger : Sized {
  int b[40];
  ~Larger() { printf("~Larger "); }
};
struct Own : Sized {
  void* operator new(unsigned long size) { return malloc(size); }
  void operator delete(void* memory) {
    printf("own ");
    free(memory);
  }
};
struct Left {
  int l;
  virtual ~Left() {}
};
struct Right {
  int r;
  virtual ~Right() {}
};
struct Both : Left, virtual Right {
  ~Both() { printf("~Both "); }
};

struct Counted {
  static int made, living;
  int n;
  Counted() : n(++made) {
    if (n == 4) throw n;
    ++living;
  }
  ~Counted() {
    --living;
    printf("-%d ", n);
  }
};
int Counted::made, Counted::living;
struct Aligned {
  double d[2];
  Counted c;
};
struct Plain {
  int n;
  Plain(int i) {
    if (i) throw i;
  }
  void* operator new(unsigned long size) { return malloc(size); }
  void operator delete(void* memory, unsigned long size) {
    printf("plain%d ", int(size / sizeof(Plain)));
    free(memory);
  }
};

int main() {
  Sized* sized[] = {new Sized, new Larger, new Own};
  for (int i = 0; i < 3; ++i) delete sized[i];
  Right* right = new Both;
  delete right;
  Left* left = new Both;
  ::delete left;

  try {
    new Counted[6];
  } catch (int i) {
    printf("thrown %d living %d ", i, Counted::living);
  }
  int count = 3;
  const Aligned* aligned = new Aligned[count];
  printf("living %d ", Counted::living);
  delete[] aligned;
  typedef Counted Pair[2];
  Counted* pair = new Pair;
  delete[] pair;
  Counted(*pairs)[2] = new Counted[2][2];
  delete[] pairs;
  delete[] new Counted[0];
  pair = 0;
  delete[] pair;
  printf("living %d ", Counted::living);

  delete new Plain(0);
  try {
    new Plain(7);
  } catch (int i) {
    printf("thrown %d ", i);
  }
  return 0;
}
