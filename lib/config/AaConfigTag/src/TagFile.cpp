#include "TagFile.h"
#include "AaConfigFiles.h"
#include "AaConfigTagFiles.h"
#include "AaFile.h"
#include "AaStartupMode.h"
#include "EarlyTagTable.h"
#include "Print.h"
#include "AaConfigTagInternal.h"
#include "TagXml.h"
#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string_view>

namespace {

// Reads the file through its volume. Uses its native path while there are no volumes, or if it lies on none.
int readFileData(const char* path, std::string& text)
{
    const std::string_view name(path);
    if (!useEarlyTagTbl && !name.starts_with("/tmp") && !name.starts_with("/opt")) {
        print.dbg("%s: AaFileOpen(%s)", __func__, path);
        const std::string native = aaConfigNativePath(path);
        if (!native.empty())
            if (const int error = aaSafeFileRead(native, text); error != ENOENT)
                return error;
    }
    print.dbg("%s: fopen(%s)", __func__, path);
    return aaSafeFileRead(path, text);
}

// Fills the value according to the type. Prints a warning and returns false if type or text is invalid.
bool parseTagData(const TagElement& element, SAaConfigTagData& tag)
{
    if (element.text.size() >= AACONFIG_TAG_VALUE_SIZE ||
        (element.text.empty() && element.type != "string")) {
        print.wrn("%s: tag '%s' has invalid value attribute", __func__, tag.name);
        return false;
    }
    if (!element.type) {
        print.wrn("%s: tag %s has't type attribute", __func__, tag.name);
        return false;
    }
    const unsigned long number = std::strtoul(element.text.c_str(), nullptr, 0);
    if (*element.type == "u16") {
        const u16 value = u16(number);
        tag.type = EAaConfigTagType_U16;
        tag.length = sizeof value;
        std::memcpy(tag.value, &value, sizeof value);
    } else if (*element.type == "u32") {
        const u32 value = u32(number);
        tag.type = EAaConfigTagType_U32;
        tag.length = sizeof value;
        std::memcpy(tag.value, &value, sizeof value);
    } else if (*element.type == "string") {
        tag.type = EAaConfigTagType_String;
        tag.length = u32(element.text.size() + 1);
        std::memcpy(tag.value, element.text.c_str(), tag.length);
    } else {
        print.wrn("%s: tag '%s' has invalid type attribute: %u", __func__, tag.name, tag.type);
        return false;
    }
    return true;
}

bool parseTagElement(const TagElement& element, SAaConfigTagData& tag)
{
    if (!element.name || !isConfigTagNameValid(element.name->c_str())) {
        print.wrn("%s: tag element with invalid name attribute detected", __func__);
        return false;
    }
    std::strcpy(tag.name, element.name->c_str());
    return parseTagData(element, tag);
}

// The parser replaces these before it reads the markup.
constexpr std::string_view entities[] = {"&amp;",  "&lt;",   "&gt;",    "&quot;", "&apos;", "&aring;",
                                         "&auml;", "&ouml;", "&Aring;", "&Auml;", "&Ouml;"};

// Escapes '&' where the parser would replace it. All other characters stay as they are.
std::string escaped(std::string_view text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto isHere = [&](std::string_view entity) { return text.substr(i).starts_with(entity); };
        result += text[i];
        if (text[i] == '&' && std::ranges::any_of(entities, isHere))
            result += "amp;";
    }
    return result;
}

// Whether the text has outer blanks. The parser removes them from names, and from texts unless the element
// keeps them.
bool hasOuterBlanks(std::string_view text)
{
    const auto isBlank = [](char c) { return std::isspace(static_cast<unsigned char>(c)); };
    return !text.empty() && (isBlank(text.front()) || isBlank(text.back()));
}

std::string tagLine(const SAaConfigTagData& tag)
{
    const char* type = "string";
    const char* space = "";
    std::string value;
    if (tag.type == EAaConfigTagType_U16) {
        u16 number;
        std::memcpy(&number, tag.value, sizeof number);
        type = "u16";
        value = std::to_string(number);
    } else if (tag.type == EAaConfigTagType_U32) {
        u32 number;
        std::memcpy(&number, tag.value, sizeof number);
        type = "u32";
        value = std::to_string(number);
    } else {
        value = escaped(reinterpret_cast<const char*>(tag.value));
        if (hasOuterBlanks(value))
            space = " xml:space=\"preserve\"";
    }
    return "    <tag name=\"" + escaped(tag.name) + "\" type=\"" + type + "\"" + space + ">" + value +
           "</tag>\n";
}

EAaConfigRet readPersistentTags(TagList& tags)
{
    if (!pcfFilePath || !pcfFilePath[0]) {
        print.err("%s: Configuration file location not set.", "AaConfigTagReadTagsFromFile");
        return EAaConfigRet_Failure;
    }
    switch (aaTagFileParse(pcfFilePath, tags)) {
    case TagFileState::Unreadable:
        return EAaConfigRet_Failure;
    case TagFileState::Unparsable:
        return aaConfigKeepDamaged(aaConfigNativePath(pcfFilePath)) ? EAaConfigRet_Ok : EAaConfigRet_Failure;
    default:
        return EAaConfigRet_Ok;
    }
}

EAaConfigRet writePersistentTags(const TagList& tags)
{
    constexpr const char* function = "AaConfigTagWriteTagsToFile";
    print.dbg("%s: Writing to %s", function, pcfFilePath);
    const bool exists = AaFileExists(pcfFilePath);
    if (!exists)
        print.inf("%s: File '%s' will be created", function, pcfFilePath);
    const std::string native = aaConfigNativePath(pcfFilePath);
    const int error =
        native.empty() ? ENOENT : aaSafeFileWrite(native, aaTagFileText(tags), aaConfigFileOwner());
    if (error) {
        print.err("%s: File '%s' cannot be written, errno = %d", function, pcfFilePath, error);
        return EAaConfigRet_Failure;
    }
    return AaConfigSetFileOwnerAndPermissionIfNeeded(!exists, pcfFilePath) ? EAaConfigRet_Ok
                                                                           : EAaConfigRet_Failure;
}

// Removes all tags with this name, because the last one would be used at the next start. Returns the position
// of the first one, or the end.
TagList::iterator takeOut(TagList& tags, const char* name)
{
    const auto isNamed = [=](const SAaConfigTagData& tag) { return std::strcmp(tag.name, name) == 0; };
    const auto place = std::find_if(tags.begin(), tags.end(), isNamed) - tags.begin();
    std::erase_if(tags, isNamed);
    return tags.begin() + place;
}

void applyTags(const TagList& tags, EAaSysLogSeverityLevel severity)
{
    for (const SAaConfigTagData& tag : tags) {
        AaConfigTagLogData("AaConfigTagReadFile", severity, tag.name, tag.value, tag.length, tag.type);
        AaConfigTagSetData(tag.name, tag.value, tag.length, tag.type, 0);
    }
}

template <class Parse>
void readFile(const char* path, Parse&& parse)
{
    if (!path)
        return;
    const auto severity = AaStartupGetStartupMode() == EAaStartupMode_Ce ? Inf : Dbg;
    print(severity, "%s: %s started", "AaConfigTagReadFile", path);
    TagList tags;
    parse(tags);
    applyTags(tags, severity);
    print(severity, "%s: %s finished", "AaConfigTagReadFile", path);
}

} // namespace

TagFileState aaTagFileParse(const char* path, TagList& tags)
try {
    constexpr const char* function = "AaConfigTagParseFile";
    std::string text;
    const int error = path && path[0] ? readFileData(path, text) : ENOENT;
    if (error || text.empty()) {
        print.inf("%s: file '%s' cannot be read", function, path ? path : "");
        return error && error != ENOENT ? TagFileState::Unreadable : TagFileState::Missing;
    }
    std::vector<TagElement> elements;
    if (!aaTagXmlRead(text, elements)) {
        // If a file cannot be parsed, none of its tags is set. Applications read the same files, so only the
        // CE prints a warning.
        print(AaStartupGetStartupMode() == EAaStartupMode_Ce ? Wrn : Inf, "%s: file '%s' cannot be parsed",
              function, path);
        return TagFileState::Unparsable;
    }
    for (const TagElement& element : elements) {
        SAaConfigTagData tag{};
        if (element.element != "tag")
            print.wrn("%s: '%s' is not tag element", function, element.element.c_str());
        else if (parseTagElement(element, tag))
            tags.push_back(tag);
    }
    return TagFileState::Read;
} catch (const std::bad_alloc&) {
    tags.clear();
    return TagFileState::Unreadable;
}

bool aaTagNameCanBeWritten(const char* name)
{
    return !std::strpbrk(name, "\"<") && !hasOuterBlanks(name);
}
bool aaTagTextCanBeWritten(const char* text)
{
    return !std::strchr(text, '<');
}

std::string aaTagFileText(const TagList& tags)
{
    std::string text = "<config>\n";
    for (const SAaConfigTagData& tag : tags) {
        const std::string line = tagLine(tag);
        print.dbg("%s: Writing line %s", "writeTagLine", line.c_str());
        text += line;
    }
    return text + "</config>\n";
}

EAaConfigRet setConfigTagPersistent(const char* name, const void* value, u32 type)
{
    SAaConfigTagData tag{};
    std::strcpy(tag.name, name);
    tag.type = type;
    tag.length = type == EAaConfigTagType_U16   ? sizeof(u16)
                 : type == EAaConfigTagType_U32 ? sizeof(u32)
                                                : u32(std::strlen(static_cast<const char*>(value)) + 1);
    std::memcpy(tag.value, value, tag.length);

    AaConfigPcfLock lock(AaConfigPcfLock::Mode::Write);
    TagList tags;
    if (const EAaConfigRet result = readPersistentTags(tags))
        return result;
    tags.insert(takeOut(tags, name), tag);
    return writePersistentTags(tags);
}

EAaConfigRet deleteConfigTagPersistent(const char* name)
{
    AaConfigPcfLock lock(AaConfigPcfLock::Mode::Write);
    TagList tags;
    if (const EAaConfigRet result = readPersistentTags(tags))
        return result;
    takeOut(tags, name);
    if (tags.empty() && (!AaFileExists(pcfFilePath) || AaFileRemove(pcfFilePath) == EAaFileRet_Ok))
        return EAaConfigRet_Ok;
    return writePersistentTags(tags); // also an empty list, if the file could not be removed
}

void AaConfigTagReadFile(const char* path)
{
    readFile(path, [=](TagList& tags) { aaTagFileParse(path, tags); });
}

void aaConfigTagReadPcfFile(const char* path)
{
    readFile(path, [=](TagList& tags) {
        AaConfigPcfLock lock(AaConfigPcfLock::Mode::Read);
        aaTagFileParse(path, tags);
    });
}
