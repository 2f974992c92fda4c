#include "ScriptText.h"
#include "AaFormat.h"
#include "AaNativePath.h"

namespace aaPostmortem {

namespace {
constexpr char platformScript[] = "/opt/QOX_RT/coldResetBackup.sh";
constexpr int platformSeconds = 15;
constexpr char timesFile[] = "coldResetBackupExecutionTime.txt";
constexpr size_t commandSize = 490;
// Packs regular files only: a pattern may match a pipe, and reading that would wait until the time is up.
constexpr char packRegularFiles[] =
    "pack() { for file; do [ ! -f \"$file\" ] || xz -z0fc \"$file\"; done; }\n";

std::string shellWord(std::string_view text, bool expandStars = false)
{
    std::string word = "'";
    for (const char c : text)
        if (c == '\'')
            word += "'\\''";
        else if (c == '*' && expandStars)
            word += "'*'";
        else
            word += c;
    return word + "'";
}
} // namespace

std::string withoutLastSlash(std::string path)
{
    if (path.ends_with('/'))
        path.pop_back();
    return path;
}

std::string guardingScript(const std::string& mainScript, u32 seconds, bool removeMainScript)
{
    const std::string word = shellWord(mainScript);
    std::string text = "#!/bin/bash\n";
    text += aaFormat("[ -x %s ] && %s %d %s \n", platformScript, "timeout", platformSeconds, platformScript);
    text += aaFormat("%s %d %s \n", "timeout", seconds, word.c_str());
    text += "backupStatus=$?\n";
    if (removeMainScript)
        text += aaFormat("%s %s \n", "rm -f ", word.c_str());
    return text + "exit $backupStatus\n";
}

MainScript::MainScript(const std::string& backupDirectory, u16 node, bool isTimed)
    : nodeFolder_(aaFormat("%s/%x", shellWord(withoutLastSlash(backupDirectory)).c_str(), node)), node_(node),
      isTimed_(isTimed)
{
}

void MainScript::add(const std::string& item, bool isDirectory)
{
    static constexpr char step[] = "addCommandToBashScript";
    const std::string path = withoutLastSlash(aaNativePath(item));
    if (path.empty())
        return print.wrn("%s() AaFileGetAbsPath for \"%s\" returned NULL", step, item.c_str());
    const bool isPattern = item.find('*') != item.npos;
    const std::string tested = isPattern ? path.substr(0, path.rfind('/')) : path;
    const std::string source = shellWord(path, isPattern);
    const bool isPacked = !isDirectory && tested.find(".xz") != tested.npos;
    const std::string name = tested.substr(tested.rfind('/') + 1);
    const char* const extension = isDirectory ? ".tar.xz" : isPacked ? "" : ".xz";
    const auto targetWith = [&](const std::string& mark) {
        return aaFormat("%s/%x_%s%s%s", nodeFolder_.c_str(), node_, mark.c_str(), shellWord(name).c_str(),
                        extension);
    };
    const std::string target = targetWith("");

    std::string command;
    if (isDirectory)
        command = aaFormat("tar cf - %s%s | xz -z0f - > %s \n", isPattern ? "--no-recursion " : "",
                           source.c_str(), target.c_str());
    else
        command = aaFormat(isPacked    ? "cp %s %s \n"
                           : isPattern ? "pack %s > %s \n"
                                       : "xz -z0fc %s > %s \n",
                           source.c_str(), target.c_str());
    if (command.size() >= commandSize)
        return print.wrn("%s() scriptCommandLength = %zu  >= sizeof(commandToStoreItem) = %zu ", step,
                         command.size(), commandSize);

    if (isTimed_)
        body_ += "cpStart=`date +%s` \n";
    body_ += aaFormat("if [ -%c %s ]; then \n", isDirectory || isPattern ? 'd' : 'e',
                      shellWord(tested, isPattern).c_str());
    // Items of different folders may have the same name. Rename the earlier one.
    if (const size_t earlier = targets_.count(name + extension))
        body_ += aaFormat("[ ! -e %s ] || mv %s %s \n", target.c_str(), target.c_str(),
                          targetWith(aaFormat("%zu_", earlier)).c_str());
    targets_.insert(name + extension);
    body_ += command;
    if (isDirectory || !isPattern) // a pattern that matches no file is not an error
        body_ += "[ $? = 0 ] || backupStatus=1\n";
    body_ += "fi \n";
    if (isTimed_)
        body_ += "cpStop=`date +%s` \ncpTime=$((cpStop-cpStart)) \n" +
                 aaFormat("echo cp for %s took $cpTime  sec >> %s/%s\n", shellWord(item).c_str(),
                          nodeFolder_.c_str(), timesFile);
    print.dbg("%s() added \"%s\" to bash script ", step, item.c_str());
    ++blocks_;
}

std::string MainScript::text() const
{
    std::string text = "#!/bin/bash\nbackupStatus=0\n";
    text += packRegularFiles;
    if (isTimed_)
        text += "scriptExecutionStart=`date +%s` \n";
    text += body_;
    if (isTimed_)
        text += "scriptExecutionStop=`date +%s` "
                "\nscriptExecution=$((scriptExecutionStop-scriptExecutionStart)) \n" +
                aaFormat("echo backupscript execution took $scriptExecution  sec >> %s/%s\n",
                         nodeFolder_.c_str(), timesFile);
    // The reset may follow at once, so write this disk's data now.
    text += aaFormat("sync -f %s || backupStatus=1\n", nodeFolder_.c_str());
    return text + "exit $backupStatus\n";
}

} // namespace aaPostmortem
