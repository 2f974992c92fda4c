/* A complete tag, for requests and for tags read from a file. */
#ifndef AA_CONFIG_TAG_DATA_H
#define AA_CONFIG_TAG_DATA_H

#include "AaConfigTag.h"

typedef struct SAaConfigTagData {
    char name[AACONFIG_TAG_NAME_SIZE];
    u32 type; /* EAaConfigTagType */
    u32 length;
    u8 value[AACONFIG_TAG_VALUE_SIZE];
} SAaConfigTagData;

#endif
