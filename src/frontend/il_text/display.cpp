// A line has the field's name, and its value from the 26th column on. What a pointer leads to is told by kind
// and address, with a word on what it is.
#include "frontend/il_text/display.h"

#include "frontend/driver/settings.h"
#include "frontend/host/output.h"
#include "frontend/il/record_walk.h"
#include "frontend/il_text/il_text.h"
#include "frontend/types/integers.h"

namespace fe {
namespace {

// Prints IL records to f_debug as a heading followed by labelled fields. The walk hands over one
// record at a time, display writes its heading, and read_fields calls back the overrides of
// a_field_reader, which nearly all end in line. Whether the file scope or a routine is being shown
// is kept in is_file_scope_, which has to be set before a walk starts because it affects how
// references and texts are printed.
constexpr size_t value_column = 25;

std::string text_of_address(const void* address) {
  char text[32];
  std::snprintf(text, sizeof text, "%lx", reinterpret_cast<unsigned long>(address));
  return text;
}

// Quotes and backslashes get a backslash, and what is not printable ASCII becomes three octal
// digits: a newline is \012. The cast keeps negative characters within those three digits.
std::string quoted(std::string_view text) {
  std::string result = "\"";
  for (const char character : text) {
    char octal[8];
    std::snprintf(octal, sizeof octal, "\\%03o", static_cast<unsigned char>(character));
    if (character < ' ' || character > '~')
      result += octal;
    else
      result.append(character == '"' || character == '\\' ? 1 : 0, '\\').push_back(character);
  }
  return result + '"';
}

// What a reference says of a record besides its kind.
struct a_summary {
  // These overloads are chosen by std::visit from the pointer type held in the record.
  std::string operator()(const a_type* type) const { return ": " + form_type(type); }
  std::string operator()(const a_constant* constant) const {
    // A named constant shows its name; otherwise its value is written out.
    return ": " +
           (constant->source_corresp.name ? form_name(constant->source_corresp) : form_constant(*constant));
  }
  std::string operator()(const a_label* label) const { return named("label ", label->source_corresp); }
  std::string operator()(const a_variable* variable) const { return named("", variable->source_corresp); }
  std::string operator()(const a_field* field) const { return named("", field->source_corresp); }
  std::string operator()(const a_routine* routine) const { return named("", routine->source_corresp); }
  std::string operator()(const an_il_template_parameter* parameter) const {
    return named("", parameter->source_corresp);
  }
  std::string operator()(const a_namespace* name_space) const {
    return named("", name_space->source_corresp);
  }
  std::string operator()(const a_base_class* base) const {
    return ": " + form_type(base->type) + " (in " + form_type(base->derived_class) + ")";
  }
  std::string operator()(const a_source_file* file) const {
    return ": " + (file->file_name ? quoted(file->file_name) : "NULL");
  }
  // Takes the record types without an overload of their own, since an exact pointer type is
  // preferred to the conversion to void.
  std::string operator()(const void*) const { return ""; }

 private:
  static std::string named(const char* what, const a_source_correspondence& entity) {
    // An entity without a name adds nothing, leaving the kind and address to identify it.
    return entity.name ? std::string(": ") + what + form_name(entity) : "";
  }
};

// Both a driver of the walk and the receiver of the fields it finds: display passes the object
// itself to read_fields.
class an_il_display final : public a_field_reader {
 public:
  void display_file_scope() {
    f_debug->write("\n\nIntermediate language for memory region 1 (file scope):\n");
    is_file_scope_ = true;
    display_header();
    walk_.walk_file_scope_il([this](const a_record& record) { display(record); });
  }

  void display_body(const a_routine& routine) {
    const char* name = routine.source_corresp.name;
    // The routine must have a scope, as it is dereferenced here for the region number.
    f_debug->print("\n\nIntermediate language for memory region %ld (function \"%s\"):\n",
                   long{region_number(*routine.assoc_scope)}, name ? name : "<unnamed>");
    // Reset here, or references to local records would be reported as errors after a file scope
    // was shown with the same object.
    is_file_scope_ = false;
    walk_.walk_routine_scope_il(routine, [this](const a_record& record) { display(record); });
  }

 private:
  void display_header() {
    f_debug->write("\nil_header:\n");
    reference("primary_source_file", il_header.primary_source_file);
    reference("primary_scope", il_header.primary_scope);
    reference("main_routine", il_header.main_routine);
    flag("short_enums", il_header.short_enums);
    flag("default_nocommon", il_header.default_nocommon);
    flag("prototype_instantiations_in_il", settings.prototype_instantiations_in_il);
    flag("il_has_all_prototype_instantiations",
         settings.prototype_instantiations_in_il && settings.nonclass_prototype_instantiations);
  }

  void display(const a_record& record) {
    f_debug->write('\n' + region_of(record) + name_and_address(record) + '\n');
    read_fields(record, *this);
  }

  // Asks about the record itself, not the scope on display, because a routine's body also refers
  // to file-scope records.
  std::string region_of(const a_record& record) const {
    return walk_.is_in_file_scope(record) ? "file-scope " : "func-scope ";
  }
  static std::string name_and_address(const a_record& record) {
    return std::string(record_kind_name(record)) + '@' + text_of_address(address_of(record));
  }

  static void line(std::string label, const std::string& value) {
    label += ':';
    // The colon counts towards the width: "size:" is padded with 20 blanks, while a name of 24
    // characters or more puts its value on the next line, in the same column.
    if (label.size() < value_column)
      label.resize(value_column, ' ');
    else
      label += '\n' + std::string(value_column, ' ');
    f_debug->write(label + value + '\n');
  }

  void heading(const char* name) override { f_debug->write(std::string(name) + ":\n"); }
  void flag(const char* name, bool value) override { line(name, value ? "TRUE" : "FALSE"); }
  void number(const char* name, uint64_t value) override { line(name, std::to_string(value)); }
  void signed_number(const char* name, int64_t value) override { line(name, std::to_string(value)); }
  void word(const char* name, std::string_view enumerator) override { line(name, std::string(enumerator)); }
  void qualifiers(const char* name, a_type_qualifier_set set) override {
    line(name, form_type_qualifier(set));
  }
  void value(const char* name, const a_constant& constant) override {
    // An integer is given as a bare number, without the casts, suffixes and names that
    // form_constant would add.
    line(name, constant.kind == ck_integer ? str_for_integer_constant(constant) : form_constant(constant));
  }

  void text(const char* name, const char* kind, std::string_view text) override {
    // A text is not a record the walk could be asked about, so its region is taken from the scope
    // on display.
    line(name, (is_file_scope_ ? "file-scope " : "func-scope ") + std::string(kind) + '@' +
                   text_of_address(text.data()) + ": " + quoted(text));
  }

  void position(const char* name, a_source_position position) override {
    // A position with both parts zero prints nothing; otherwise both are printed, even if one is
    // zero.
    if (!position.seq && !position.column) return;
    number((std::string(name) + ".seq").c_str(), position.seq);
    number((std::string(name) + ".column").c_str(), position.column);
  }

  void reference(const char* name, const a_record& record) override {
    if (!address_of(record)) return line(name, "NULL");
    // File-scope IL is expected to refer to file-scope records alone. A reference that breaks this
    // is marked and shown by address only, without looking into the record.
    if (is_file_scope_ && !walk_.is_in_file_scope(record))
      return line(name, "**NON FILE SCOPE PTR** (" + text_of_address(address_of(record)) + ')');
    line(name, region_of(record) + name_and_address(record) + std::visit(a_summary(), record));
  }

  // Runs the walks and also answers which region a record belongs to.
  an_il_record_walk walk_;
  bool is_file_scope_ = false;
};

}  // namespace

void disp_file_scope_il() { an_il_display().display_file_scope(); }

void disp_routine_scope_il(const a_routine& routine) { an_il_display().display_body(routine); }

void dump_il() {
  // One display serves all the bodies in turn. Routines without a scope are skipped, as
  // display_body needs one.
  an_il_display display;
  for (const a_routine* routine : each(il_header.primary_scope->routines))
    if (routine->assoc_scope) display.display_body(*routine);
}

}  // namespace fe
