// What the rules of grammar.y do. A function that gives null refuses the text. None throws: the generated
// parser would not free its stacks.
#pragma once

#include "base/src/selection/selection_record.h"

// 0 when the text was accepted and the selection has its root.
int yyparse(kx::ksiSelection& s);

namespace kx {

void yyerror(const ksiSelection& s, const char* message) noexcept;

enum class Sense { plain, negated };

void setRoot(ksiSelection& s, ksiSelector* root) noexcept;

ksiSelector* makeOr(ksiSelection& s, ksiSelector* left, ksiSelector* right) noexcept;
ksiSelector* makeAnd(ksiSelection& s, ksiSelector* left, ksiSelector* right) noexcept;
ksiSelector* makeNot(ksiSelection& s, ksiSelector* condition) noexcept;
ksiSelector* ksiNewBoolLiteral(ksiSelection& s, Truth truth) noexcept;

ksiSelector* makeLike(ksiSelection& s, ksiSelector* identifier, Sense sense, ksiSelector* pattern,
                      ksiSelector* escape) noexcept;
ksiSelector* makeIsNull(ksiSelection& s, ksiSelector* identifier, Sense sense) noexcept;
ksiSelector* makeBetween(ksiSelection& s, ksiSelector* tested, Sense sense, ksiSelector* lower,
                         ksiSelector* upper) noexcept;
ksiSelector* makeIn(ksiSelection& s, ksiSelector* identifier, Sense sense, ksiSelector* list) noexcept;
ksiSelector* chain(ksiSelector* first, ksiSelector* rest) noexcept;

// A comparison is made when its operator is read, and gets its operands later.
ksiSelector* makeComparison(ksiSelection& s, Operator op) noexcept;
ksiSelector* makeStringOrdering(ksiSelection& s, Operator op) noexcept;
ksiSelector* compare(ksiSelection& s, ksiSelector* left, ksiSelector* comparison,
                     ksiSelector* right) noexcept;
ksiSelector* compareConditions(ksiSelection& s, ksiSelector* left, ksiSelector* comparison,
                               ksiSelector* right) noexcept;
ksiSelector* compareWithString(ksiSelection& s, ksiSelector* left, ksiSelector* comparison,
                               ksiSelector* right) noexcept;
ksiSelector* compareNumbers(ksiSelection& s, ksiSelector* left, ksiSelector* comparison,
                            ksiSelector* right) noexcept;

ksiSelector* makeArithmetic(ksiSelection& s, ksiSelector* left, Operator op, ksiSelector* right) noexcept;
ksiSelector* makeNegation(ksiSelection& s, ksiSelector* operand) noexcept;
ksiSelector* parenthesised(ksiSelection& s, ksiSelector* sum) noexcept;
ksiSelector* ksiConvertNumericLiteral(ksiSelector* literal, Sense sense) noexcept;

}  // namespace kx
