// Public tags of one process alone.
#include "AaConfigTag.h"

#define WEAK __attribute__((weak))

WEAK EAaConfigRet AaConfigTagPublicSetU32(const char* name, u32 value) {
    return AaConfigTagSetU32(name, value);
}
WEAK EAaConfigRet AaConfigTagPublicSetU16(const char* name, u16 value) {
    return AaConfigTagSetU16(name, value);
}
WEAK EAaConfigRet AaConfigTagPublicSetString(const char* name, const char* value, u32) {
    return AaConfigTagSetString(name, value);
}
WEAK EAaConfigRet AaConfigTagPublicSet(const char* name, const void* value, u32 length) {
    return AaConfigTagSet(name, value, length);
}
WEAK EAaConfigRet AaConfigTagPublicDelete(const char* name) {
    return AaConfigTagDelete(name);
}
WEAK u32 AaConfigTagEeGetSicad(void) {
    return 0;
}
WEAK void AaConfigTagEePublicTagWaitSync(void) {}
WEAK EAaConfigRet AaConfigTagEeShutdown(void) {
    return EAaConfigRet_Ok;
}
WEAK EAaConfigRet AaConfigTagCeStartup(void) {
    return EAaConfigRet_Ok;
}
