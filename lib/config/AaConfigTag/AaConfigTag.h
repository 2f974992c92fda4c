/* Configuration tags: named, typed values of up to 256 bytes with observers. Each process has its own store.
   A public tag has the same value in all processes of the node; a persistent tag also keeps it after a
   restart.

   Names have 1 to 79 characters. Observers are called for every set, in the thread that sets the tag, or in
   the tag thread if another process sets it. They run under the tag lock, so they must not wait for another
   thread; they should queue longer work. */
#ifndef AA_CONFIG_TAG_H
#define AA_CONFIG_TAG_H

#include "AaConfigRet.h"

#define AACONFIG_TAG_NAME_SIZE 80
#define AACONFIG_TAG_VALUE_SIZE 256

typedef enum EAaConfigTagType {
    EAaConfigTagType_Invalid = 0,
    EAaConfigTagType_U16 = 1,
    EAaConfigTagType_U32 = 2,
    EAaConfigTagType_String = 3, /* the length includes the NUL */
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

/* Read a tag. On failure, *value is unchanged. Release buffers with AaMemUnRef. */
AA_API EAaConfigRet AaConfigTagGetU32(const char* name, u32* value);
AA_API EAaConfigRet AaConfigTagGetU16(const char* name, u16* value);
AA_API EAaConfigRet AaConfigTagGetString(const char* name, void** value, u32* length);
AA_API EAaConfigRet AaConfigTagGet(const char* name, void** value, u32* length); /* any type */
/* If the tag has no value, it is first set to the default. */
AA_API EAaConfigRet AaConfigTagGetDefault(const char* name, void** value, u32* length,
                                          const void* defaultValue, u32 defaultLength);
AA_API u32 AaConfigTagIsSet(const char* name);

/* The observer is called at once if the tag has a value, and then for every set. A one-shot observer is
   called only once. An observer may unregister itself and delete its tag. Deleting a tag also removes its
   observers; if the tag is public, in all processes. */
AA_API EAaConfigRet AaConfigTagRegister(const char* name, TAaConfigTagObserver observer);
AA_API EAaConfigRet AaConfigTagRegisterOneShot(const char* name, TAaConfigTagObserver observer);
AA_API EAaConfigRet AaConfigTagUnregister(const char* name, TAaConfigTagObserver observer);

/* Public tags. After EAaConfigRet_SendFailed, nothing has changed. */
AA_API EAaConfigRet AaConfigTagPublicSetU32(const char* name, u32 value);
AA_API EAaConfigRet AaConfigTagPublicSetU16(const char* name, u16 value);
AA_API EAaConfigRet AaConfigTagPublicSetString(const char* name, const char* value, u32 length);
AA_API EAaConfigRet AaConfigTagPublicSet(const char* name, const void* value, u32 length);
AA_API EAaConfigRet AaConfigTagPublicDelete(const char* name);

/* Persistent tags: public tags that are also stored in a file. Their texts must not contain '<'. Each call
   waits for the disk. On a full disk it fails, but the tag has the new value until the node restarts. If two
   values are set at the same moment, the tag may have one and the file the other. */
AA_API EAaConfigRet AaConfigTagPersistentSetU32(const char* name, u32 value);
AA_API EAaConfigRet AaConfigTagPersistentSetU16(const char* name, u16 value);
AA_API EAaConfigRet AaConfigTagPersistentSetString(const char* name, const char* value);
AA_API EAaConfigRet AaConfigTagPersistentDelete(const char* name);

/* Sets the tags of an XML tag file as private tags. */
AA_API void AaConfigTagReadFile(const char* path);

/* Print all tags to the log, and with toShell also to the shell. */
AA_API void AaConfigTagDump(void);
AA_API void AaConfigTagDumpTree(u32 toShell);

/* Returns the address of this process's tag thread, or 0 if it does not run. */
AA_API u32 AaConfigTagEeGetSicad(void);

/* Start and stop, called by the start-up and configuration services only. Between AaConfigTagEarlyStartup and
   AaConfigTagEeStartup, tags are kept in a small static table, otherwise in the store. */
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
