#include "PublicTags.h"

void aaPublicTagsStartWithBroker() {}
