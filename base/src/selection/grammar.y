/* The grammar of selections. What its actions do stands in grammar_actions.cpp. */

%require "3.6"
%define api.pure full
%define api.value.type {kx::ksiSelector*}
%define api.token.prefix {GRAMMAR_}
%param {kx::ksiSelection& s}

/* Both are settled by shifting:
   - "(" and a sum at the start of a condition: the ")" closes an arithmetic parenthesis;
   - a sum and "=" or "<>": a "(" opens a condition. So a = (b + 1) * 2 is a syntax error. */
%expect 2

%code requires {
#include "base/src/selection/grammar_actions.h"
#include "base/src/selection/lexer.h"
}

%code {
using namespace kx;

/* An action that gives no node has refused the text. */
#define NEED(node) if (!(node)) YYABORT

#define yylex ksiLex

static_assert(+GRAMMAR_TOK_ERROR == +TOK_ERROR && +GRAMMAR_TOK_STRING_LITERAL == +TOK_STRING_LITERAL);
}

%token TOK_ERROR 258
%token TOK_AND 259 TOK_BETWEEN 260 TOK_NOT_BETWEEN 261 TOK_ESCAPE 262 TOK_IN 263 TOK_IS 264 TOK_LIKE 265
%token TOK_NOT 266 TOK_OR 267
%token TOK_FALSE 268 TOK_NULL 269 TOK_TRUE 270
%token TOK_COMMA 271 TOK_LPAREN 272 TOK_RPAREN 273
%token TOK_LT 274 TOK_GT 275 TOK_LE 276 TOK_GE 277 TOK_NE 278 TOK_EQ 279
%token TOK_PLUS 280 TOK_MINUS 281 TOK_TIMES 282 TOK_DIV 283
%token TOK_IDENTIFIER 284 TOK_QUOTED_IDENTIFIER 285 TOK_INTEGER_LITERAL 286 TOK_FLOATING_POINT_LITERAL 287
%token TOK_STRING_LITERAL 288

%%

selection_string
  : or_condition                                { setRoot(s, $1); }
  ;

or_condition
  : and_condition TOK_OR or_condition           { NEED($$ = makeOr(s, $1, $3)); }
  | and_condition
  ;

and_condition
  : not_condition TOK_AND and_condition         { NEED($$ = makeAnd(s, $1, $3)); }
  | not_condition
  ;

not_condition
  : TOK_NOT predicate                           { NEED($$ = makeNot(s, $2)); }
  | predicate
  ;

predicate
  : comparison
  | null_predicate
  | between_predicate
  | like_predicate
  | in_predicate
  | boolean_primary
  | arithmetic_expression
  ;

like_predicate
  : identifier TOK_LIKE TOK_STRING_LITERAL
      { NEED($$ = makeLike(s, $1, Sense::plain, $3, nullptr)); }
  | identifier TOK_LIKE TOK_STRING_LITERAL TOK_ESCAPE TOK_STRING_LITERAL
      { NEED($$ = makeLike(s, $1, Sense::plain, $3, $5)); }
  | identifier TOK_NOT TOK_LIKE TOK_STRING_LITERAL
      { NEED($$ = makeLike(s, $1, Sense::negated, $4, nullptr)); }
  | identifier TOK_NOT TOK_LIKE TOK_STRING_LITERAL TOK_ESCAPE TOK_STRING_LITERAL
      { NEED($$ = makeLike(s, $1, Sense::negated, $4, $6)); }
  ;

null_predicate
  : identifier TOK_IS TOK_NULL                  { NEED($$ = makeIsNull(s, $1, Sense::plain)); }
  | identifier TOK_IS TOK_NOT TOK_NULL          { NEED($$ = makeIsNull(s, $1, Sense::negated)); }
  ;

between_predicate
  : arithmetic_expression TOK_BETWEEN arithmetic_expression TOK_AND arithmetic_expression
      { NEED($$ = makeBetween(s, $1, Sense::plain, $3, $5)); }
  | arithmetic_expression TOK_NOT_BETWEEN arithmetic_expression TOK_AND arithmetic_expression
      { NEED($$ = makeBetween(s, $1, Sense::negated, $3, $5)); }
  ;

comparison
  : boolean_primary equality_operator boolean_primary
      { NEED($$ = compareConditions(s, $1, $2, $3)); }
  | boolean_primary equality_operator arithmetic_expression
      { NEED($$ = compareConditions(s, $1, $2, $3)); }
  | arithmetic_expression equality_operator boolean_primary
      { NEED($$ = compareConditions(s, $1, $2, $3)); }
  | arithmetic_expression equality_operator TOK_QUOTED_IDENTIFIER
      { NEED($$ = compare(s, $1, $2, $3)); }
  | TOK_QUOTED_IDENTIFIER equality_operator arithmetic_expression
      { NEED($$ = compare(s, $1, $2, $3)); }
  | TOK_QUOTED_IDENTIFIER equality_operator TOK_QUOTED_IDENTIFIER
      { NEED($$ = compare(s, $1, $2, $3)); }
  | TOK_STRING_LITERAL string_comparison_operator TOK_STRING_LITERAL
      { NEED($$ = compare(s, $1, $2, $3)); }
  | TOK_STRING_LITERAL string_comparison_operator arithmetic_expression
      { NEED($$ = compareWithString(s, $1, $2, $3)); }
  | arithmetic_expression string_comparison_operator TOK_STRING_LITERAL
      { NEED($$ = compareWithString(s, $1, $2, $3)); }
  | arithmetic_expression numeric_comparison_operator arithmetic_expression
      { NEED($$ = compareNumbers(s, $1, $2, $3)); }
  ;

equality_operator
  : TOK_EQ                                      { NEED($$ = makeComparison(s, OP_EQ)); }
  | TOK_NE                                      { NEED($$ = makeComparison(s, OP_NE)); }
  ;

numeric_comparison_operator
  : equality_operator
  | TOK_LT                                      { NEED($$ = makeComparison(s, OP_LT)); }
  | TOK_GT                                      { NEED($$ = makeComparison(s, OP_GT)); }
  | TOK_LE                                      { NEED($$ = makeComparison(s, OP_LE)); }
  | TOK_GE                                      { NEED($$ = makeComparison(s, OP_GE)); }
  ;

string_comparison_operator
  : equality_operator
  | TOK_LT                                      { NEED($$ = makeStringOrdering(s, OP_LT)); }
  | TOK_GT                                      { NEED($$ = makeStringOrdering(s, OP_GT)); }
  | TOK_LE                                      { NEED($$ = makeStringOrdering(s, OP_LE)); }
  | TOK_GE                                      { NEED($$ = makeStringOrdering(s, OP_GE)); }
  ;

boolean_primary
  : TOK_TRUE                                    { NEED($$ = ksiNewBoolLiteral(s, Truth::yes)); }
  | TOK_FALSE                                   { NEED($$ = ksiNewBoolLiteral(s, Truth::no)); }
  | TOK_LPAREN or_condition TOK_RPAREN          { $$ = $2; }
  ;

in_predicate
  : identifier TOK_IN in_list                   { NEED($$ = makeIn(s, $1, Sense::plain, $3)); }
  | identifier TOK_NOT TOK_IN in_list           { NEED($$ = makeIn(s, $1, Sense::negated, $4)); }
  ;

in_list
  : TOK_LPAREN string_list TOK_RPAREN           { $$ = $2; }
  ;

string_list
  : TOK_STRING_LITERAL TOK_COMMA string_list    { $$ = chain($1, $3); }
  | TOK_STRING_LITERAL
  ;

arithmetic_expression
  : term
  | arithmetic_expression TOK_PLUS term         { NEED($$ = makeArithmetic(s, $1, OP_PLUS, $3)); }
  | arithmetic_expression TOK_MINUS term        { NEED($$ = makeArithmetic(s, $1, OP_MINUS, $3)); }
  ;

term
  : factor
  | term TOK_TIMES factor                       { NEED($$ = makeArithmetic(s, $1, OP_TIMES, $3)); }
  | term TOK_DIV factor                         { NEED($$ = makeArithmetic(s, $1, OP_DIV, $3)); }
  ;

factor
  : signed_operand
  | signed_literal
  ;

/* A run of signs is counted, not built. */

signed_literal
  : positive_literal                            { NEED($$ = ksiConvertNumericLiteral($1, Sense::plain)); }
  | negative_literal                            { NEED($$ = ksiConvertNumericLiteral($1, Sense::negated)); }
  ;

negative_literal
  : TOK_MINUS positive_literal                  { $$ = $2; }
  | TOK_PLUS negative_literal                   { $$ = $2; }
  ;

positive_literal
  : unsigned_literal
  | TOK_PLUS positive_literal                   { $$ = $2; }
  | TOK_MINUS negative_literal                  { $$ = $2; }
  ;

unsigned_literal
  : TOK_INTEGER_LITERAL
  | TOK_FLOATING_POINT_LITERAL
  ;

signed_operand
  : positive_operand
  | negative_operand                            { NEED($$ = makeNegation(s, $1)); }
  ;

positive_operand
  : identifier
  | TOK_PLUS positive_operand                   { $$ = $2; }
  | TOK_MINUS negative_operand                  { $$ = $2; }
  | TOK_LPAREN arithmetic_expression TOK_RPAREN { $$ = parenthesised(s, $2); }
  ;

negative_operand
  : TOK_MINUS positive_operand                  { $$ = $2; }
  | TOK_PLUS negative_operand                   { $$ = $2; }
  ;

identifier
  : TOK_IDENTIFIER
  | TOK_ERROR                                   { YYABORT; }
  ;
