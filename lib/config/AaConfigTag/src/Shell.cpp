// The shell command "tag".
#include "AaMem.h"
#include "AaOptions.h"
#include "AaShell.h"
#include "Print.h"
#include "TagApi.h"
#include <cstdlib>
#include <cstring>

namespace {

void line(const char* text = "")
{
    AaShellPrint("%s\r\n", text);
}

void usage(const char* command)
{
    line();
    line("NAME");
    line("    QOX AaConfig Tag Command");
    line();
    line("USAGE");
    AaShellPrint("    %s [option]...\r\n", command);
    line();
    line("    -a      Prints all configuration tags to console + system log.");
    line("    -r      Reads configuration tag.");
    line("    -s      Stores configuration tag.");
    line("    -w      Writes configuration tag persistently to file.");
    line("    -d      Delete configuration tag.");
    AaShellPrint("     %s -<t>d [parameter]\r\n", command);
    line("         <t> = p: delete public");
    line("         <t> = f: delete persistent from file");
    line();
    line("Command option without parameters may print more help!");
    line();
}

struct Help {
    const char* title;
    char option;
    const char* arguments;
    bool withAny;    // type 0 is offered
    bool withPublic; // "p" is offered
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
    line();
    line(page.title);
    AaShellPrint("Usage:   %s -<t>%c [parameter]%s\r\n", command, page.option, page.arguments);
    for (const Type& type : types)
        if (type.letter != '0' || page.withAny)
            AaShellPrint("         <t> = %c: %s\r\n", type.letter, type.text);
    if (page.withPublic)
        line("         <t> = p: set public");
    line("Examples:");
    const char* const publicMarks[] = {"", "p"};
    for (const char* isPublic : publicMarks) {
        if (*isPublic && !page.withPublic)
            break;
        for (const Type& type : types)
            if (type.letter != '0' || page.withAny)
                AaShellPrint("         %s -%c%s%c config.tag.type.%s%s%s\r\n", command, type.letter, isPublic,
                             page.option, type.name, *page.arguments ? " " : "",
                             *page.arguments ? type.value : "");
    }
    line();
}

enum class Type { None = -1, Any = 0, U16 = 1, U32 = 2, String = 3 };

u32 number(const char* text)
{
    return u32(std::strtoul(text, nullptr, 0));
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
    EAaConfigRet result;
    switch (type) {
    case Type::U16:
        result = isPublic ? AaConfigTagPublicSetU16(tag, u16(number(value)))
                          : AaConfigTagSetU16(tag, u16(number(value)));
        break;
    case Type::U32:
        result =
            isPublic ? AaConfigTagPublicSetU32(tag, number(value)) : AaConfigTagSetU32(tag, number(value));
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
        AaShellPrint("Type (0, 1, 2 or 3) missing!\r\n\r\n");
        return help(name, storeHelp);
    }
    const char* kind = isPublic ? "public " : "";
    if (result)
        AaShellPrint("Configuration tag %sset failed!, result %d\r\n", kind, result);
    else
        AaShellPrint("'%s' = '%s' %sset succesfully\r\n", tag, value, kind);
}

void Command::write(const char* tag, const char* value) const
{
    EAaConfigRet result;
    switch (type) {
    case Type::U16:
        result = AaConfigTagPersistentSetU16(tag, u16(number(value)));
        break;
    case Type::U32:
        result = AaConfigTagPersistentSetU32(tag, number(value));
        break;
    case Type::String:
        result = AaConfigTagPersistentSetString(tag, value);
        break;
    default:
        AaShellPrint("Type (1, 2 or 3) missing!\r\n\r\n");
        return help(name, writeHelp);
    }
    if (result) {
        AaShellPrint("Configuration tag write failed!, result %d\r\n", result);
        return;
    }
    AaShellPrint("'%s' = '%s' written succesfully\r\n", tag, value);
    if (isPublic)
        AaShellPrint("'%s' = '%s' public set succesfully\r\n", tag, value);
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
        AaShellPrint("Type (0, 1, 2 or 3) missing!\r\n\r\n");
        return help(name, readHelp);
    }
    if (result)
        AaShellPrint("Configuration tag read failed!, result %d\r\n", result);
    else if (shown == Type::U16)
        AaShellPrint("%s = 0x%04x (%u)\r\n", tag, word, word);
    else if (shown == Type::U32)
        AaShellPrint("%s = 0x%08x (%u)\r\n", tag, wide, wide);
    else
        AaShellPrint("%s = %.*s\r\n", tag, int(length), static_cast<const char*>(value));
    AaMemUnRef(&value);
}

void Command::remove(const char* tag) const
{
    const EAaConfigRet result = isPersistent ? AaConfigTagPersistentDelete(tag)
                                : isPublic   ? AaConfigTagPublicDelete(tag)
                                             : AaConfigTagDelete(tag);
    if (result)
        AaShellPrint("'%s' could not be deleted, result = %d!\r\n", tag, result);
    else
        AaShellPrint("'%s' succesfully deleted\r\n", tag);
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
        AaShellPrint("too few parameter!\r\n");
    }
}

i32 AaConfigTagShellCommand(i32 argc, char** argv)
{
    if (argc < 2) {
        usage(argv[0]);
        return -1;
    }
    Command command{argv[0]};
    AaOptions options(argc, argv, ":0123pfad:r:s:w:");
    for (int option; (option = options.next()) != -1;) {
        const char* tag = options.argument;
        const i32 left = argc - options.index; // words behind the option's argument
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
                AaShellPrint("Too many parameters. '-d' command requires one parameter\r\n");
            break;
        case ':':
            missingArgument(argv[0], options.option);
            break;
        default:
            AaShellPrint("Unknown option -%c\r\n", options.option);
        }
    }
    return 0;
}

} // namespace

void AaConfigTagAddShellCommands(void)
{
    AaShellAddCommand("tag", "QOX TAG parameter configuration", AaConfigTagShellCommand);
}
