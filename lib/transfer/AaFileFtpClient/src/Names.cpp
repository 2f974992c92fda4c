#include "Common.h"

namespace ftp {

const char* aaFileFtpClientRCSymbolic(Result result)
{
    static constexpr const char* names[] = {"Ok",
                                            "InitError",
                                            "AlreadyOpen",
                                            "CurlInitError",
                                            "CurlPerformError",
                                            "ServerNotGiven",
                                            "NoAnonymousAccess",
                                            "Timeout",
                                            "FileAlreadyExists",
                                            "FileNotFound",
                                            "AddressTooLong",
                                            "CurlError",
                                            "FileOpenError",
                                            "MaxNumOfFtpSessions",
                                            "InvalidSession",
                                            "UserPwdLenTooLong",
                                            "InvalidPath",
                                            "PathTooLong",
                                            "InvalidPointer",
                                            "InvalidTransferMode"};
    if (result <= 0 && result > -int(std::size(names)))
        return names[-result];
    return result == EAaFileFtpClientRet_UndefinedError ? "UndefinedError"
                                                        : "invalid AaFile FtpClient return code";
}

const char* aaFileFtpClientTransferTypeSymbolic(u32 type)
{
    return type == EAaFileFtpClientTransferType_Binary  ? "TransferTypeBinary"
           : type == EAaFileFtpClientTransferType_Ascii ? "TransferTypeAscii"
                                                        : "invalid AaFile FtpClient transfer type";
}

const char* aaFileFtpClientTransferModeSymbolic(u32 mode)
{
    return mode == EAaFileFtpClientTransferMode_Passive  ? "TransferModePassive"
           : mode == EAaFileFtpClientTransferMode_Active ? "TransferModeActive"
                                                         : "invalid AaFile FtpClient transfer mode";
}

// These texts stay the same for every version of libcurl, because people and programs search logs for them.
const char* getCurlErrorString(int code)
{
    static constexpr struct {
        int code;
        const char* text;
    } curlErrorStringTable[] = {
        {0, "Ok"},
        {1, "Protocol not supported"},
        {2, "Init failed"},
        {3, "URL mal formatted"},
        {4, "CURLE_OBSOLETE4"},
        {5, "Couldn't resolve proxy"},
        {6, "Couldn't resolve host"},
        {7, "Couldn't connect"},
        {8, "FTP weird server reply"},
        {9, "Service was denied by server due to lack of access - when login fails this is not returned"},
        {10, "CURLE_OBSOLETE10"},
        {11, "FTP weird PASS reply"},
        {12, "CURLE_OBSOLETE12"},
        {13, "FDP weird PASV reply"},
        {14, "FTP weird 227 reply"},
        {15, "FTP can't get host"},
        {16, "CURLE_OBSOLETE16"},
        {17, "FTP couln't set TYPE"},
        {18, "Partial file transfered"},
        {19, "FTP cannot RETR file"},
        {20, "CURLE_OBSOLETE20"},
        {21, "Quote command failure"},
        {22, "HTTP-transfer returned error"},
        {23, "Write error"},
        {24, "CURLE_OBSOLETE24"},
        {25, "Upload failed"},
        {26, "Read error"},
        {27, "Out of memory"},
        {28, "Timeout was reached"},
        {29, "CURLE_OBSOLETE29"},
        {30, "PORT command failed"},
        {31, "The REST command failed"},
        {32, "NOT USED"},
        {33, "RANGE command didn't work"},
        {34, "HTTP post error"},
        {35, "Wrong when connecting with SSL"},
        {36, "Couldn't resume download"},
        {37, "Couldn't read file"},
        {38, "LDAP cannot bind"},
        {39, "LDAP search failed"},
        {40, "CURLE_OBSOLETE40"},
        {41, "Function not found"},
        {42, "Aborted by callback"},
        {43, "Bad function argument"},
        {44, "CURLE_OBSOLETE44"},
        {45, "CURLOPT_INTERFACE command failed"},
        {46, "CURLE_OBSOLETE46"},
        {47, "Catch endless re-direct loops"},
        {48, "User specified an unknown option"},
        {49, "Malformed telnet option"},
        {50, "NOT IN USE"},
        {52, "When this is a specific error"},
        {53, "SSL crypto engine not found"},
        {54, "Can not set SSL crypto engine default"},
        {55, "Failed sending network data"},
        {56, "Failure in receiving network data"},
        {57, "NOT IN USE"},
        {58, "Problem with the local certificate"},
        {59, "Couldn't use specified cipher"},
        {60, "Peer's certificate or fingerprint wasn't verified fine"},
        {61, "Unrecognized transfer encoding"},
        {62, "Invalid LDAP URL"},
        {63, "Maximum file size exceeded"},
        {64, "Requested FTP SSL level failed"},
        {65, "Sending the data requires a rewind that failed"},
        {66, "Failed to initialise ENGINE"},
        {67, "User, password or similar was not accepted and we failed to login"},
        {68, "File not found on server"},
        {69, "Permission problem on server"},
        {70, "Out of disk space on server"},
        {71, "Illegal TFTP operation"},
        {72, "Unknown transfer ID"},
        {73, "File already exists"},
        {74, "No such user"},
        {75, "Conversion failed"},
        {76, "Caller must register conversion cb by opt. CONV_FROM_NETWORK_FUNCTION, CONV_TO_NETWORK_FUNC. "
             "and CONV_FROM_UTF8_FUNC."},
        {77, "Could not load CACERT file, missing or wrong format"},
        {78, "Remote file not found"},
        {79, "Error from the SSH layer, somewhat generic so the error message will be of interest when this "
             "has happend"},
        {80, "failed to shut down the SSL connection"},
    };
    for (const auto& row : curlErrorStringTable)
        if (row.code == code)
            return row.text;
    return "Unknown error code";
}

} // namespace ftp
