// What classes declare, and who may use it. A body sees members that come later.
class Account {
  int balance_;
  typedef int amount;
  enum { fee = 3 };
  static amount charged(amount a) { return a - fee; }

 public:
  struct Log {
    int count;
    void add(int n) { count += n * fee; }
  };
  Log log;

  void open(int balance) {
    balance_ = charged(balance);
    log.count = 0;
  }
  void deposit(amount a = standard()) {
    balance_ += a;
    note(1);
  }
  void note(int n) { log.add(n); }
  static int standard() { return 50; }
  int balance() const;

  friend int difference(Account a, Account b) { return a.balance_ - b.balance_; }
  friend class Auditor;
  friend void seize(Account* a, int part);
};

int difference(Account a, Account b);
int Account::balance() const { return this->balance_; }
void seize(Account* a, int part) { a->balance_ /= part; }

class Auditor {
 public:
  int total;
  void visit(Account a) { total += a.balance_ + Account::fee; }
};

struct Vector {
  int x, y;
  Vector operator+(Vector o) const {
    Vector r = {x + o.x, y + o.y};
    return r;
  }
  int operator[](int i) const { return i ? y : x; }
  int operator()(int a, int b) { return a * x + b * y; }
};
Vector operator*(Vector v, int n) {
  v.x *= n;
  v.y *= n;
  return v;
}

struct Chosen {
  int v;
  int by_object() { return v + 1; }
  int by_object() const { return v + 2; }
};
struct Named {
  int length_behind_parameters() const {
    int end = 0, n = 0;
    for (; __PRETTY_FUNCTION__[n]; ++n)
      if (__PRETTY_FUNCTION__[n] == ')') end = n;
    return n - end;
  }
};
// Whoever assigns one, assigns each of its cells.
struct Cell {
  int v, writes;
  Cell& operator=(const Cell& other) {
    v = other.v;
    ++writes;
    return *this;
  }
};
struct Board {
  Cell cells[2][2];
  int turn;
};
int by_reference(const int& a = 5, int b = 6) { return a * 10 + b; }

int with_local_class(int a) {
  enum { factor = 4 };
  struct Local {
    int v;
    int scaled() { return v * factor + more(); }
    int more() { return v + 1; }
  };
  Local l = {a};
  return l.scaled();
}

kernel void run(global int* out) {
  Account a, b;
  a.open(100);
  b.open(10);
  a.deposit();
  a.deposit(7);
  Account* p = &b;
  p->deposit(Account::standard() / 2);
  out[0] = a.balance();
  out[1] = p->balance();
  out[2] = difference(a, b);
  seize(&a, 2);
  Auditor auditor;
  auditor.total = 0;
  auditor.visit(a);
  auditor.visit(b);
  out[3] = auditor.total;
  out[4] = a.log.count;
  Vector v = {1, 2};
  v = operator*(v.operator+(v), 3);
  out[5] = v.operator()(1, 10) + v.operator[](1);
  out[6] = with_local_class(5);

  Chosen changing = {10};
  const Chosen fixed = {20};
  out[8] = changing.by_object() * 100 + fixed.by_object();
  out[9] = by_reference() + by_reference(1) + by_reference(1, 2);

  // The same functions on an object in another address space.
  global Account* g = (global Account*)(out + 16);
  g->open(20);
  g->deposit(5);
  out[7] = g->balance();

  Named named;
  out[10] = named.length_behind_parameters();
  Board board = {{{{1, 0}, {2, 0}}, {{3, 0}, {4, 0}}}, 5}, next = {};
  next = board;
  next = next;
  out[11] = next.cells[0][0].v * 1000 + next.cells[1][0].v * 100 + next.cells[1][1].writes * 10 + next.turn;
}
