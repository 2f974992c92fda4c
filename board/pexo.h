/* The board's device library. */
#ifndef PEXO_H
#define PEXO_H
#include "AaBase.h"
#endif
