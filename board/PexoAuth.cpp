// Accounts, the SSH daemon and the shell: files in /etc, or in the state folder's copy of it.
#include "AaAccountFiles.h"
#include "PexoState.h"
#include <algorithm>
#include <cerrno>
#include <crypt.h>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <pwd.h>
#include <sstream>
#include <string_view>
#include <unistd.h>
#include <vector>

using namespace pexo;

namespace {

bool plainText(std::string_view text) // without characters that begin a new line or field
{
    return std::ranges::none_of(text, [](unsigned char c) { return c < ' ' || c == 0x7F; });
}

struct Account {
    std::string home;
    uid_t user;
    gid_t group;
};

std::optional<Account> accountOf(const char* user)
{
    char buffer[4096];
    passwd entry, *found = nullptr;
    getpwnam_r(user, &entry, buffer, sizeof buffer, &found);
    return found ? std::optional(Account{found->pw_dir, found->pw_uid, found->pw_gid}) : std::nullopt;
}

// Reads a text file's lines, lets edit change them and writes the file.
i32 editLines(const std::string& path, mode_t newFile,
              const std::function<void(std::vector<std::string>&)>& edit)
{
    std::string text;
    i32 result = readFile(path, text);
    if (result != 0 && result != -ENOENT)
        return result;
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);)
        lines.push_back(line);
    edit(lines);
    text.clear();
    for (const std::string& line : lines)
        text += line + "\n";
    return writeFile(path, text, newFile);
}

// Replaces all lines that begin with key by one, or by none if value is empty.
i32 setLine(const std::string& path, const std::string& key, const std::string& value)
{
    Lock lock;
    return editLines(path, 0644, [&](std::vector<std::string>& lines) {
        std::erase_if(lines, [&](const std::string& line) { return line.starts_with(key); });
        if (!value.empty())
            lines.push_back(key + value);
    });
}

std::string hash(const char* password, const std::string& setting)
{
    auto data = std::make_unique<crypt_data>();
    const char* result = crypt_r(password, setting.c_str(), data.get());
    std::string text = result && *result != '*' ? result : "";
    explicit_bzero(data.get(), sizeof *data);
    return text;
}

// System programs also write /etc/shadow and use the system's lock. Only the board writes the copy.
class ShadowLock {
public:
    ShadowLock()
    {
        if (sealed() && !system_.emplace())
            result_ = -errno;
        else
            board_.emplace();
    }
    i32 result() const { return result_; }

private:
    std::optional<AaAccountLock> system_;
    std::optional<Lock> board_;
    i32 result_ = 0;
};

std::string storedHash(const char* user)
{
    std::string text;
    if (readFile(etc("shadow"), text) != 0 && !sealed())
        readFile("/etc/shadow", text); // until the copy has been written
    std::istringstream lines(text);
    std::string begin = std::string(user) + ":";
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with(begin))
            return line.substr(begin.size(), line.find(':', begin.size()) - begin.size());
    return "*"; // matches no password; with an empty hash, the login would not ask for one
}

i32 storeHash(const char* user, const std::string& value)
{
    std::string begin = std::string(user) + ":";
    const time_t day = time(nullptr) / 86400; // day 0, before the clock is set, would force a password change
    const std::string today = day > 0 ? std::to_string(day) : "";
    return editLines(etc("shadow"), 0600, [&](std::vector<std::string>& lines) {
        auto line = std::ranges::find_if(lines, [&](const std::string& l) { return l.starts_with(begin); });
        if (line == lines.end()) {
            lines.push_back(begin + value + ":" + today + ":0:99999:7:::");
            return;
        }
        size_t hashEnd = std::min(line->find(':', begin.size()), line->size());
        size_t dayEnd = std::min(line->find(':', std::min(hashEnd + 1, line->size())), line->size());
        *line = begin + value + ":" + today + line->substr(dayEnd);
    });
}

i32 refuse(char* message, u32 size, const char* why)
{
    if (message && size)
        snprintf(message, size, "%s", why);
    return PEXO_EREFUSED;
}

constexpr char firstPasswords[] = "auth/first", history[] = "auth/history", settings[] = "auth/settings";

std::string newHash(const char* password)
{
    char salt[CRYPT_GENSALT_OUTPUT_SIZE];
    return crypt_gensalt_rn(nullptr, 0, nullptr, 0, salt, sizeof salt) ? hash(password, salt) : "";
}

// A user's earlier passwords, the oldest first. All hashes share one salt, so that one slow hash of the new
// password is enough to compare it with hundreds.
class History {
public:
    explicit History(const char* user)
        : user_(user), asked_(strtoul(readValues(settings)["history"].c_str(), nullptr, 10))
    {
        std::istringstream hashes(readValues(history)[user]);
        for (std::string one; hashes >> one;)
            known_.push_back(one);
    }

    std::string entryFor(const char* password) const
    {
        return known_.empty() ? newHash(password) : hash(password, known_.back());
    }
    bool forbids(const std::string& entry) const
    {
        return std::find(newest(asked_), known_.end(), entry) != known_.end();
    }
    i32 add(const std::string& entry)
    {
        known_.push_back(entry);
        Values all = readValues(history);
        std::string& mine = all[user_] = "";
        for (auto one = newest(std::max(asked_, keptAnyway)); one != known_.end(); ++one)
            mine += " " + *one;
        return writeValues(history, all);
    }

private:
    static constexpr size_t keptAnyway = 32; // in case the history is switched on later

    std::vector<std::string>::const_iterator newest(size_t count) const
    {
        return known_.end() - ptrdiff_t(std::min(count, known_.size()));
    }

    std::string user_;
    size_t asked_;
    std::vector<std::string> known_;
};

} // namespace

i32 pexo_auth_set_user_password(const char* user, const char* password, char* message, u32 size, u32)
{
    if (!user || !password || !plainText(user) || strchr(user, ':'))
        return -EINVAL;
    if (!accountOf(user))
        return PEXO_ENOUSER;
    if (strlen(password) < 8)
        return refuse(message, size, "The password is too short: it needs at least 8 characters.");
    if (!plainText(password))
        return refuse(message, size, "The password contains a control character.");
    ShadowLock lock;
    if (lock.result())
        return lock.result();
    History earlier(user);
    const std::string entry = earlier.entryFor(password), value = newHash(password);
    if (entry.empty() || value.empty())
        return -EIO;
    if (earlier.forbids(entry))
        return refuse(message, size, "The password has been used before.");
    Values first = readValues(firstPasswords);
    if (first.emplace(user, storedHash(user)).second)
        if (i32 result = writeValues(firstPasswords, first))
            return result;
    // The password is stored last: after any failure, the old one is still valid.
    const Values historyBefore = readValues(history);
    if (i32 result = earlier.add(entry))
        return result;
    const i32 result = storeHash(user, value);
    if (result)
        writeValues(history, historyBefore);
    return result;
}

i32 pexo_auth_reset_user_password(const char* user)
{
    if (!user)
        return -EINVAL;
    ShadowLock lock;
    if (lock.result())
        return lock.result();
    Values first = readValues(firstPasswords);
    if (first.error)
        return first.error;
    auto entry = first.find(user);
    if (entry == first.end())
        return accountOf(user) ? 0 : PEXO_ENOUSER;
    if (i32 result = storeHash(user, entry->second))
        return result;
    first.erase(entry);
    return writeValues(firstPasswords, first);
}

i32 pexo_auth_check_default_password(const char* user, i32* changed)
{
    if (!user || !changed)
        return -EINVAL;
    if (!accountOf(user))
        return PEXO_ENOUSER;
    Values first = readValues(firstPasswords);
    auto entry = first.find(user);
    *changed = entry != first.end() && entry->second != storedHash(user);
    return 0;
}

i32 pexo_auth_set_password_history_len(u32 length)
{
    return setValue(settings, "history", std::to_string(length));
}

// Replaces the user's keys by those that came with the board, if there are any.
i32 pexo_auth_reset_user_ssh_keys(const char* user)
{
    if (!user || !*user || strchr(user, '/'))
        return -EINVAL;
    std::optional<Account> account = accountOf(user);
    if (!account)
        return PEXO_ENOUSER;
    if (!sealed())
        account = {stateFile("home/" + std::string(user) + "/"), geteuid(), getegid()};
    std::string own;
    const i32 result = readFile(stateFile("ssh/" + std::string(user)), own);
    if (result == -ENOENT)
        return aaRemoveKeys(account->home.c_str()) || errno == ENOENT ? 0 : -errno;
    if (result != 0)
        return result;
    const AaDescriptor folder = aaOpenKeysFolder(account->home.c_str(), true);
    return folder && aaReplaceKeys(folder, own, account->user, account->group) == AaReplaceFault::None
               ? 0
               : -errno;
}

// The delay must be the first line: a failed login does not reach the last one.
i32 pexo_auth_set_login_faildelay(u32 microseconds)
{
    const std::string key = "auth optional pam_faildelay.so delay=";
    Lock lock;
    return editLines(etc("pam.d/sshd"), 0644, [&](std::vector<std::string>& lines) {
        if (lines.empty())
            lines.push_back("auth include other"); // the rule that applies without this file
        std::erase_if(lines, [&](const std::string& line) { return line.starts_with(key); });
        lines.insert(lines.begin(), key + std::to_string(microseconds));
    });
}

static std::string sshdConfiguration()
{
    return etc("ssh/sshd_config.d/10-qox.conf");
}

i32 pexo_sshd_set_parameter(const char* name, const char* value, bool)
{
    static const char* const known[] = {"ClientAliveInterval", "ClientAliveCountMax", "MACs",
                                        "KexAlgorithms"};
    if (!name || !value || !*value || !plainText(value) || strchr(value, ' ') ||
        std::ranges::none_of(known, [&](const char* one) { return strcmp(one, name) == 0; }))
        return -EINVAL;
    return setLine(sshdConfiguration(), std::string(name) + " ", value);
}

i32 pexo_sshd_set_banner(const char* text, u32)
{
    if (!text)
        return -EINVAL;
    std::string file = etc("ssh/qox_banner");
    if (i32 result = writeFile(file, text))
        return result;
    const i32 result = setLine(sshdConfiguration(), "Banner ", *text ? file : "none");
    return result ? result : pexo_sshd_config_reload();
}

i32 pexo_auth_set_restricted_root_access_state(bool rootMayLogIn)
{
    const i32 result = setLine(sshdConfiguration(), "PermitRootLogin ", rootMayLogIn ? "yes" : "no");
    return result ? result : pexo_sshd_config_reload();
}

i32 pexo_auth_get_restricted_root_access_state(i32* rootMayLogIn)
{
    if (!rootMayLogIn)
        return -EINVAL;
    std::string text;
    readFile(sshdConfiguration(), text);
    *rootMayLogIn = text.find("PermitRootLogin no") == std::string::npos;
    return 0;
}

constexpr char sshdPidFile[] = "/run/sshd.pid";

// Waits until sshd has written its pid file again, which means that it listens. Until then, the old settings
// are in use and sshd would miss another signal.
static i32 awaitSshd(pid_t pid, const struct stat& before)
{
    using namespace std::chrono;
    for (const auto end = steady_clock::now() + 10s; steady_clock::now() < end;
         std::this_thread::sleep_for(2ms)) {
        struct stat now;
        if (stat(sshdPidFile, &now) == 0 && now.st_size > 0 &&
            (now.st_ino != before.st_ino || now.st_mtim.tv_nsec != before.st_mtim.tv_nsec))
            return 0;
        if (kill(pid, 0) != 0)
            return -errno;
    }
    return -ETIMEDOUT;
}

// Signals only the node's own sshd. Returns 0 if none is running.
i32 pexo_sshd_config_reload(void)
{
    static std::mutex oneAtATime;
    const std::lock_guard lock(oneAtATime);
    std::string text, name;
    struct stat before;
    if (!sealed() || stat(sshdPidFile, &before) != 0 || readFile(sshdPidFile, text) != 0)
        return 0;
    pid_t pid = pid_t(strtol(text.c_str(), nullptr, 10));
    if (pid <= 1 || readFile("/proc/" + std::to_string(pid) + "/comm", name) != 0 || name != "sshd\n")
        return 0;
    return kill(pid, SIGHUP) == 0 ? awaitSshd(pid, before) : -errno;
}

i32 pexo_sshd_restart(void)
{
    return pexo_sshd_config_reload(); // sshd restarts itself on this signal
}

i32 pexo_security_has_cryptoagent(i32* available)
{
    if (!available)
        return -EINVAL;
    std::error_code ignored;
    *available = std::filesystem::is_directory(etc("keys.d"), ignored);
    return 0;
}

i32 pexo_security_is_secure_env(i32* secure)
{
    if (!secure)
        return -EINVAL;
    *secure = readValues("board")["secure"] == "1";
    return 0;
}

i32 pexo_security_set_shell_timeout(u32 seconds)
{
    return writeFile(etc("profile.d/qox.sh"), "TMOUT=" + std::to_string(seconds) + "\n");
}
