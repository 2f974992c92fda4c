// The public calls. They check their arguments and then call the session.
#include "AaConfigRad.h"
#include "AaSysCom.h"
#include "Session.h"
#include <arpa/inet.h>
#include <atomic>

using namespace ftp;

namespace {

// The helpers that check a login print this name instead of their own, so that a message leads to
// the open call.
constexpr char opening[] = "aaFileFtpClientOpen";
// Set by the init functions and not cleared again. It is atomic because one thread may initialise
// while another opens a session.
std::atomic<bool> isInitialized{false};

// The entry prints run before the arguments are checked, and "%s" with a null pointer is undefined
// behaviour.
const char* shown(const char* text)
{
    return text ? text : "(null)";
}

void traceCallstack(const char* function)
{
    if (AaConfigRadGetValue(print.featureId))
        AaFilePrintCallstack(EAaSysLogSeverityLevel_Dbg, print.featureId, function);
}

// Hands the result back, so that an early exit can be written as "return leave(...)" and still
// prints its return code.
Result leave(const char* function, u32 id, Result result)
{
    traceCallstack(function);
    print.dbg("%s() [EXIT]: sessionId=%d: return code: \"%s\" (%d)", function, int(id),
              aaFileFtpClientRCSymbolic(result), result);
    return result;
}

template <class Operation>
Result withSession(const char* function, u32 id, Operation operation)
{
    // This shared pointer keeps the session alive until the operation is over, even if a close
    // takes it out of the table in the meantime. For an unknown id, the operation does not run.
    const std::shared_ptr session = SessionTable::find(function, id);
    return leave(function, id, session ? operation(*session) : EAaFileFtpClientRet_InvalidSession);
}

// Accepts neither NULL nor an empty path. The caller chooses the return code: FileNotFound for the
// paths of a transfer, InvalidPath for a directory.
bool isGiven(const char* function, u32 id, const char* path, const char* what)
{
    if (path && *path)
        return true;
    return print.fail(false, "%s(): sessionId=%d: %s %s path!", function, int(id),
                      path ? "empty" : "NULL pointer to", what);
}

bool enterTransfer(const char* function, u32 id, const char* source, const char* destination, u32 type)
{
    print.dbg("%s() [ENTRY]: sessionId=%d: src=\"%s\", dest=\"%s\", type=%s", function, int(id),
              shown(source), shown(destination), aaFileFtpClientTransferTypeSymbolic(type));
    return isGiven(function, id, source, "source file") &&
           isGiven(function, id, destination, "destination file");
}

// Returns the server's address as a URL needs it, or an empty text if it is not an address.
std::string handleServerAddress(const char* server)
{
    // An in6_addr has 16 bytes, which is also enough for the 4 bytes of an IPv4 address, so one
    // variable serves both attempts.
    in6_addr address;
    char canonical[INET6_ADDRSTRLEN];
    const bool isV4 = inet_pton(AF_INET, server, &address) == 1;
    // inet_pton parses the text and asks no name server, so a host name ends here.
    if (!isV4 && inet_pton(AF_INET6, server, &address) != 1) {
        print.err("%s(): Unable to parse FTP server address <QOXMCU_65>%s</QOXMCU_65>!", __func__, server);
        return {};
    }
    print.dbg("%s(): IP address <QOXMCU_65>%s</QOXMCU_65> type is %s", __func__, server,
              isV4 ? "IPv4" : "IPv6");
    // IPv4 stays as given. IPv6 is rewritten in its usual short form, so that other spellings of
    // the loopback address also match "[::1]" in LocalSession::put(). The brackets keep the colons
    // apart from a port number in the URL.
    return isV4 ? server
                : '[' + std::string(inet_ntop(AF_INET6, &address, canonical, sizeof canonical)) + ']';
}

Result checkCredentials(int id, const char* user, const char* password)
{
    if (!user)
        return print.fail(EAaFileFtpClientRet_NoAnonymousAccess,
                          "%s(): sessionId=%d: anonymous access to FTP server not available!", opening, id);
    // This is the length of "user:password" as LocalSession::configure() joins it. "ab" and "cde"
    // give 2 + 1 + 3 = 6, while "ab" with a NULL password gives 2, without a colon. The limit
    // itself is refused too, which leaves one byte for the terminating zero.
    if (const size_t length = std::strlen(user) + (password ? 1 + std::strlen(password) : 0);
        length >= credentialsSize)
        return print.fail(EAaFileFtpClientRet_UserPwdLenTooLong,
                          "%s(): sessionId=%d: concatenated user:password string is too long! (%zu >= %d)",
                          opening, id, length, int(credentialsSize));
    // Text after a line break would be another command to the server.
    if (std::strpbrk(user, "\r\n") || (password && std::strpbrk(password, "\r\n")))
        return print.fail(EAaFileFtpClientRet_CurlError,
                          "%s(): sessionId=%d: line break in the login credentials!", opening, id);
    return EAaFileFtpClientRet_Ok;
}

// Checks the login and sets its host.
Result check(int id, Login& login)
{
    if (!login.server)
        return print.fail(EAaFileFtpClientRet_ServerNotGiven,
                          "%s(): sessionId=%d: no FTP server address given, cannot open session!", opening,
                          id);
    if (std::strlen(login.server) >= addressSize)
        return print.fail(EAaFileFtpClientRet_AddressTooLong,
                          "%s(): sessionId=%d: server name exceeds internal buffer length!", opening, id);
    // handleServerAddress() has already printed the reason. A host name therefore gives
    // ServerNotGiven, although there was a text.
    if ((login.host = handleServerAddress(login.server)).empty())
        return EAaFileFtpClientRet_ServerNotGiven;
    if (login.mode > EAaFileFtpClientTransferMode_Active)
        return print.fail(EAaFileFtpClientRet_InvalidTransferMode,
                          "%s(): sessionId=%d: invalid transfer mode %d!", opening, id, int(login.mode));
    return checkCredentials(id, login.user, login.password);
}

// Reserves a slot, checks the login, creates the session, logs in and then stores it. A session
// enters the table only after its login has succeeded, so other calls cannot find one that is half
// open.
Result aaFileFtpClientOpen(u32* sessionId, Login& login, TAaSysComNid node)
{
    if (!sessionId)
        return print.fail(EAaFileFtpClientRet_InvalidPointer, "%s(): NULL pointer for sessionId reference!",
                          __func__);
    if (!isInitialized)
        return print.fail(EAaFileFtpClientRet_InitError,
                          "%s(): FTP client not initialized, call AaFileFtpClientInit() first!", __func__);
    SessionTable::Slot slot;
    if (!slot)
        return print.fail(EAaFileFtpClientRet_MaxNumOfFtpSessions,
                          "%s(): reached maximum number of FTP sessions! (%d)", __func__,
                          int(SessionTable::size));
    // The caller's variable is set here already, so it also holds an id when a later step fails.
    // Callers have to go by the result.
    const u32 id = *sessionId = slot.id();
    if (!node)
        return print.fail(EAaFileFtpClientRet_InvalidNodeId, "%s(): got invalid node ID 0x%04x!", __func__,
                          node);
    if (const Result result = check(int(id), login))
        return result;
    // A remote open that names the own node needs no proxy and gives a local session.
    std::shared_ptr session =
        node == AaSysComGetOwnNid() ? makeLocalSession(id) : makeRemoteSession(id, node);
    if (const Result result = session->open(login))
        return result;
    slot.store(std::move(session));
    print.dbg("%s(): sessionId=%d: opened successfully on node 0x%04x", __func__, int(id), node);
    return EAaFileFtpClientRet_Ok;
}

// login is passed by value because check() writes the host into it.
Result open(const char* function, u32* sessionId, Login login, TAaSysComNid node)
{
    print.dbg("%s() [ENTRY]: server=<QOXMCU_65>%s</QOXMCU_65>, port=%u, user=<QOXMCU_40>%s</QOXMCU_40>, "
              "mode=%s, node=0x%04x",
              function, shown(login.server), login.port, shown(login.user),
              aaFileFtpClientTransferModeSymbolic(login.mode), node);
    const Result result = aaFileFtpClientOpen(sessionId, login, node);
    traceCallstack(function);
    // Unlike leave(), this prints no session id, because sessionId may be NULL here or its
    // variable may still be unset.
    print.dbg("%s() [EXIT]: return code: \"%s\" (%d)", function, aaFileFtpClientRCSymbolic(result), result);
    return result;
}

} // namespace

u32 AaFileFtpClientInit(void)
{
    isInitialized = true;
    return 0;
}

u32 AaFileFtpClientEeInit(void)
{
    return AaFileFtpClientInit();
}

Result AaFileFtpClientOpen(u32* sessionId, const char* server, const char* user, const char* password,
                           u32 transferMode)
{
    // The empty braces stand for the host, which check() fills in. Port 0 makes
    // LocalSession::configure() take the port of the tag.
    return open(__func__, sessionId, {server, {}, 0, user, password, transferMode}, AaSysComGetOwnNid());
}

Result AaFileFtpClientOpenWithPort(u32* sessionId, const char* server, u32 port, const char* user,
                                   const char* password, u32 transferMode)
{
    return open(__func__, sessionId, {server, {}, port, user, password, transferMode}, AaSysComGetOwnNid());
}

Result AaFileFtpRemoteClientOpenWithPort(u32* sessionId, const char* server, u32 port, const char* user,
                                         const char* password, u32 transferMode, TAaSysComNid nodeId)
{
    return open(__func__, sessionId, {server, {}, port, user, password, transferMode}, nodeId);
}

Result AaFileFtpClientClose(u32 sessionId)
{
    print.dbg("%s() [ENTRY]: sessionId=%d", __func__, int(sessionId));
    return withSession(__func__, sessionId, [&](Session& session) {
        // Removing comes first, so that later calls no longer find a session that is closing, and
        // so that the id ends even if close() returns an error. withSession() still holds the
        // session for the next line.
        SessionTable::remove(sessionId);
        return session.close();
    });
}

Result AaFileFtpClientSetCurrentDirectory(u32 sessionId, const char* directory)
{
    // The size counts the terminating zero, so the longest path has 239 characters. They are
    // counted as given, before the session escapes them.
    static constexpr size_t directorySize = 240;
    if (!isGiven(__func__, sessionId, directory, "directory"))
        return leave(__func__, sessionId, EAaFileFtpClientRet_InvalidPath);
    print.dbg("%s(): [ENTRY]: sessionId=%d: directory path=\"%s\"", __func__, int(sessionId), directory);
    if (std::strlen(directory) >= directorySize) {
        print.err("%s(): sessionId=%d: directory path exceeds internal buffer length (%d)!", __func__,
                  int(sessionId), int(directorySize));
        return leave(__func__, sessionId, EAaFileFtpClientRet_PathTooLong);
    }
    // makeUrl() puts the directory directly behind the host. Without the leading slash, it would
    // become part of the host name.
    if (*directory != '/') {
        print.err("%s(): sessionId=%d: directory path is not absolute!", __func__, int(sessionId));
        return leave(__func__, sessionId, EAaFileFtpClientRet_InvalidPath);
    }
    return withSession(__func__, sessionId,
                       [&](Session& session) { return session.setDirectory(directory); });
}

Result AaFileFtpClientSetOpts(u32 sessionId, u32 option, const SAaFileFtpClientOptValues* optValues)
{
    print.dbg("%s() [ENTRY]: sessionId=%d: option=%u", __func__, int(sessionId), option);
    if (!optValues) {
        print.wrn("%s(): sessionId=%d: NULL pointer to optValues!", __func__, int(sessionId));
        return leave(__func__, sessionId, EAaFileFtpClientRet_InvalidPointer);
    }
    return withSession(__func__, sessionId,
                       [&](Session& session) { return session.setOption(option, *optValues); });
}

Result AaFileFtpClientPut(u32 sessionId, const char* srcFilePath, const char* dstFilePath, u32 transferType)
{
    // A missing path gives FileNotFound even if the id is invalid too, because the session is
    // looked up later.
    if (!enterTransfer(__func__, sessionId, srcFilePath, dstFilePath, transferType))
        return leave(__func__, sessionId, EAaFileFtpClientRet_FileNotFound);
    return withSession(__func__, sessionId,
                       [&](Session& session) { return session.put(srcFilePath, dstFilePath, transferType); });
}

Result AaFileFtpClientGet(u32 sessionId, const char* srcFilePath, const char* dstFilePath, u32 failIfExists,
                          u32 attributes, u32 transferType)
{
    if (!enterTransfer(__func__, sessionId, srcFilePath, dstFilePath, transferType))
        return leave(__func__, sessionId, EAaFileFtpClientRet_FileNotFound);
    return withSession(__func__, sessionId, [&](Session& session) {
        return session.get(srcFilePath, dstFilePath, failIfExists, attributes, transferType);
    });
}

Result AaFileFtpClientGetLastFtpError(u32 sessionId, i32* lastError)
{
    print.dbg("%s() [ENTRY]: sessionId=%d", __func__, int(sessionId));
    // Inside the lambda, __func__ would be "operator()", so the outer name is captured. The NULL
    // check is in here so that an invalid session is reported first.
    const Result result = withSession(__func__, sessionId, [&, function = __func__](Session& session) {
        if (lastError)
            return session.lastError(*lastError);
        return print.fail(EAaFileFtpClientRet_InvalidPointer,
                          "%s(): sessionId=%d: NULL pointer to last error message!", function,
                          int(sessionId));
    });
    // Ok means that the operation ran and lastError is not NULL, so it can be read here.
    if (!result)
        print.dbg("%s() [EXIT]: sessionId=%d: CURL error code: \"%s\" (%d)", __func__, int(sessionId),
                  getCurlErrorString(*lastError), *lastError);
    return result;
}

Result AaFileFtpClientGetSessionType(u32 sessionId, u32* sessionType)
{
    print.dbg("%s() [ENTRY]: sessionId=%d", __func__, int(sessionId));
    if (!sessionType) {
        print.wrn("%s(): sessionId=%d: NULL pointer to sessionType!", __func__, int(sessionId));
        return leave(__func__, sessionId, EAaFileFtpClientRet_InvalidPointer);
    }
    // If the session is not found, *sessionType keeps its old value.
    return withSession(__func__, sessionId, [&](Session& session) {
        *sessionType = session.type();
        return EAaFileFtpClientRet_Ok;
    });
}
