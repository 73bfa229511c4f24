#pragma once
#include <cassert>
#include <cstdint>

namespace sc {

template <class T>
class DList;

// What links an object into a DList: instructions, blocks and regions derive from it. An object is in one
// list at a time. A copy of it is in none.
class DListNode {
 public:
  DListNode() = default;
  DListNode(const DListNode&) {}
  DListNode& operator=(const DListNode&) { return *this; }

  bool IsLinked() const { return prev_ != nullptr; }

  void InsertBefore(DListNode* position) {
    assert(!IsLinked() && position->IsLinked());
    prev_ = position->prev_;
    next_ = position;
    prev_->next_ = this;
    position->prev_ = this;
  }
  void InsertAfter(DListNode* position) { InsertBefore(position->next_); }

  // Moves this node and those up to `last` behind another one, in this list or any other.
  void MoveSubList(DListNode* last, DListNode* target) {
    assert(IsLinked() && last->IsLinked() && target->IsLinked());
    prev_->next_ = last->next_;
    last->next_->prev_ = prev_;
    last->next_ = target->next_;
    last->next_->prev_ = last;
    prev_ = target;
    target->next_ = this;
  }

  // The node still knows its old successor, so that a walk which stands on it can go on.
  void Remove() {
    assert(IsLinked());
    prev_->next_ = next_;
    next_->prev_ = prev_;
    prev_ = nullptr;
  }

 protected:
  // Neighbours, null at the ends of the list.
  DListNode* NextNode() const { return next_ && next_->next_ ? next_ : nullptr; }
  DListNode* PrevNode() const { return prev_ && prev_->prev_ ? prev_ : nullptr; }

 private:
  template <class T>
  friend class DList;

  DListNode* prev_ = nullptr;  // null: in no list, or the head sentinel
  DListNode* next_ = nullptr;  // null: never linked, or the tail sentinel
};

// A doubly linked list of objects that derive from DListNode. It owns nothing.
//
//   for (SCInst* inst : block->insts) ...
//
// A walk visits what followed a node when the walk came to it. Meanwhile nodes may be inserted anywhere (they
// aren't visited), the current one may be removed or moved to another list, and later ones may be removed.
// Write `for (SCInst* i = block->insts.First(); i; i = i->Next())` to visit inserted nodes, too.
template <class T>
class DList {
 public:
  DList() { Release(); }
  DList(const DList&) = delete;
  DList& operator=(const DList&) = delete;

  bool IsEmpty() const { return head_.next_ == &tail_; }
  bool HasOneNode() const { return !IsEmpty() && head_.next_->next_ == &tail_; }
  bool HasMoreThanTwoNodes() const {
    return !IsEmpty() && !HasOneNode() && head_.next_->next_->next_ != &tail_;
  }
  uint32_t TraverseAllToCount() const {
    uint32_t count = 0;
    for (const DListNode* node = head_.next_; node != &tail_; node = node->next_) ++count;
    return count;
  }

  T* First() const { return IsEmpty() ? nullptr : static_cast<T*>(head_.next_); }
  T* Last() const { return IsEmpty() ? nullptr : static_cast<T*>(tail_.prev_); }

  // Blocks have other functions of these names.
  void Append(T* node) { node->DListNode::InsertBefore(&tail_); }
  void Insert(T* node) { node->DListNode::InsertAfter(&head_); }

  // Takes all of the other list's nodes, in order, behind this list's own.
  void Concat(DList& other) {
    if (other.IsEmpty()) return;
    tail_.prev_->next_ = other.head_.next_;
    other.head_.next_->prev_ = tail_.prev_;
    tail_.prev_ = other.tail_.prev_;
    tail_.prev_->next_ = &tail_;
    other.Release();
  }
  // Forgets the nodes without touching them.
  void Release() {
    head_.next_ = &tail_;
    tail_.prev_ = &head_;
  }

  struct End {};
  class Iterator {
   public:
    explicit Iterator(DListNode* node) : node_(node), next_(node->next_) {}
    T* operator*() const { return static_cast<T*>(node_); }
    Iterator& operator++() {
      node_ = next_;
      while (!node_->IsLinked()) node_ = node_->next_;
      next_ = node_->next_;
      return *this;
    }
    bool operator!=(End) const { return next_ != nullptr; }

   private:
    DListNode* node_;
    DListNode* next_;
  };
  class ReverseIterator {
   public:
    explicit ReverseIterator(DListNode* node) : node_(node), prev_(node->prev_) {}
    T* operator*() const { return static_cast<T*>(node_); }
    ReverseIterator& operator++() {
      node_ = prev_;
      prev_ = node_->prev_;
      return *this;
    }
    bool operator!=(End) const { return prev_ != nullptr; }

   private:
    DListNode* node_;
    DListNode* prev_;
  };
  struct ReverseRange {
    DListNode* last;
    ReverseIterator begin() const { return ReverseIterator(last); }
    End end() const { return {}; }
  };

  Iterator begin() const { return Iterator(head_.next_); }
  End end() const { return {}; }
  // From the last node to the first. Only the current node may be removed meanwhile.
  ReverseRange Reversed() const { return {tail_.prev_}; }

 private:
  DListNode head_;
  DListNode tail_;
};

}  // namespace sc
