// Calls through interfaces. A function table has a function for each place from which its objects are called;
// an interface has a table for each kind of object. The client says in a buffer of which kind each object is.
#include "ilc/il2ir/translator.h"

namespace ilc::il2ir {

using namespace kivil;

namespace {

void DeclareFunction(Translator&, const Statement&) {}

void DeclareTable(Translator& t, const Statement& statement) {
  t.functionTables[statement.control()] = statement.values;
}

void DeclareInterface(Translator& t, const Statement& statement) {
  constexpr size_t kSizes = 2;  // how many objects and places there are
  t.interfaces[statement.field(16, 13)].assign(statement.values.begin() + kSizes, statement.values.end());
}

const std::vector<uint32_t>& Find(Translator& t, const Translator::Lists& lists, uint32_t number) {
  const auto found = lists.find(number);
  if (found == lists.end())
    t.Fail(sc::SCERR_BAD_PROGRAM, "an interface or its function table isn't declared");
  return found->second;
}

// The number of the object's table.
Value TableOf(Translator& t, const Value& object) {
  constexpr int kWordsLog2 = 2, kWordBytes = 4;  // of an element
  if (t.cfg->buffers.functions < 0)
    t.Fail(sc::SCERR_BAD_PROGRAM, "the client has no buffer that tells the functions of objects");
  const Value word = t.emit.Emit(IrAddInt, {object, t.cfg->buffers.functionsOffset / kWordBytes}).Channel(0);
  const Value element = t.LoadConstant(t.cfg->buffers.functions, t.emit.Emit(IrLshrInt, {word, kWordsLog2}));
  const Value channel = t.emit.Emit(IrAndInt, {word, 3}).Channel(0);
  Value table = element.Channel(0);
  for (int c = 1; c < 4; ++c) {
    const Value isElsewhere = t.emit.Emit(IrXorInt, {channel, c}).Channel(0);
    table = t.emit.Emit(IrCndEInt, {isElsewhere, element.Channel(c), table}).Channel(0);
  }
  return table;
}

// One of the functions that the place may call. The last one needs no test.
void CallInterface(Translator& t, const Statement& statement) {
  const uint32_t place = statement.values[0];
  const std::vector<uint32_t>& tables = Find(t, t.interfaces, statement.control());
  if (tables.empty()) t.Fail(sc::SCERR_BAD_PROGRAM, "an interface has no function tables");
  const Value object =
      t.emit.Emit(IrAddInt, {t.Read(statement, 0).Channel(0), static_cast<int32_t>(statement.control())});
  t.flow.OpenSwitch(TableOf(t, object.Channel(0)));
  for (size_t i = 0; i < tables.size(); ++i) {
    const std::vector<uint32_t>& functions = Find(t, t.functionTables, tables[i]);
    if (place >= functions.size())
      t.Fail(sc::SCERR_BAD_PROGRAM, "a function table has no function for a call");
    if (!t.program.hasFunction(functions[place]))
      t.cfg->compiler->Error(sc::SCERR_UNDEFINED_LABEL, static_cast<int32_t>(functions[place]));
    const bool isLast = i + 1 == tables.size();
    if (!isLast) t.flow.OpenCase(static_cast<int32_t>(tables[i]));
    t.flow.Call(functions[place]);
    if (!isLast) t.flow.EndCase();
  }
  t.flow.CloseSwitch();
}

constexpr Handler kRows[] = {
    {il_dcl_function_body, DeclareFunction},
    {il_dcl_function_table, DeclareTable},
    {il_dcl_interface_ptr, DeclareInterface},
    {il_fcall, CallInterface},
};

}  // namespace

const Handlers kInterfaceHandlers = kRows;

}  // namespace ilc::il2ir
