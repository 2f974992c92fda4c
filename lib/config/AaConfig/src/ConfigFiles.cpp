#include "AaConfigFiles.h"
#include "AaFile.h"
#include "AaMem.h"
#include "Print.h"

std::string aaConfigNativePath(const char* path)
{
    char* absolute = AaFileGetAbsPath(path);
    std::string result = absolute ? absolute : "";
    AaMemUnRef(&absolute);
    return result;
}

bool aaConfigKeepDamaged(const std::string& native)
{
    const std::string kept = native + ".bad";
    std::string text;
    int error = aaSafeFileRead(native, text);
    if (!error)
        error = aaSafeFileWrite(kept, text, aaConfigFileOwner());
    if (error)
        print.err("%s: damaged file '%s' cannot be kept, errno = %d", __func__, native.c_str(), error);
    else
        print.wrn("%s: '%s' is damaged, kept as '%s'", __func__, native.c_str(), kept.c_str());
    return !error;
}
