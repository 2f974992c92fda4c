// The shell command "tag".
#include "AaMem.h"
#include "AaOptions.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "AaConfigTagInternal.h"
#include <cstdlib>
#include <cstring>

namespace {

void usage(const char* command)
{
    aaShellUsage(command, "QOX AaConfig Tag Command",
                 {"    %s [option]...", "",
                  "    -a      Prints all configuration tags to console + system log.",
                  "    -r      Reads configuration tag.", "    -s      Stores configuration tag.",
                  "    -w      Writes configuration tag persistently to file.",
                  "    -d      Delete configuration tag.", "     %s -<t>d [parameter]",
                  "         <t> = p: delete public", "         <t> = f: delete persistent from file", "",
                  "Command option without parameters may print more help!", ""});
}

struct Help {
    const char* title;
    char option;
    const char* arguments;
    bool withAny;    // type 0 is allowed
    bool withPublic; // "p" is allowed
};
constexpr Help storeHelp = {"Command: Store configuration tag", 's', " [value]", true, true};
constexpr Help writeHelp = {"Command: Write configuration tag persistently to file", 'w', " [value]", false,
                            true};
constexpr Help readHelp = {"Command: Read configuration tag", 'r', "", true, false};

void help(const char* command, const Help& page)
{
    struct Type {
        char letter;
        const char* text;
        const char* name;
        const char* value;
    };
    constexpr Type types[] = {{'0', "type don't care", "any", "1"},
                              {'1', "type u16", "u16", "1"},
                              {'2', "type u32", "u32", "65000"},
                              {'3', "type string", "string", "this_is_a_string"}};
    aaShellLine();
    aaShellLine("%s", page.title);
    aaShellLine("Usage:   %s -<t>%c [parameter]%s", command, page.option, page.arguments);
    for (const Type& type : types)
        if (type.letter != '0' || page.withAny)
            aaShellLine("         <t> = %c: %s", type.letter, type.text);
    if (page.withPublic)
        aaShellLine("         <t> = p: set public");
    aaShellLine("Examples:");
    const char* const publicMarks[] = {"", "p"};
    for (const char* isPublic : publicMarks) {
        if (*isPublic && !page.withPublic)
            break;
        for (const Type& type : types)
            if (type.letter != '0' || page.withAny)
                aaShellLine("         %s -%c%s%c config.tag.type.%s%s%s", command, type.letter, isPublic,
                            page.option, type.name, *page.arguments ? " " : "",
                            *page.arguments ? type.value : "");
    }
    aaShellLine();
}

enum class Type { None = -1, Any = 0, U16 = 1, U32 = 2, String = 3 };

// Returns false if the text is not a number, or too large for the type.
bool parse(Type type, const char* text, u32& number)
{
    if (type != Type::U16 && type != Type::U32)
        return true;
    const i64 most = type == Type::U16 ? UINT16_MAX : UINT32_MAX;
    char* end = nullptr;
    const i64 value = std::strtoll(text, &end, 0);
    number = u32(value);
    return end != text && !*end && value <= most && value >= -most / 2 - 1;
}
u32 sizeOf(const char* text)
{
    return u32(std::strlen(text) + 1);
}

struct Command {
    const char* name;
    Type type = Type::None;
    bool isPublic = false;
    bool isPersistent = false;

    void store(const char* tag, const char* value) const;
    void write(const char* tag, const char* value) const;
    void read(const char* tag) const;
    void remove(const char* tag) const;
};

void Command::store(const char* tag, const char* value) const
{
    const char* kind = isPublic ? "public " : "";
    EAaConfigRet result;
    u32 number = 0;
    if (!parse(type, value, number))
        return aaShellLine("Configuration tag %sset failed!, result %d", kind, EAaConfigRet_InvalidParameter);
    switch (type) {
    case Type::U16:
        result = isPublic ? AaConfigTagPublicSetU16(tag, u16(number)) : AaConfigTagSetU16(tag, u16(number));
        break;
    case Type::U32:
        result = isPublic ? AaConfigTagPublicSetU32(tag, number) : AaConfigTagSetU32(tag, number);
        break;
    case Type::String:
        result = isPublic ? AaConfigTagPublicSetString(tag, value, sizeOf(value))
                          : AaConfigTagSetString(tag, value);
        break;
    case Type::Any:
        result = isPublic ? AaConfigTagPublicSet(tag, value, sizeOf(value))
                          : AaConfigTagSet(tag, value, sizeOf(value));
        break;
    default:
        aaShellLine("Type (0, 1, 2 or 3) missing!\r\n");
        return help(name, storeHelp);
    }
    if (result)
        aaShellLine("Configuration tag %sset failed!, result %d", kind, result);
    else
        aaShellLine("'%s' = '%s' %sset succesfully", tag, value, kind);
}

void Command::write(const char* tag, const char* value) const
{
    EAaConfigRet result;
    u32 number = 0;
    if (!parse(type, value, number))
        return aaShellLine("Configuration tag write failed!, result %d", EAaConfigRet_InvalidParameter);
    switch (type) {
    case Type::U16:
        result = AaConfigTagPersistentSetU16(tag, u16(number));
        break;
    case Type::U32:
        result = AaConfigTagPersistentSetU32(tag, number);
        break;
    case Type::String:
        result = AaConfigTagPersistentSetString(tag, value);
        break;
    default:
        aaShellLine("Type (1, 2 or 3) missing!\r\n");
        return help(name, writeHelp);
    }
    if (result) {
        aaShellLine("Configuration tag write failed!, result %d", result);
        return;
    }
    aaShellLine("'%s' = '%s' written succesfully", tag, value);
    if (isPublic)
        aaShellLine("'%s' = '%s' public set succesfully", tag, value);
}

void Command::read(const char* tag) const
{
    void* value = nullptr;
    u32 length = 0;
    u16 word = 0;
    u32 wide = 0;
    EAaConfigRet result = EAaConfigRet_Ok;
    Type shown = type;
    switch (type) {
    case Type::U16:
        result = AaConfigTagGetU16(tag, &word);
        break;
    case Type::U32:
        result = AaConfigTagGetU32(tag, &wide);
        break;
    case Type::String:
        result = AaConfigTagGetString(tag, &value, &length);
        break;
    case Type::Any:
        result = AaConfigTagGet(tag, &value, &length);
        shown = length == sizeof word ? Type::U16 : length == sizeof wide ? Type::U32 : Type::String;
        if (!result && shown == Type::U16)
            std::memcpy(&word, value, sizeof word);
        if (!result && shown == Type::U32)
            std::memcpy(&wide, value, sizeof wide);
        break;
    default:
        aaShellLine("Type (0, 1, 2 or 3) missing!\r\n");
        return help(name, readHelp);
    }
    if (result)
        aaShellLine("Configuration tag read failed!, result %d", result);
    else if (shown == Type::U16)
        aaShellLine("%s = 0x%04x (%u)", tag, word, word);
    else if (shown == Type::U32)
        aaShellLine("%s = 0x%08x (%u)", tag, wide, wide);
    else
        aaShellLine("%s = %.*s", tag, int(length), static_cast<const char*>(value));
    AaMemUnRef(&value);
}

void Command::remove(const char* tag) const
{
    const EAaConfigRet result = isPersistent ? AaConfigTagPersistentDelete(tag)
                                : isPublic   ? AaConfigTagPublicDelete(tag)
                                             : AaConfigTagDelete(tag);
    if (result)
        aaShellLine("'%s' could not be deleted, result = %d!", tag, result);
    else
        aaShellLine("'%s' succesfully deleted", tag);
}

void missingArgument(const char* command, int option)
{
    switch (option) {
    case 's':
        return help(command, storeHelp);
    case 'w':
        return help(command, writeHelp);
    case 'r':
        return help(command, readHelp);
    default:
        aaShellLine("too few parameter!");
    }
}

i32 AaConfigTagShellCommand(i32 argc, char** argv)
{
    if (argc < 2) {
        usage(argv[0]);
        return -1;
    }
    Command command{argv[0]};
    AaOptions options(argc, argv, ":0123pfad:r:s=w=");
    for (int option; (option = options.next()) != -1;) {
        const char* tag = options.argument;
        const i32 left = argc - options.index; // number of words after the option's argument
        switch (option) {
        case '0':
        case '1':
        case '2':
        case '3':
            command.type = Type(option - '0');
            break;
        case 'p':
            command.isPublic = true;
            break;
        case 'f':
            command.isPersistent = true;
            break;
        case 'a':
            AaConfigTagDumpTree(1);
            break;
        case 's':
            left == 1 ? command.store(tag, argv[options.index]) : help(argv[0], storeHelp);
            return 0;
        case 'w':
            left == 1 ? command.write(tag, argv[options.index]) : help(argv[0], writeHelp);
            return 0;
        case 'r':
            left == 0 ? command.read(tag) : help(argv[0], readHelp);
            return 0;
        case 'd':
            if (left == 0)
                command.remove(tag);
            else
                aaShellLine("Too many parameters. '-d' command requires one parameter");
            break;
        case ':':
            missingArgument(argv[0], options.option);
            break;
        case '?':
            aaShellLine("Unknown option -%c", options.option);
            [[fallthrough]];
        default:
            usage(argv[0]);
        }
    }
    return 0;
}

} // namespace

void AaConfigTagAddShellCommands(void)
{
    AaShellAddCommand("tag", "QOX TAG parameter configuration", AaConfigTagShellCommand);
}
