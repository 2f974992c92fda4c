// Accounts, the SSH daemon and the shell, as files under /etc or the state folder's stand-in for it.
#include "PexoState.h"
#include <algorithm>
#include <cerrno>
#include <crypt.h>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <functional>
#include <memory>
#include <pwd.h>
#include <shadow.h>
#include <sstream>
#include <string_view>
#include <unistd.h>
#include <vector>

using namespace pexo;

namespace {

bool plainText(std::string_view text) // nothing that could begin another line or field
{
    return std::ranges::none_of(text, [](unsigned char c) { return c < ' ' || c == 0x7F; });
}

std::string homeOf(const char* user)
{
    char buffer[4096];
    passwd account, *found = nullptr;
    getpwnam_r(user, &account, buffer, sizeof buffer, &found);
    return found ? found->pw_dir : "";
}

// Changes a text file line by line; edit gets its lines.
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

// Keeps one line that begins with key, or none when value is empty.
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

// The system's own programs lock the shadow file too.
class ShadowLock {
public:
    ShadowLock() : held_(sealed() && lckpwdf() == 0) {}
    ~ShadowLock()
    {
        if (held_)
            ulckpwdf();
    }
    ShadowLock(const ShadowLock&) = delete;
    ShadowLock& operator=(const ShadowLock&) = delete;

private:
    bool held_;
    Lock board_;
};

std::string storedHash(const char* user)
{
    std::string text;
    if (readFile(etc("shadow"), text) != 0 && !sealed())
        readFile("/etc/shadow", text); // where a stand-in starts from
    std::istringstream lines(text);
    std::string begin = std::string(user) + ":";
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with(begin))
            return line.substr(begin.size(), line.find(':', begin.size()) - begin.size());
    return "";
}

i32 storeHash(const char* user, const std::string& value)
{
    std::string begin = std::string(user) + ":";
    std::string today = std::to_string(time(nullptr) / 86400);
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

bool usedBefore(const char* user, const char* password, u32 remembered)
{
    std::istringstream hashes(readValues(history)[user]);
    std::vector<std::string> known;
    for (std::string one; hashes >> one;)
        known.push_back(one);
    if (known.size() > remembered)
        known.erase(known.begin(), known.end() - remembered);
    return std::ranges::any_of(known, [&](const std::string& one) { return hash(password, one) == one; });
}

} // namespace

i32 pexo_auth_set_user_password(const char* user, const char* password, char* message, u32 size, u32)
{
    if (!user || !password || !plainText(user) || strchr(user, ':'))
        return -EINVAL;
    if (homeOf(user).empty())
        return PEXO_ENOUSER;
    if (strlen(password) < 8)
        return refuse(message, size, "The password is too short: it needs at least 8 characters.");
    if (!plainText(password))
        return refuse(message, size, "The password contains a control character.");
    ShadowLock lock;
    u32 remembered = u32(strtoul(readValues(settings)["history"].c_str(), nullptr, 10));
    if (remembered && usedBefore(user, password, remembered))
        return refuse(message, size, "The password has been used before.");
    char salt[CRYPT_GENSALT_OUTPUT_SIZE];
    if (!crypt_gensalt_rn(nullptr, 0, nullptr, 0, salt, sizeof salt))
        return -errno;
    std::string value = hash(password, salt);
    if (value.empty())
        return -EIO;
    Values first = readValues(firstPasswords);
    if (first.emplace(user, storedHash(user)).second)
        if (i32 result = writeValues(firstPasswords, first))
            return result;
    if (i32 result = storeHash(user, value))
        return result;
    Values known = readValues(history);
    std::string& mine = known[user];
    mine += " " + value;
    while (std::ranges::count(mine, ' ') > 32)
        mine.erase(0, mine.find(' ', 1));
    return writeValues(history, known);
}

i32 pexo_auth_reset_user_password(const char* user)
{
    if (!user)
        return -EINVAL;
    ShadowLock lock;
    Values first = readValues(firstPasswords);
    auto entry = first.find(user);
    if (entry == first.end())
        return homeOf(user).empty() ? PEXO_ENOUSER : 0;
    if (i32 result = storeHash(user, entry->second))
        return result;
    first.erase(entry);
    return writeValues(firstPasswords, first);
}

i32 pexo_auth_check_default_password(const char* user, i32* changed)
{
    if (!user || !changed)
        return -EINVAL;
    if (homeOf(user).empty())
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

// Back to the board's own keys for that user, which may be none.
i32 pexo_auth_reset_user_ssh_keys(const char* user)
{
    if (!user || !*user || strchr(user, '/'))
        return -EINVAL;
    std::string home = homeOf(user);
    if (home.empty())
        return PEXO_ENOUSER;
    std::string keys = (sealed() ? home : stateFile("home/" + std::string(user))) + "/.ssh/authorized_keys";
    std::string own;
    if (readFile(stateFile("ssh/" + std::string(user)), own) == 0)
        return writeFile(keys, own, 0600);
    return unlink(keys.c_str()) == 0 || errno == ENOENT ? 0 : -errno;
}

i32 pexo_auth_set_login_faildelay(u32 microseconds)
{
    return setLine(etc("pam.d/sshd"), "auth optional pam_faildelay.so delay=", std::to_string(microseconds));
}

static std::string sshdConfiguration()
{
    return etc("ssh/sshd_config.d/10-qox.conf");
}

i32 pexo_sshd_set_parameter(const char* name, const char* value, bool)
{
    static const char* const known[] = {"ClientAliveInterval", "ClientAliveCountMax", "MACs",
                                        "KexAlgorithms"};
    if (!name || !value || !*value || !plainText(value) ||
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
    return setLine(sshdConfiguration(), "Banner ", *text ? file : "none");
}

i32 pexo_auth_set_restricted_root_access_state(bool rootMayLogIn)
{
    return setLine(sshdConfiguration(), "PermitRootLogin ", rootMayLogIn ? "yes" : "no");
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

// The node's own daemon only; without one there is nobody to tell.
i32 pexo_sshd_config_reload(void)
{
    std::string text, name;
    if (!sealed() || readFile("/run/sshd.pid", text) != 0)
        return 0;
    pid_t pid = pid_t(strtol(text.c_str(), nullptr, 10));
    if (pid <= 1 || readFile("/proc/" + std::to_string(pid) + "/comm", name) != 0 || name != "sshd\n")
        return 0;
    return kill(pid, SIGHUP) == 0 ? 0 : -errno;
}

i32 pexo_sshd_restart(void)
{
    return pexo_sshd_config_reload();
} // it starts itself anew on that signal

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
