#include "pexo.h"
