/* Configuration tags: named, typed values of up to 256 bytes with observers. Every process has its own store;
   a public tag has the same value in every process of the node, a persistent one also after a restart.

   Names have 1 to 79 characters. Observers run on every set, in the thread that sets, or in the tag thread
   when another process did; always under the tag lock: they queue work and never wait for another thread. */
#ifndef AA_CONFIG_TAG_H
#define AA_CONFIG_TAG_H

#include "AaConfigRet.h"

#define AACONFIG_TAG_NAME_SIZE 80
#define AACONFIG_TAG_VALUE_SIZE 256

typedef enum EAaConfigTagType {
    EAaConfigTagType_Invalid = 0,
    EAaConfigTagType_U16 = 1,
    EAaConfigTagType_U32 = 2,
    EAaConfigTagType_String = 3, /* the length counts the NUL */
    EAaConfigTagType_Any = 4
} EAaConfigTagType;

typedef void (*TAaConfigTagObserver)(const char* name, const void* value, u32 length);

/* Private tags of this process. */
AA_API EAaConfigRet AaConfigTagSetU32(const char* name, u32 value);
AA_API EAaConfigRet AaConfigTagSetU16(const char* name, u16 value);
AA_API EAaConfigRet AaConfigTagSetString(const char* name, const char* value);
AA_API EAaConfigRet AaConfigTagSet(const char* name, const void* value, u32 length);
AA_API EAaConfigRet AaConfigTagSetPointer(const char* name, void* pointer);
AA_API EAaConfigRet AaConfigTagDelete(const char* name);

/* Reading. *value is left alone on failure. Buffers are released with AaMemUnRef. */
AA_API EAaConfigRet AaConfigTagGetU32(const char* name, u32* value);
AA_API EAaConfigRet AaConfigTagGetU16(const char* name, u16* value);
AA_API EAaConfigRet AaConfigTagGetString(const char* name, void** value, u32* length);
AA_API EAaConfigRet AaConfigTagGet(const char* name, void** value, u32* length); /* any type */
/* A tag without value first gets the default. */
AA_API EAaConfigRet AaConfigTagGetDefault(const char* name, void** value, u32* length,
                                          const void* defaultValue, u32 defaultLength);
AA_API u32 AaConfigTagIsSet(const char* name);

/* The observer is called at once when the tag holds a value, and on every later set. A one-shot observer is
   called once. An observer may unregister itself and delete its tag. */
AA_API EAaConfigRet AaConfigTagRegister(const char* name, TAaConfigTagObserver observer);
AA_API EAaConfigRet AaConfigTagRegisterOneShot(const char* name, TAaConfigTagObserver observer);
AA_API EAaConfigRet AaConfigTagUnregister(const char* name, TAaConfigTagObserver observer);

/* Public tags. EAaConfigRet_SendFailed: nothing was changed. */
AA_API EAaConfigRet AaConfigTagPublicSetU32(const char* name, u32 value);
AA_API EAaConfigRet AaConfigTagPublicSetU16(const char* name, u16 value);
AA_API EAaConfigRet AaConfigTagPublicSetString(const char* name, const char* value, u32 length);
AA_API EAaConfigRet AaConfigTagPublicSet(const char* name, const void* value, u32 length);
AA_API EAaConfigRet AaConfigTagPublicDelete(const char* name);

/* Persistent tags: public ones that the persistent tag file keeps. Each call waits for the disk. */
AA_API EAaConfigRet AaConfigTagPersistentSetU32(const char* name, u32 value);
AA_API EAaConfigRet AaConfigTagPersistentSetU16(const char* name, u16 value);
AA_API EAaConfigRet AaConfigTagPersistentSetString(const char* name, const char* value);
AA_API EAaConfigRet AaConfigTagPersistentDelete(const char* name);

/* Sets the tags of an XML tag file as private tags. */
AA_API void AaConfigTagReadFile(const char* path);

/* Prints every tag, to the shell too when asked for. */
AA_API void AaConfigTagDump(void);
AA_API void AaConfigTagDumpTree(u32 toShell);

/* Address of this process's tag thread, 0 until it has one. */
AA_API u32 AaConfigTagEeGetSicad(void);

/* Start and stop, called by the start-up and configuration services only. Before AaConfigTagEarlyStartup and
   after AaConfigTagEeStartup tags lie in the store, between them in a small static table. */
AA_API EAaConfigRet AaConfig_TagDatabaseEarlyStartup(void);
AA_API EAaConfigRet AaConfigTagEarlyStartup(void);
AA_API EAaConfigRet AaConfig_TagDatabaseCeStartup(void);
AA_API EAaConfigRet AaConfigTagCeStartup(void);
AA_API EAaConfigRet AaConfig_TagDatabaseEeStartup(void);
AA_API EAaConfigRet AaConfigTagEeStartup(void);
AA_API void AaConfigTagEePublicTagWaitSync(void);
AA_API EAaConfigRet AaConfigTagEeShutdown(void);
AA_API EAaConfigRet AaConfigTagCeShutdown(void);
AA_API void AaConfigTagAddShellCommands(void);

#ifdef __cplusplus
inline EAaConfigRet AaConfigTagGetString(const char* name, char** value, u32* length)
{
    return AaConfigTagGetString(name, reinterpret_cast<void**>(value), length);
}
#endif

#endif
