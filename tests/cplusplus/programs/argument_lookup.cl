// Functions that only the arguments of a call bring in, and what keeps them out.
namespace box {
template <class T> struct Of {
  T value;
};
template <class T, int N> struct Row {
  T value;
};
template <template <class> class Holder> struct With {
  int value;
};
}  // namespace box

// A template's call finds what is declared behind it, if its arguments do.
template <class T> int call(T value) { return later(value) + 1; }

// So do these, however the arguments are written, and whatever else has the name of a member.
constant int inner = 1;
template <class T> int call_behind_arrow(T value) { return later(value->inner) + 1; }
template <class T> int call_with_second(T value) {
  T first = {value.i}, second = value;
  return later(second);
}
template <class T> int call_with_reference(T value) {
  T(&values)[1] = *(T(*)[1]) & value;
  return later(values[0]);
}

// Template arguments count as well.
struct View {};
template <class T, class U> int chosen(const U &) { return 1; }
template <class T> int call_with_template_arguments(View v) { return chosen<T>(v) * 10 + chosen<int>(v); }
template <class T> int chosen(const View &) { return 2; }

namespace item {
struct Item {
  int i;
};
struct Holder_of_item {
  Item inner;
  Holder_of_item *operator->() { return this; }
};
struct Derived : Item {};
enum Kind { third = 3 };
template <class T> struct Holder {};

int count(const box::Of<Item> &b) { return b.value.i + 5; }
int count(const box::Of<box::Of<Item *> > &) { return 66; }
int count(const box::Row<Kind, 2> &b) { return b.value + 8; }
int count(const box::With<Holder> &b) { return b.value + 70; }
int second(const Item *items) { return items[1].i; }
int later(Item item) { return item.i * 3; }
int later(Kind) { return 44; }
int choose(Item) { return 5; }
int choose(const Derived &) { return 6; }
}  // namespace item

// Operators come with their operands, whatever operators stand nearer.
struct Plain {
  int a;
};
namespace sums {
struct Sum {
  int a;
};
int operator*(Sum s, int b) { return s.a * b; }
bool operator==(Sum a, Sum b) { return a.a == b.a; }
Sum &operator+=(Sum &s, int b) {
  s.a += b;
  return s;
}
int operator&(Sum s, Plain p) { return s.a + p.a; }
}  // namespace sums

namespace user {
int operator*(Plain, int) { return 1; }
int operators(sums::Sum s) {
  Plain p = {4};
  s += 3;
  return s * 6 + (s == s) + (s & p) + p * 2;
}

int choose(const item::Item &item) { return item.i; }
int nearer(const item::Derived &derived) {
  int choose(const item::Item &item);  // a block's declaration keeps the others out
  return choose(derived);
}
int farther(const item::Derived &derived) {
  using user::choose;  // a using-declaration doesn't
  return choose(derived);
}
}  // namespace user

kernel void run(global int *out) {
  int i = 0;
  item::Item it = {4};
  box::Of<item::Item> of = {it};
  box::Of<box::Of<item::Item *> > nested;
  box::Row<item::Kind, 2> row = {item::third};
  box::With<item::Holder> with = {1};
  out[i++] = count(of);
  out[i++] = count(nested);
  out[i++] = count(row);
  out[i++] = count(with);
  item::Item items[2] = {{1}, {2}};
  out[i++] = second(items);
  out[i++] = call(it) + call(item::third);
  item::Holder_of_item holder = {it};
  out[i++] = call_behind_arrow(holder);
  out[i++] = call_with_second(it);
  out[i++] = call_with_reference(it);
  sums::Sum sum = {2};
  out[i++] = user::operators(sum);
  item::Derived derived;
  derived.i = 9;
  out[i++] = user::nearer(derived);
  out[i++] = user::farther(derived);
  out[i++] = call_with_template_arguments<int>(View());
}
