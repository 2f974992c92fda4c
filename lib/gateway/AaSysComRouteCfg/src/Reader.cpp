// Finds the route files and, in each, the units of this node.
#include "AaFileHelpers.h"
#include "AaSysCom.h"
#include "AaSysComStart.h"
#include "Definitions.h"
#include "Print.h"
#include "Triggers.h"
#include <cstring>

using namespace AaRouteCfg;

namespace {

void aaSysComRouteCfg_parseUnit(Element parent, u32 triggerId)
{
    constexpr std::pair<const char*, void (*)(Element, u32)> kinds[] = {
        {"link", aaSysComRouteCfg_createLink},
        {"hop", aaSysComRouteCfg_createHop},
        {"bind", aaSysComRouteCfg_createBind},
        {"route", aaSysComRouteCfg_createRoute},
        {"lmrerouting", aaSysComRouteCfg_createLMRerouting},
        {"uds_route", aaSysComRouteCfg_createUdsRoute}};
    for (const auto& [name, create] : kinds)
        for (const Element definition : parent.children(name))
            create(definition, triggerId);
}

// Returns 0 if there is nothing to wait for.
u32 aaSysComRouteCfg_getTriggerID(Element trigger)
{
    if (trigger.attribute("type") != "config")
        return 0;
    if (const auto tag = trigger.attribute("value"))
        return triggerIdOf(*tag);
    print.wrn("%s: Config trigger without value in config file", __func__);
    return 0;
}

void aaSysComRouteCfg_parseRoot(Element document)
{
    constexpr const char* current = "1.0";
    const auto roots = document.children("syscom");
    if (roots.empty())
        return print.wrn("Illegal format, 'syscom' tag is not found");
    const auto version = roots.front().attribute("version");
    if (!version)
        return print.wrn("%s: Attribute 'version' is missing from <syscom>", __func__);
    if (*version != current)
        return print.wrn("%s: syscom startup xml version '%s' is not supported, current '%s'", __func__,
                         version->c_str(), current);
    for (const Element unit : roots.front().children("unit")) {
        if (!unit.attribute("nid") || TAaSysComNid(unit.number("nid")) != AaSysComGetOwnNid())
            continue;
        aaSysComRouteCfg_parseUnit(unit, 0);
        for (const Element trigger : unit.children("trigger"))
            aaSysComRouteCfg_parseUnit(trigger, aaSysComRouteCfg_getTriggerID(trigger));
    }
}

// Returns an empty text if the file cannot be read completely.
std::string aaSysComRouteCfg_readXMLFile(const char* path)
{
    const AaFileStream file(aaFileIsSpecial(path) ? nullptr : AaFileOpen(path, "r"));
    if (!file) {
        print.err("%s: File '%s' open failed", __func__, path);
        return {};
    }
    const long size = AaFileGetSize(file.get());
    if (size < 1) {
        print.wrn("File '%s': size is 0", path);
        return {};
    }
    std::string text;
    try {
        text.resize(size_t(size));
    } catch (const std::exception&) {
        print.wrn("File '%s': unable to allocate %ld bytes", path, size);
        return {};
    }
    const long read = long(AaFileRead(text.data(), 1, text.size(), file.get()));
    if (read == size)
        return text;
    print.wrn("%s: File '%s' read failed. Read %ld bytes, expected %ld bytes", __func__, path, read, size);
    return {};
}

void aaSysComRouteCfg_handleXMLFile(const std::string& path)
{
    print.inf("SysCom read XML file: %s", path.c_str());
    const std::string text = aaSysComRouteCfg_readXMLFile(path.c_str());
    if (text.empty())
        return;
    AaGpuXmlParser parser(0);
    if (const std::unique_ptr<AaGpuXmlNode> document{parser.AaGpuXmlParse(text)})
        aaSysComRouteCfg_parseRoot(Element(document.get()));
    else
        print.err("%s: XML parsing failed %d", __func__, int(parser.AaGpuXmlGetLastResult()));
}

void aaSysComRouteCfg_parseDirectory(const std::string& directory)
{
    AaFileEntries listing;
    if (AaFileListDirExt(&listing.array, &listing.count, directory.c_str(), 0))
        return;
    for (const SAaFileDirNode* entry : listing.all())
        if (const std::string name = entry->name;
            name.starts_with("SysComRoute-") && name.find(".xml") != name.npos)
            aaSysComRouteCfg_handleXMLFile(directory + "/" + name);
}

u32 AaSysComRouteCfgParserThread(void* argument)
{
    const auto* directory = static_cast<const char*>(argument);
    print.inf("Syscom xml parser thread start, directory=%s", directory ? directory : "NULL");
    if (!AaSysComMsgQueueCreate()) {
        print.err("%s: failed to create message queue", __func__);
        return 0;
    }
    aaSysComRouteCfg_parseDirectory(directory ? directory : "");
    watchTriggers();
    AaSysComMsgQueueDelete();
    print.inf("SysCom xml parser thread end");
    return 0;
}

} // namespace

void AaSysComRouteCfgReadXml(const char* directory, u32 join)
{
    constexpr u32 stackSize = 4096, priority = 12;
    TAaProEuId euId;
    if (const int result = AaProEuCreateAndStartJoinable(
            &euId, "AaSysComRouteCfgParserThread", AaSysComRouteCfgParserThread, stackSize, priority,
            directory, directory ? u32(std::strlen(directory) + 1) : 0, join))
        print.err("%s: ApiSysComXmlParser thread creation failed (result %d)", __func__, result);
}
