// Where the volumes /ram/ and /rom/ lie when no configuration says it: below the working directory and the CE
// name.
#pragma once
#include "AaBase.h"

AA_API void AaStartupConfigureFileSystem(void);
void AaStartupSetupVolumeMapping(const char* tagName, const char* basePath, const char* volume);
// Creates every folder of the path; text behind the last '/' is a name.
bool AaStartupCreatePath(const char* path, int* error);
