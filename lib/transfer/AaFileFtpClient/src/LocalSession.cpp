// A session that uses libcurl. Files are read and written with the stream calls of the file service, so every
// volume works.
#include "AaConfigRad.h"
#include "AaFileStreams.h"
#include "AaFormat.h"
#include "Session.h"
#include <curl/curl.h>
#include <dlfcn.h>
#include <sys/socket.h>

namespace ftp {
namespace {

// libcurl is loaded with the first session. It needs about 25 other libraries, and loading them would take a
// third of the time in which a process starts.
struct Curl {
    // Converts the untyped address to the pointer type of the member that it initialises, so the
    // list below needs no casts. A null address stays null.
    struct Function {
        void* address;
        template <class Type>
        operator Type*() const
        {
            return reinterpret_cast<Type*>(address);
        }
    };
    // Without this test, a failed dlopen would pass NULL to dlsym, which on Linux means a search
    // in the libraries that are already loaded.
    Function find(const char* name) const { return {library ? dlsym(library, name) : nullptr}; }

    // Members are initialised in the order of their declaration, so library must stand before the
    // functions looked up in it, and isReady after them. RTLD_NOW makes a symbol that cannot be
    // resolved fail here and not in a later call.
    void* const library = dlopen("libcurl.so.4", RTLD_NOW);
    decltype(curl_global_init)* const start = find("curl_global_init");
    decltype(curl_easy_init)* const create = find("curl_easy_init");
    decltype(curl_easy_setopt)* const set = find("curl_easy_setopt");
    decltype(curl_easy_getinfo)* const get = find("curl_easy_getinfo");
    decltype(curl_easy_cleanup)* const destroy = find("curl_easy_cleanup");
    decltype(curl_multi_init)* const createLoop = find("curl_multi_init");
    decltype(curl_multi_add_handle)* const add = find("curl_multi_add_handle");
    decltype(curl_multi_perform)* const step = find("curl_multi_perform");
    decltype(curl_multi_poll)* const wait = find("curl_multi_poll");
    decltype(curl_multi_info_read)* const takeResult = find("curl_multi_info_read");
    decltype(curl_multi_remove_handle)* const remove = find("curl_multi_remove_handle");
    decltype(curl_multi_cleanup)* const destroyLoop = find("curl_multi_cleanup");
    // The global initialisation runs only if every function was found. It returns 0 on success.
    const bool isReady = start && create && set && get && destroy && createLoop && add && step && wait &&
                         takeResult && remove && destroyLoop && !start(CURL_GLOBAL_DEFAULT);
};

const Curl& curl()
{
    const AaCancelGuard whole; // a thread that ends in here would keep the loader's lock
    // The first caller creates the object while others wait. It is never deleted, so sessions that
    // are destroyed at the end of the process can still call libcurl. A failed load is remembered
    // and not tried again.
    static const Curl& loaded = *new Curl;
    return loaded;
}

constexpr long bufferSize = 131072;

size_t readSource(char* room, size_t, size_t size, void* source)
{
    // The unnamed parameter is the size of one element. The code counts on 1 here, so that size is
    // a number of bytes.
    const auto& file = *static_cast<AaTransferFile*>(source);
    const size_t length = file.read({reinterpret_cast<u8*>(room), size});
    // A result of 0 tells libcurl that the file has ended. A read error must return something
    // else, or a truncated upload would count as complete.
    return file.hasFailed() ? CURL_READFUNC_ABORT : length;
}

// The local file of a download. It is opened when there is data, so that an earlier failure destroys no old
// file.
struct Destination {
    int sessionId;
    const char* path;
    std::unique_ptr<char[]>& streamBuffer;
    // The lock is declared before the file, so the file is destroyed first and the lock is held
    // until then.
    AaFileWriteLock lock{};
    AaTransferFile file{};
    // Refused is remembered, so the file is tried once per download and get() can tell this
    // failure from others.
    enum { Untouched, Refused, Open } state = Untouched;

    bool open();
    bool write(std::span<const u8> bytes) { return open() && file.write(bytes); }
    // For an empty download, this call opens the file.
    bool finish() { return open() && !file.close(); }
};

bool Destination::open()
{
    if (state != Untouched)
        return state == Open;
    // Mode "w" empties an existing file, so the lock must be held first. Without the lock, nothing
    // is opened and the state becomes Refused.
    lock = aaTransferLock(path);
    if (lock)
        file = AaTransferFile(path, "w");
    state = file ? Open : Refused;
    if (!file || aaFileIsEncrypted(path))
        return bool(file);
    if (!streamBuffer)
        streamBuffer = std::make_unique_for_overwrite<char[]>(bufferSize);
    // setvbuf must come before the first write to the stream. The buffer belongs to the session,
    // so it outlives the file and serves the next download too. If the call fails, the download
    // goes on with the stream's own buffering.
    if (setvbuf(file.get()->filePtr, streamBuffer.get(), _IOFBF, bufferSize))
        print.inf("AaFileFtpClientGet(): sessionId=%d: setvbuf failed for buffer size=%d", sessionId,
                  int(bufferSize));
    return true;
}

// Drops the bytes if destination is NULL.
size_t writeDestination(char* bytes, size_t, size_t size, void* destination)
{
    // Returning 0 for a block that is not empty makes libcurl stop with CURLE_WRITE_ERROR. That is
    // how a refused file or a failed write ends the transfer.
    return !destination || static_cast<Destination*>(destination)->write({reinterpret_cast<u8*>(bytes), size})
               ? size
               : 0;
}

// Escapes the characters that would end the path in a URL, or the name before ";type=".
std::string escaped(std::string_view path)
{
    // "%" is left alone, so that "%20" in a path stays an escape. "a b#1" becomes "a%20b%231".
    std::string text;
    for (const char c : path)
        text += std::strchr("#? ;", c) ? aaFormat("%%%02X", c) : std::string(1, c);
    return text;
}

// open() creates the handles, sets the lasting options and tests the login. put() and get() then
// go through transfer(), which sets the options of one file, and perform(), which runs it over the
// connection that was kept.
class LocalSession final : public Session {
public:
    using Session::Session;
    ~LocalSession() override
    {
        const AaCancelGuard cancel;
        // Must come before the password is wiped: while libcurl ends the connection, it may still
        // call showDialogue(), which needs password_ to recognise secret lines.
        destroyHandle();
        explicit_bzero(password_.data(), password_.size());
    }

    Result open(const Login& login) override;
    Result close() override
    {
        destroyHandle();
        print.dbg("%s(): sessionId=%d: CURL object cleaned up successfully.", "AaFileFtpClientClose", id_);
        return EAaFileFtpClientRet_Ok;
    }
    Result setDirectory(const char* directory) override
    {
        directory_ = escaped(directory);
        return EAaFileFtpClientRet_Ok;
    }
    Result setOption(u32 option, const SAaFileFtpClientOptValues& values) override;
    Result put(const char* source, const char* destination, u32 type) override;
    Result get(const char* source, const char* destination, u32 failIfExists, u32 attributes,
               u32 type) override;
    Result lastError(i32& error) override
    {
        error = lastError_;
        return EAaFileFtpClientRet_Ok;
    }
    EAaFileFtpClientSessionType type() const override { return EAaFileFtpClientSessionType_Local; }

private:
    // Sets an option. If libcurl refuses it, prints the complaint and returns false.
    template <class Value>
    bool set(const char* function, CURLoption option, Value value, const std::string& complaint)
    {
        // curl_easy_setopt is variadic and cannot convert its argument, hence 0L, 1L and long(...)
        // in the calls. libcurl copies option strings, so a local text is enough, but the error
        // buffer and the data objects must live as long as the handle can use them.
        const CURLcode code = curl().set(curl_, option, value);
        if (code)
            print.err("%s(): sessionId=%d: CURL setopt: %s! CURL: %s", function, id_, complaint.c_str(),
                      getCurlErrorString(code));
        return !code;
    }
    void destroyHandle();
    CURLcode perform();
    bool configure(const Login& login);
    bool verify();
    Result makeUrl(const char* path, std::string& url) const;
    Result transfer(const char* function, const std::string& url, u32 type, AaTransferFile* source,
                    Destination* destination);
    const char* explain(CURLcode code) const { return *errorText_ ? errorText_ : getCurlErrorString(code); }
    static int showDialogue(CURL*, curl_infotype kind, char* text, size_t size, void* session);

    CURL* curl_ = nullptr;
    CURLM* loop_ = nullptr;                      // keeps the connection between transfers
    curl_socket_t connection_ = CURL_SOCKET_BAD; // the socket of the connection that libcurl keeps
    std::string host_, directory_, password_;
    // Set when perform() or finish() fails in transfer(). A later success does not reset it, and a
    // refused option or a failed login does not change it.
    CURLcode lastError_ = CURLE_OK;
    char errorText_[CURL_ERROR_SIZE] = ""; // libcurl may write here until its handle is destroyed
    std::unique_ptr<char[]> streamBuffer_; // of downloads
};

void LocalSession::destroyHandle()
{
    // libcurl sends QUIT and waits for the answer. Without this shutdown, a silent server would delay the
    // call until the time-out.
    if (connection_ != CURL_SOCKET_BAD)
        shutdown(std::exchange(connection_, CURL_SOCKET_BAD), SHUT_RD);
    if (CURL* const handle = std::exchange(curl_, nullptr))
        curl().destroy(handle);
    if (CURLM* const loop = std::exchange(loop_, nullptr))
        curl().destroyLoop(loop);
}

// Like curl_easy_perform, which sometimes misses an event of an FTP transfer and then sleeps for a second.
CURLcode LocalSession::perform()
{
    connection_ = CURL_SOCKET_BAD; // if this thread is cancelled, the socket may already be another one
    static constexpr int longestSleepMs = 20;
    int isRunning = 1, left;
    CURLMcode failure = curl().add(loop_, curl_);
    // A round does what is possible now, and the loop ends when the transfer no longer runs. The
    // wait returns on socket activity or after 20 ms, so a missed event costs about that long
    // instead of a second.
    while (!failure && !(failure = curl().step(loop_, &isRunning)) && isRunning)
        failure = curl().wait(loop_, nullptr, 0, longestSleepMs, nullptr);
    // The loop carries one transfer, so the first message is its result. The code must be copied
    // before remove(), which invalidates the message. If the loop itself failed, there is no
    // message, and CURLE_FAILED_INIT stands for the failure.
    const CURLMsg* result = failure ? nullptr : curl().takeResult(loop_, &left);
    const CURLcode code = result ? result->data.result : CURLE_FAILED_INIT;
    // Asked before remove(), while the handle still belongs to the loop that holds the connection.
    if (curl().get(curl_, CURLINFO_ACTIVESOCKET, &connection_))
        connection_ = CURL_SOCKET_BAD;
    curl().remove(loop_, curl_);
    return code;
}

int LocalSession::showDialogue(CURL*, curl_infotype kind, char* text, size_t size, void* session)
{
    const auto& self = *static_cast<LocalSession*>(session);
    // The other kinds carry transferred data, not the dialogue with the server.
    if (kind != CURLINFO_TEXT && kind != CURLINFO_HEADER_IN && kind != CURLINFO_HEADER_OUT)
        return 0;
    std::string_view line(text, size);
    // In "220 ready\r\n", the last character that is no line break has index 8, so 9 characters
    // remain. If there are only line breaks, npos + 1 is 0 and the line becomes empty.
    line = line.substr(0, line.find_last_not_of("\r\n") + 1);
    // An empty password has to be excluded, because a search for an empty text succeeds in every
    // line and would hide the whole dialogue.
    const bool isSecret = line.starts_with("USER ") || line.starts_with("PASS ") ||
                          (!self.password_.empty() && line.find(self.password_) != line.npos);
    if (!isSecret)
        print.dbg("sessionId=%d: CURL %c %.*s", self.id_,
                  kind == CURLINFO_TEXT        ? '*'
                  : kind == CURLINFO_HEADER_IN ? '<'
                                               : '>',
                  int(line.size()), line.data());
    return 0;
}

bool LocalSession::configure(const Login& login)
{
    static constexpr char function[] = "aaFileFtpClientOpen";
    static constexpr u32 defaultPort = 21;
    const long port =
        login.port ? login.port : aaTransferSetting("qox.service.aafile.ftpclient.server.port", defaultPort);
    const bool isActive = login.mode == EAaFileFtpClientTransferMode_Active;
    const bool isVerbose = AaConfigRadGetValue(print.featureId);
    const std::string credentials =
        login.password ? aaFormat("%s:%s", login.user, login.password) : login.user;
    // INT32_MAX / 1000 is 2147483, so the time-out still fits 32 bits when it is counted in
    // milliseconds.
    const long seconds = std::min<long>(timeout_, INT32_MAX / 1000);
    const auto setTimeout = [&](CURLoption option, const char* which) {
        return set(function, option, seconds,
                   aaFormat("failed to set %s timeout to %u sec", which, timeout_));
    };
    set(function, CURLOPT_CRLF, 0L, "failed to set CRLF conversion");
    set(function, CURLOPT_FTP_FILEMETHOD, long(CURLFTPMETHOD_NOCWD),
        "failed to set directory traversing method");
    // The first refused option ends this chain and makes open() fail. The two settings above stand
    // outside it: a refusal is printed and the session goes on. These options stay in the handle
    // for later transfers. For CURLOPT_FTPPORT, "-" selects active mode with an address that
    // libcurl chooses, and a null pointer selects passive mode.
    return set(function, CURLOPT_BUFFERSIZE, bufferSize,
               aaFormat("cannot set buffer size to %ld bytes", bufferSize)) &&
           set(function, CURLOPT_NOSIGNAL, 1L, "cannot set CURLOPT_NOSIGNAL") &&
           set(function, CURLOPT_PORT, port, "cannot prepare curl for read operation") &&
           set(function, CURLOPT_FTPPORT, isActive ? "-" : nullptr,
               aaFormat("cannot prepare curl for %s transfer mode", isActive ? "active" : "passive")) &&
           set(function, CURLOPT_USERPWD, credentials.c_str(), "failed to set login credentials") &&
           setTimeout(CURLOPT_TIMEOUT, "transfer") && setTimeout(CURLOPT_CONNECTTIMEOUT, "connect") &&
           setTimeout(CURLOPT_FTP_RESPONSE_TIMEOUT, "response") &&
           set(function, CURLOPT_ERRORBUFFER, errorText_, "failed to pass error buffer") &&
           set(function, CURLOPT_READFUNCTION, readSource, "cannot prepare CURL for read operation") &&
           set(function, CURLOPT_WRITEFUNCTION, writeDestination,
               "cannot prepare CURL for write operation") &&
           set(function, CURLOPT_DEBUGFUNCTION, showDialogue, "failed to direct verbose output") &&
           set(function, CURLOPT_DEBUGDATA, this, "failed to direct verbose output") &&
           set(function, CURLOPT_VERBOSE, long(isVerbose),
               aaFormat("failed to %s verbose output", isVerbose ? "enable" : "disable"));
}

// Logs in and lists the start directory, to check the settings.
bool LocalSession::verify()
{
    static constexpr char function[] = "aaFileFtpClientVerifyCurlOptions";
    const std::string url = "ftp://" + host_ + '/';
    print.dbg(
        "%s(): cs->serverAddress = <QOXMCU_65>%s</QOXMCU_65>, cs->serverUrl = <QOXMCU_65>%s</QOXMCU_65>",
        function, host_.c_str(), url.c_str());
    if (!set(function, CURLOPT_WRITEDATA, static_cast<void*>(nullptr),
             "cannot prepare CURL for discarding output") ||
        !set(function, CURLOPT_URL, url.c_str(),
             "failed to set serverUrl to <QOXMCU_65>" + url + "</QOXMCU_65>") ||
        !set(function, CURLOPT_DIRLISTONLY, 1L, "failed to set CURL action \"list directory\""))
        return false;
    // The connection made here stays in the loop, so that the first put or get can use it without
    // a new login.
    if (const CURLcode code = perform()) {
        print.err("%s(): failed to perform CURL action! CURL: %s", function, explain(code));
        return print.fail(false, "%s(): sessionId=%d: failed to verify CURL settings! CURL: %s",
                          "aaFileFtpClientOpen", id_, getCurlErrorString(code));
    }
    // The option would otherwise stay set, and later downloads would receive a list of names
    // instead of the file.
    return set(function, CURLOPT_DIRLISTONLY, 0L, "failed to reset CURL action \"list directory\"");
}

Result LocalSession::open(const Login& login)
{
    // isReady is tested first, because the function pointers may be null without it. If a later
    // step fails, the destructor frees what was created.
    if (!curl().isReady || !(curl_ = curl().create()) || !(loop_ = curl().createLoop()))
        return print.fail(EAaFileFtpClientRet_CurlInitError, "%s(): sessionId=%d: cannot initialize libCURL!",
                          "aaFileFtpClientOpen", id_);
    host_ = login.host;
    // Set before configure() and verify(), because showDialogue() compares the lines of the login
    // with it.
    password_ = login.password ? login.password : "";
    return configure(login) && verify() ? EAaFileFtpClientRet_Ok : EAaFileFtpClientRet_CurlError;
}

Result LocalSession::setOption(u32 option, const SAaFileFtpClientOptValues& values)
{
    static constexpr char function[] = "aaFileFtpClientSetSourceIp";
    if (option != EAaFileFtpClientOption_SourceIP) {
        print.wrn("%s(): sessionId=%d: unsupported option=%u requested!", "AaFileFtpClientSetOpts", id_,
                  option);
        return EAaFileFtpClientRet_UndefinedError;
    }
    // The caller may fill all 48 bytes without a terminating zero, so the length is limited to the
    // array.
    const std::string address(values.sourceIP, aaTextLength(values.sourceIP, sizeof values.sourceIP));
    print.inf("%s(): sessionId=%d: setting sourceIP to <QOXMCU_65>%s</QOXMCU_65>", function, id_,
              address.c_str());
    const CURLcode code = curl().set(curl_, CURLOPT_INTERFACE, address.c_str());
    if (code)
        print.wrn(
            "%s(): sessionId=%d: CURL setopt: failed to set source IP to <QOXMCU_65>%s</QOXMCU_65>! CURL: %s",
            function, id_, address.c_str(), getCurlErrorString(code));
    return code ? EAaFileFtpClientRet_CurlError : EAaFileFtpClientRet_Ok;
}

// For an absolute path, "//" follows the host. libcurl takes this as the root directory of the server.
Result LocalSession::makeUrl(const char* path, std::string& url) const
{
    static constexpr char function[] = "aaFileFtpClientMakeUrl";
    print.dbg("%s(): file path=\"%s\"", function, path);
    // An absolute path ignores the directory. With the directory "/data", "x y" gives
    // "/data/x%20y" after the host, and "/pub/x" gives "//pub/x". If no directory was set, "x"
    // gives "/x", which is relative to the directory after the login.
    const std::string file = escaped(path), directory = *path == '/' ? "" : directory_;
    if (host_.size() + directory.size() + file.size() > addressSize)
        return print.fail(
            EAaFileFtpClientRet_AddressTooLong,
            "%s(): the resulting URL (server-name plus destination file-path) exceeds internal buffer "
            "length.",
            function);
    url = "ftp://" + host_ + directory + '/' + file;
    print.dbg("%s(): resulting URL=<QOXMCU_65>%s</QOXMCU_65>", function, url.c_str());
    return EAaFileFtpClientRet_Ok;
}

// Uploads the source, or downloads to the destination if source is NULL.
Result LocalSession::transfer(const char* function, const std::string& url, u32 type, AaTransferFile* source,
                              Destination* destination)
{
    const bool isUpload = source != nullptr;
    // Options stay in the handle, so these five are set anew for a transfer. The source and
    // destination are local objects of put() and get(), and a pointer left from an earlier
    // transfer would lead to an object that is gone. A type other than Ascii means binary.
    if (!set(function, CURLOPT_TRANSFERTEXT, long(type == EAaFileFtpClientTransferType_Ascii),
             aaFormat("cannot set transfer type to %d", int(type))) ||
        !set(function, CURLOPT_UPLOAD, long(isUpload),
             aaFormat("cannot prepare CURL for %s mode", isUpload ? "upload" : "download")) ||
        !set(function, CURLOPT_URL, url.c_str(), "failed to pass destination URL") ||
        !set(function, CURLOPT_READDATA, source, "cannot prepare CURL for read operation") ||
        !set(function, CURLOPT_WRITEDATA, destination, "cannot prepare CURL for write operation"))
        return EAaFileFtpClientRet_CurlError;
    CURLcode code = perform();
    // Data may still be in the stream buffer, so closing can fail, for example on a full volume.
    // Such a download must not count as complete.
    if (!code && destination && !destination->finish()) {
        // libcurl saw no error here, so its text is cleared and explain() falls back to the
        // general text for this code.
        code = CURLE_WRITE_ERROR;
        *errorText_ = '\0';
    }
    if (!code)
        return EAaFileFtpClientRet_Ok;
    print.err("%s(): sessionId=%d: failed to perform CURL action! CURL: %s", function, id_, explain(code));
    lastError_ = code;
    return EAaFileFtpClientRet_CurlPerformError;
}

Result LocalSession::put(const char* source, const char* destination, u32 type)
{
    static constexpr char function[] = "AaFileFtpClientPut";
    // On the own host, an upload could overwrite its source while reading it. The server knows
    // native paths and not volume paths, so the source is translated before the comparison. If
    // there is no native path, the comparison is skipped.
    if (host_ == "127.0.0.1" || host_ == "[::1]")
        if (const AaFileText native(AaFileGetAbsPath(source));
            native && std::string_view(destination).starts_with(native.get()))
            return print.fail(EAaFileFtpClientRet_FileAlreadyExists,
                              "%s(): sessionId=%d: it is not allowed to copy a file to itself on localhost! "
                              "(src=\"%s\", dest=\"%s\")",
                              function, id_, source, destination);
    AaTransferFile file(source, "r");
    if (!file)
        return print.fail(EAaFileFtpClientRet_FileNotFound,
                          "%s(): sessionId=%d: source file \"%s\" does not exist!", function, id_, source);
    std::string url;
    Result result = makeUrl(destination, url);
    if (!result && !(result = transfer(function, url, type, &file, nullptr)))
        print.dbg("%s(): sessionId=%d: successful FTP PUT of file \"%s\" to \"%s\"", function, id_, source,
                  destination);
    return result;
}

Result LocalSession::get(const char* source, const char* destination, u32 failIfExists, u32, u32 type)
{
    static constexpr char function[] = "AaFileFtpClientGet";
    if (failIfExists && AaTransferFile(destination, "r"))
        return EAaFileFtpClientRet_FileAlreadyExists;
    std::string url;
    if (const Result result = makeUrl(source, url))
        return result;
    Destination file{id_, destination, streamBuffer_};
    const Result result = transfer(function, url, type, nullptr, &file);
    // Must come before the general result: for a refused file, transfer() returns CurlPerformError
    // because of the write error. FileOpenError is more exact, while lastError_ keeps
    // CURLE_WRITE_ERROR.
    if (file.state == Destination::Refused)
        return print.fail(EAaFileFtpClientRet_FileOpenError,
                          "%s(): sessionId=%d: cannot open destination file \"%s\" for writing!", function,
                          id_, destination);
    if (!result)
        print.dbg("%s(): sessionId=%d: successful FTP GET of file \"%s\" to \"%s\"", function, id_, source,
                  destination);
    return result;
}

} // namespace

// The new session has no handles yet. open() must succeed before a transfer or an option is tried.
std::shared_ptr<Session> makeLocalSession(u32 id)
{
    return std::make_shared<LocalSession>(id);
}

} // namespace ftp
