#include "CommandTable.h"
#include "AaAssert.h"
#include "AaClock.h"
#include "AaConfigTag.h"
#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <pthread.h>
#include <string_view>
#include <vector>

namespace {
constexpr char countTag[] = "qox.service.aashell.commands.count.max";
constexpr u32 defaultLimit = 64;
constexpr u32 highestLimit = 256;
constexpr u32 textLimit = 120; // the longest name or description, with its NUL
constexpr u32 stopMs = 1000;
constexpr char separators[] = " \t\n\r";

pthread_rwlock_t lock = PTHREAD_RWLOCK_INITIALIZER;
std::vector<SAaShellCommand>& rows = *new std::vector<SAaShellCommand>;
std::atomic<u32> limit{0}; // 0: there is no table

class Writer {
public:
    Writer() { AA_ASSERT(pthread_rwlock_wrlock(&lock) == 0); }
    ~Writer() { AA_ASSERT(pthread_rwlock_unlock(&lock) == 0); }
    Writer(const Writer&) = delete;
    Writer& operator=(const Writer&) = delete;
};

SAaShellCommand* find(std::string_view name)
{
    const auto row = std::find_if(rows.begin(), rows.end(), [name](auto& r) { return name == r.name; });
    return row == rows.end() ? nullptr : &*row;
}

void release(SAaShellCommand& row)
{
    free(row.name);
    free(row.description);
}

bool goodName(const char* caller, const char* name)
{
    if (strnlen(name, textLimit) == textLimit)
        print.err("%s: Invalid parameter, name too long, max %u characters allowed", caller, textLimit);
    else if (!*name)
        print.err("%s: Invalid parameter, given command name is empty", caller);
    else if (std::any_of(name, name + strlen(name), [](unsigned char c) { return isspace(c); }))
        print.err("%s: Invalid parameter, command '%s' contains whitespaces", caller, name);
    else
        return true;
    return false;
}

u32 readLimit()
{
    static constexpr char step[] = "AaShellCommandInit";
    u32 value = 0;
    if (AaConfigTagGetU32(countTag, &value)) {
        print.dbg("%s: %s tag not set, default value %u in use", step, countTag, defaultLimit);
        return defaultLimit;
    }
    if (value > highestLimit) {
        print.wrn("%s: value of tag %s = %u is too high - the biggest value %d in use", step, countTag, value,
                  highestLimit);
        return highestLimit;
    }
    if (value < defaultLimit) {
        print.wrn("%s: value of tag %s = %u is too low - default value %d in use", step, countTag, value,
                  defaultLimit);
        return defaultLimit;
    }
    print.dbg("%s: new maximum number of commands = %u", step, value);
    return value;
}

// Print only after releasing the lock, because the thread that handles the print may need the lock.
i32 append(const char* name, const char* description, TAaShellCommandCallback callback)
{
    static constexpr char step[] = "AaShellAddCommand";
    SAaShellCommand row{strdup(name), strdup(description), -1, callback};
    i32 result = row.name && row.description ? 0 : -3;
    bool known = false;
    u32 count = 0;
    if (result == 0) {
        Writer held;
        count = u32(rows.size());
        known = find(name);
        if (count >= limit)
            result = -2;
        else if (known)
            result = -1;
        else
            rows.push_back(row);
    }
    if (result == 0) {
        print.dbg("%s: new command added '%s' [%s] callback=%p count=%u", step, name, description,
                  reinterpret_cast<void*>(callback), count + 1);
        return 0;
    }
    if (result == -3)
        print.err("%s: out of memory for %s", step, row.name ? "description" : "name");
    else if (result == -2)
        print.wrn("%s: Unable to add new command '%s', no space left, limit=%u count=%u", step, name,
                  limit.load(), count);
    else
        print.wrn("%s: Unable to add new command '%s', command already exists", step, name);
    release(row);
    return result;
}
} // namespace

ShellTableReader::ShellTableReader()
{
    AA_ASSERT(pthread_rwlock_rdlock(&lock) == 0);
}

ShellTableReader::~ShellTableReader()
{
    AA_ASSERT(pthread_rwlock_unlock(&lock) == 0);
}

void AaShellCommandInit()
{
    if (limit) {
        print.wrn("%s: multiple attempts detected - data already initialized", __func__);
        return;
    }
    const u32 wanted = readLimit();
    {
        Writer held;
        rows.reserve(wanted);
        limit = wanted;
    }
    print.dbg("%s: data initialized, commands limit=%u, rwLock=%p", __func__, wanted,
              static_cast<void*>(&lock));
}

void AaShellCommandsDeinit()
{
    const timespec until = aaDeadline(stopMs);
    if (pthread_rwlock_clockwrlock(&lock, CLOCK_MONOTONIC, &until) != 0)
        return; // a command still runs
    std::for_each(rows.begin(), rows.end(), release);
    rows.clear();
    limit = 0;
    pthread_rwlock_unlock(&lock);
}

i32 AaShellAddCommand(const char* name, const char* description, TAaShellCommandCallback callback)
{
    if (!aaShellIsStarted()) {
        print.err("%s: not initialized", __func__);
        return -3;
    }
    if (!name || !description || !callback) {
        print.err("%s: Add command aborted, invalid parameters name=%p, description=%p, callback=%p",
                  __func__, static_cast<const void*>(name), static_cast<const void*>(description),
                  reinterpret_cast<void*>(callback));
        return -1;
    }
    if (!goodName(__func__, name))
        return -1;
    if (strnlen(description, textLimit) == textLimit) {
        print.err("%s: Add command aborted, description too long, max %u characters allowed", __func__,
                  textLimit);
        return -1;
    }
    if (!limit) {
        print.wrn("%s: Unable to add command '%s', AaShell not initialized", __func__, name);
        return -3;
    }
    return append(name, description, callback);
}

i32 AaShellDeleteCommand(const char* name)
{
    if (!aaShellIsStarted()) {
        print.err("%s: not initialized", __func__);
        return -3;
    }
    if (!name) {
        print.err("%s: Delete command aborted, invalid parameters name=%p", __func__,
                  static_cast<const void*>(name));
        return -1;
    }
    if (!goodName(__func__, name))
        return -1;
    if (!limit) {
        print.wrn("%s: Unable to delete command '%s', AaShell not initialized", __func__, name);
        return -3;
    }
    bool found = false;
    u32 count = 0;
    {
        Writer held;
        if (SAaShellCommand* row = find(name)) {
            found = true;
            release(*row);
            rows.erase(rows.begin() + (row - rows.data()));
        }
        count = u32(rows.size());
    }
    if (!found) {
        print.wrn("%s: Unable to delete command '%s', command not found", __func__, name);
        return -2;
    }
    print.dbg("%s: command '%s' successfully removed, all commands=%u OUT", __func__, name, count);
    return 0;
}

void AaShellCommandForEachUnsafe(void (*function)(const SAaShellCommand* row, void* argument), void* argument)
{
    for (const SAaShellCommand& row : rows)
        function(&row, argument);
}

i32 AaShellCommandDetectAndExecute(i32 argc, char** argv)
{
    if (!limit)
        return -3;
    if (argc < 1)
        return -1;
    print.dbg("%s: Command : argc = %d", __func__, argc);
    for (i32 i = 0; i < argc; ++i)
        print.dbg("%s: argv[%d] = %s", __func__, i, argv[i]);
    {
        ShellTableReader held;
        if (const SAaShellCommand* row = find(argv[0])) {
            print.dbg("%s: Call user callback for command '%s'", __func__, row->name);
            const i32 result = row->callback(argc, argv);
            print.dbg("%s: Command completed: result = %d", __func__, result);
            return result;
        }
    }
    AaShellPrint("'%s' is not a valid command\r\n", argv[0]);
    return -1;
}

i32 AaShellCommandFeatureIdGet(const char* name)
{
    if (!aaShellIsStarted()) {
        print.err("%s: not initialized", __func__);
        return -1;
    }
    ShellTableReader held;
    const SAaShellCommand* row = name ? find(name) : nullptr;
    if (!row)
        return -1;
    print.dbg("%s: featureId for command '%s' = 0x%x", __func__, name, row->featureId);
    return row->featureId;
}

i32 AaShellCommandFeatureIdSet(const char* name, u32 featureId)
{
    if (!limit)
        return 1;
    i32 present = -1;
    bool found = false;
    {
        Writer held;
        if (SAaShellCommand* row = find(name)) {
            found = true;
            if (featureId != u32(-1))
                present = row->featureId;
            if (present == -1)
                row->featureId = i32(featureId);
        }
    }
    if (!found) {
        print.err("%s: Feature id update to 0x%x failed. Command %s not found", __func__, featureId, name);
        return 3;
    }
    if (present != -1) {
        print.err("%s: Feature id update to 0x%x for command %s not allowed. Current feature id 0x%x",
                  __func__, featureId, name, present);
        return 4;
    }
    print.dbg("%s: featureId for command '%s' = 0x%x", __func__, name, featureId);
    return 0;
}

i32 AaShellCommandFeatureIdParse(const char* line)
{
    ShellTableReader held;
    const SAaShellCommand* row = find({line, strcspn(line, separators)});
    return row ? row->featureId : -1;
}

i32 AaShellGetFeatureIdForCommand(const char* name)
{
    return AaShellCommandFeatureIdGet(name);
}
