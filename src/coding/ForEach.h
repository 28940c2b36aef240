#pragma once
// CODING_FOR_EACH(macro, context, a, b, …) is macro(context, a) macro(context, b) …, for up to 340 entries.

#define CODING_PARENTHESES ()
#define CODING_EXPAND(...) CODING_EXPAND4(CODING_EXPAND4(CODING_EXPAND4(CODING_EXPAND4(__VA_ARGS__))))
#define CODING_EXPAND4(...) CODING_EXPAND3(CODING_EXPAND3(CODING_EXPAND3(CODING_EXPAND3(__VA_ARGS__))))
#define CODING_EXPAND3(...) CODING_EXPAND2(CODING_EXPAND2(CODING_EXPAND2(CODING_EXPAND2(__VA_ARGS__))))
#define CODING_EXPAND2(...) CODING_EXPAND1(CODING_EXPAND1(CODING_EXPAND1(CODING_EXPAND1(__VA_ARGS__))))
#define CODING_EXPAND1(...) __VA_ARGS__

#define CODING_FOR_EACH(macro, context, ...)                                                                           \
    __VA_OPT__(CODING_EXPAND(CODING_FOR_EACH_STEP(macro, context, __VA_ARGS__)))
#define CODING_FOR_EACH_STEP(macro, context, first, ...)                                                               \
    macro(context, first) __VA_OPT__(CODING_FOR_EACH_AGAIN CODING_PARENTHESES(macro, context, __VA_ARGS__))
#define CODING_FOR_EACH_AGAIN() CODING_FOR_EACH_STEP
