// The orders and scopes of atomic operations. The chip has a name for each pair, so a call chooses among
// them; with constant arguments one is left after inlining.
#pragma once

#include "types.h"

enum { RELAXED, ACQUIRE, RELEASE, ACQ_REL, SEQ_CST };
enum { SCOPE_WORK_GROUP, SCOPE_DEVICE, SCOPE_ALL_SVM_DEVICES, SCOPE_SUB_GROUP };

// `stem` is the chip's name without order and scope; `parameters` and `arguments` stand in parentheses.
#define DECLARE_SCOPES(Result, stem, order, parameters)                           \
  Result JOIN3(stem, order, _wg) parameters, JOIN3(stem, order, _cmp) parameters, \
      JOIN3(stem, order, _sys) parameters;

#define IN_SCOPE(scope, stem, order, arguments)                            \
  ((scope) == SCOPE_DEVICE            ? JOIN3(stem, order, _cmp) arguments \
   : (scope) == SCOPE_ALL_SVM_DEVICES ? JOIN3(stem, order, _sys) arguments \
                                      : JOIN3(stem, order, _wg) arguments)

// An operation that only reads or only writes has one order between the weakest and the strongest.
#define DECLARE_ONE_WAY(Result, stem, middle, parameters) \
  DECLARE_SCOPES(Result, stem, _rlx, parameters)          \
  DECLARE_SCOPES(Result, stem, middle, parameters)        \
  DECLARE_SCOPES(Result, stem, _sc, parameters)

#define ONE_WAY(order, scope, stem, middle, arguments)           \
  ((order) == RELAXED   ? IN_SCOPE(scope, stem, _rlx, arguments) \
   : (order) == SEQ_CST ? IN_SCOPE(scope, stem, _sc, arguments)  \
                        : IN_SCOPE(scope, stem, middle, arguments))

#define DECLARE_ORDERING(Result, stem, parameters) \
  DECLARE_SCOPES(Result, stem, _acq, parameters)   \
  DECLARE_SCOPES(Result, stem, _rel, parameters)   \
  DECLARE_SCOPES(Result, stem, _ar, parameters)    \
  DECLARE_SCOPES(Result, stem, _sc, parameters)

// Every order but the relaxed one.
#define ORDERING(order, scope, stem, arguments)                  \
  ((order) == ACQUIRE   ? IN_SCOPE(scope, stem, _acq, arguments) \
   : (order) == RELEASE ? IN_SCOPE(scope, stem, _rel, arguments) \
   : (order) == ACQ_REL ? IN_SCOPE(scope, stem, _ar, arguments)  \
                        : IN_SCOPE(scope, stem, _sc, arguments))

#define DECLARE_BOTH_WAYS(Result, stem, parameters) \
  DECLARE_SCOPES(Result, stem, _rlx, parameters) DECLARE_ORDERING(Result, stem, parameters)

#define BOTH_WAYS(order, scope, stem, arguments) \
  ((order) == RELAXED ? IN_SCOPE(scope, stem, _rlx, arguments) : ORDERING(order, scope, stem, arguments))
