// Sets the folders of the volumes /ram/ and /rom/ if no tag does: WORKING_DIRECTORY/CE_NAME/ram/ and
// .../rom/.
#pragma once
#include "AaBase.h"

AA_API void AaStartupConfigureFileSystem(void);
void AaStartupSetupVolumeMapping(const char* tagName, const char* basePath, const char* volume);
// Creates all folders of the path. Text after the last '/' is a file name.
bool AaStartupCreatePath(const char* path, int* error);
