// Fetches a package and its signature from another node, verifies the package and unpacks it into
// /ram/package/: fetch 0x1021 /ram/release.tgz
#include "AaFile.h"
#include "AaFileSicFtp.h"
#include "AaFileTar.h"
#include "AaFileVerification.h"
#include "QoxApplication.h"
#include <string>

static const char* fetch(TAaSysComNid node, const std::string& remote)
{
    const char package[] = "/ram/package.tgz", signature[] = "/ram/package.tgz.p7",
               folder[] = "/ram/package/";
    AaFileRemove(package); // a transfer never replaces a file
    AaFileRemove(signature);
    if (AaFileSicFtpGet(node, remote.c_str(), package) ||
        AaFileSicFtpGet(node, (remote + ".p7").c_str(), signature))
        return "cannot be fetched";
    if (!AaFileVerifyExternalSign(package, signature))
        return "has no valid signature";
    AaFileCreateDir(folder);
    return AaFileTarGzipExtract(package, folder) ? "cannot be unpacked" : "is unpacked";
}

int main(int argc, char** argv)
{
    if (argc != 3)
        return 2;
    qoxApplicationStart();
    const char* result = fetch(TAaSysComNid(strtoul(argv[1], nullptr, 0)), argv[2]);
    printf("%s %s\n", argv[2], result); // the node's log says why a step has failed
    qoxApplicationStop();
}
