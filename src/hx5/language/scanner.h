#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "hx5/language/program.h"

namespace hx5 {

// Kinds of tokens. A single character is its own kind.
enum token_kind : int {
  END_OF_INPUT = 0,
  ASSIGNED = 258,
  DECR,
  END,
  ELSE,
  ELSIF,
  EOL,
  FUNCTION,
  FOR,
  IDENT,
  IF,
  IN,
  INCR,
  LABEL,
  OPCODE,
  OPCODE0,
  OPCODEC,
  NUM,
  PARAM,
  PRINT,
  REG,
  REPEAT,
  RETURN,
  RSLICE,
  SHADER,
  SWIZZLE,
  TEMP,
  UNTIL,
  VAR,
  VARIDENT,
  WHILE,
  CMAX,
  CMIN,
  CXOR,
  COR,
  CAND,
  CBXOR,
  CBOR,
  CBAND,
  CSAR,
  CSHR,
  CSHL,
  CDIV,
  CMUL,
  CSUB,
  CADD,
  MAX,
  MIN,
  DXOR,
  DOR,
  DAND,
  NEQ,
  DEQ,
  GEQ,
  LEQ,
  SAR,
  SHR,
  SHL,
  BITS,
  UNDEFINED,
};

// As messages write it.
std::string token_name(int kind);

struct token {
  int kind = END_OF_INPUT;
  tree_kind tree = tree_kind::literal;  // NUM: what the number and the type below stand for
  uint8_t type = 0;
  uint32_t number = 0;     // also the class of an RSLICE, the component of a SWIZZLE
  symbol* name = nullptr;  // of an identifier or opcode
  std::string_view text;
};

// Cuts a text into tokens, the texts that it includes in its middle. What an identifier is depends on what
// has been declared when it is read.
class scanner {
 public:
  scanner(program&, std::string text, const std::string& file);
  scanner(const scanner&) = delete;

  token next();
  // Of the text that is being read.
  hx5_place place() const;
  // Of the line in which the last token stands, for trees.
  uint32_t tree_place();
  // Later names are those of another chip.
  void set_asic(int asic) { asic_ = asic; }

 private:
  struct source {
    std::string text;
    memory_share memory;
    size_t at;
    std::shared_ptr<const std::string> file;
    int line;                     // line ends seen
    bool closes_comments = true;  // not known to lack a comment's end from here on
  };

  char peek(size_t ahead = 0) const;
  bool starts(std::string_view text) const;
  void skip_blanks();
  bool skip_comment();
  token take(int kind, size_t length);
  token component();
  token string();
  token number();
  token word();
  token name(std::string_view);
  bool register_name(std::string_view, token&);
  token operation();
  void include();
  std::string unescape(std::string_view) const;

  program& program_;
  std::deque<source> sources_;
  int asic_;
  bool after_point_ = false;
  bool at_line_end_ = false;
};

}  // namespace hx5
