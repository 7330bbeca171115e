#include "platform/ui/WebControl.h"

#include "platform/core/Folders.h"

#include <QFileInfo>
#include <QLibrary>

#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

// The engine ends the whole program, with all its songs, where the system does not let it lock up what web
// pages run: for the system's administrator, and where users may not make name spaces of their own.
static bool CanLockUpPages()
{
    if (qEnvironmentVariableIsSet("QTWEBENGINE_DISABLE_SANDBOX"))
        return true; // the tests, which see only pages of their own
    if (geteuid() == 0)
        return false;
    const pid_t child = fork();
    if (child == 0)
        _exit(unshare(CLONE_NEWUSER | CLONE_NEWPID));
    int status = 1;
    return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

static decltype(&NewWebControl) LoadModule()
{
    const std::string path = ProgramFolder() + "/../lib/solvio/solvio-web.so";
    if (!QFileInfo::exists(QString::fromStdString(path)) || !CanLockUpPages())
        return nullptr;
    QLibrary module(QString::fromStdString(path)); // it stays loaded
    return reinterpret_cast<decltype(&NewWebControl)>(module.resolve("NewWebControl"));
}

static decltype(&NewWebControl) GetFactory()
{
    static const auto factory = LoadModule();
    return factory;
}

bool CWebControl::IsAvailable() { return GetFactory(); }

std::unique_ptr<CWebControl> CWebControl::Create(const Events& events)
{
    return std::unique_ptr<CWebControl>(GetFactory()(events));
}
