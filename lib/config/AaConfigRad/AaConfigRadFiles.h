/* The R&D parameter files, which consist of lines "<key> = <value> # comment", comments and empty lines.
   Paths are volume paths. Each function can be replaced: if there is a variable for it, call the variable.
   Writing and removing return 0 on success; otherwise the file is unchanged. */
#ifndef AA_CONFIG_RAD_FILES_H
#define AA_CONFIG_RAD_FILES_H

#include "AaConfigRad.h"
#include "AaFile.h"
#include "AaGpuSimpleLinkedList.h"

/* A list of values: a head and its elements, all of them AaMem blocks. */
typedef SAaGpuSimpleLinkedListElement SStoreValueList;
typedef struct SStoreValue {
    SAaGpuSimpleLinkedListElement links;
    u32 tag;
    u32 value;
} SStoreValue;
AA_API void AaConfigRadFreeStoreValueList(SStoreValueList* list);

enum EAaConfigRadStorage {
    EAaConfigRadStorage_Global = 1, /* the node's files with system-wide values */
    EAaConfigRadStorage_Local = 2
};

enum RadLine {
    RadLine_Parameter = 0,
    RadLine_Comment = 4,
    RadLine_Empty = 5,
    RadLine_LastParameter = 6, /* without a line end */
    RadLine_Error = 7
};

AA_API char* AaConfigRadReadLine(char* buffer, u32 size, SAaFileStream* stream);
AA_API u32 AaConfigRadParseLine(const char* line, u32* index, u32* value, u32* domain);
AA_API char* AaConfigRadSelectConfigFile(u32 settingType, u32 storageType);
AA_API u32 AaConfigRadHasWriteAccesToFileSystem(void);
AA_API u32 AaConfigRadReadConfigurationFileData(u32 settingType, u32 storageType, u32 domain,
                                                SAaConfigRadParamData* records, u32 count);
/* If the file already had a written element's key, the element is removed from the list. */
AA_API u32 AaConfigRadWriteParamsToFile(SStoreValueList* list, u32 settingType, u32 storageType);
AA_API u32 AaConfigRadWriteParamsToFilePath(SStoreValueList* list, const char* path);
AA_API u32 AaConfigRadRemoveParamsFromFile(SStoreValueList* keys, u32 settingType, u32 storageType);
AA_API u32 AaConfigRadRemoveParamsFromFilePath(SStoreValueList* keys, const char* path);
AA_API u32 AaConfigRadRemoveDomainFromFile(u32 domain, u32 settingType, u32 storageType);
AA_API u32 AaConfigRadRemoveDomainFromFilePath(u32 domain, const char* path);
AA_API u32 AaConfigRadRemoveFile(u32 settingType, u32 storageType);
AA_API u32 AaConfigRadRemoveFilePath(const char* path);

AA_API char* (*aaConfigRadReadLine)(char*, u32, SAaFileStream*);
AA_API u32 (*aaConfigRadParseLine)(const char*, u32*, u32*, u32*);
AA_API u32 (*aaConfigRadHasWriteAccesToFileSystem)(void);
AA_API u32 (*aaConfigRadReadConfigurationFileData)(u32, u32, u32, SAaConfigRadParamData*, u32);
AA_API u32 (*aaConfigRadWriteParamsToFile)(SStoreValueList*, u32, u32);
AA_API u32 (*aaConfigRadWriteParamsToFilePath)(SStoreValueList*, const char*);
AA_API u32 (*aaConfigRadRemoveParamsFromFile)(SStoreValueList*, u32, u32);
AA_API u32 (*aaConfigRadRemoveParamsFromFilePath)(SStoreValueList*, const char*);
AA_API u32 (*aaConfigRadRemoveDomainFromFile)(u32, u32, u32);
AA_API u32 (*aaConfigRadRemoveDomainFromFilePath)(u32, const char*);
AA_API u32 (*aaConfigRadRemoveFile)(u32, u32);
AA_API u32 (*aaConfigRadRemoveFilePath)(const char*);

/* Sets the values of a file in this process, or with toMaster in the whole system. */
AA_API void AaConfigRadReadConfigurationFile(const char* path, u32 toMaster);

#endif
