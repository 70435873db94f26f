// Cuts the text of a selection into tokens, and makes the leaves of its tree.
#pragma once

#include "base/src/selection/selection_record.h"

namespace kx {

// grammar.y has the same numbers.
enum Token : int {
  tokenEnd = 0,
  tokenInternalFailure = 1,
  TOK_ERROR = 258,
  TOK_AND,
  TOK_BETWEEN,
  TOK_NOT_BETWEEN,
  TOK_ESCAPE,
  TOK_IN,
  TOK_IS,
  TOK_LIKE,
  TOK_NOT,
  TOK_OR,
  TOK_FALSE,
  TOK_NULL,
  TOK_TRUE,
  TOK_COMMA,
  TOK_LPAREN,
  TOK_RPAREN,
  TOK_LT,
  TOK_GT,
  TOK_LE,
  TOK_GE,
  TOK_NE,
  TOK_EQ,
  TOK_PLUS,
  TOK_MINUS,
  TOK_TIMES,
  TOK_DIV,
  TOK_IDENTIFIER,
  TOK_QUOTED_IDENTIFIER,  // a byte string
  TOK_INTEGER_LITERAL,
  TOK_FLOATING_POINT_LITERAL,
  TOK_STRING_LITERAL,
};

// The next token, by the engine that the selection's encoding names. *value is the leaf of a name or a
// literal, else null. After TOK_ERROR the text is at its end.
Token ksiLex(ksiSelector** value, ksiSelection& selection) noexcept;

}  // namespace kx
