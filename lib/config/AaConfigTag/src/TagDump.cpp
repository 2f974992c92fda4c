#include "AaGpuHelpers.h"
#include "AaShell.h"
#include "Print.h"
#include "TagStore.h"
#include <string>
#include <vector>

void AaConfigTagDumpTree(u32 toShell)
{
    print.inf("%s: Attribute tag dump: name, (data length)[data hexdump]", __func__);
    struct Line {
        std::string name, text;
        u32 length;
    };
    std::vector<Line> lines; // printed after the lock is released, because the shell may be slow
    TagStore::instance().forEach([&](const char* name, u32, u32, const std::string& value) {
        char text[250] = "";
        std::string bytes = value;
        u8* cursor = reinterpret_cast<u8*>(bytes.data());
        u32 remaining = u32(bytes.size());
        AaGpuHelpersHexdumpBuild(&cursor, &remaining, text, sizeof text, 4, 1, 0);
        lines.push_back({name, text, u32(value.size())});
    });
    for (const Line& line : lines) {
        print.inf("%s: %s, (%u)[%s]", "AaConfigTagDumpTreeElement", line.name.c_str(), line.length,
                  line.text.c_str());
        if (toShell)
            AaShellPrint("%s, (%u)[%s]\r\n", line.name.c_str(), line.length, line.text.c_str());
    }
}

void AaConfigTagDump(void)
{
    AaConfigTagDumpTree(0);
}
