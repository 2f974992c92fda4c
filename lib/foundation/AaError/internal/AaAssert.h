/* AA_ASSERT(expression): ends the process with a report if the expression is false. */
#ifndef AA_ASSERT_H
#define AA_ASSERT_H

#include "AaError.h"

#define AA_ASSERT(expression)                                                                                \
    (__builtin_expect(!!(expression), 1) ? (void)0 : AaErrorAssertion(#expression, __FILE_NAME__, __LINE__))

#endif
