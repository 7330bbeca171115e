#include "engine/model/EngineHost.h"

#include <atomic>
#include <csignal>
#include <cstring>

#include <execinfo.h>
#include <fcntl.h>
#include <unistd.h>

namespace NE {

static std::atomic<CEngineHost*> s_host;

CEngineHost& GetEngineHost()
{
    static CEngineHost nobody;
    CEngineHost* const host = s_host;
    return host ? *host : nobody;
}

void SetEngineHost(CEngineHost* host) { s_host = host; }

namespace {

// All that a signal handler needs is ready before: it may not allocate.
char s_reportPath[4096];
char s_reportHead[512];
std::atomic<bool> s_reportsErrors;

void WriteText(int file, const char* text)
{
    if (write(file, text, std::strlen(text)) < 0)
        return;
}

void ReportCrash(int signal)
{
    const int file = s_reportsErrors ? open(s_reportPath, O_WRONLY | O_CREAT | O_TRUNC, 0600) : -1;
    if (file >= 0) {
        const char number[] = { static_cast<char>('0' + signal / 10),
                                static_cast<char>('0' + signal % 10), '\n', 0 };
        WriteText(file, s_reportHead);
        WriteText(file, "\nSignal ");
        WriteText(file, number);
        void* frames[64];
        backtrace_symbols_fd(frames, backtrace(frames, 64), file);
        close(file);
    }
    raise(signal); // the handler is used up: the program ends as it would have
}

}

void SetReportErrorsFlag(bool on) { s_reportsErrors = on; }

void InstallCrashReporter(const std::string& folder)
{
    const std::string path = folder + "/CrashReport.txt";
    const std::string head = GetEngineHost().GetProgramVersion();
    if (path.size() >= sizeof s_reportPath)
        return;
    std::memcpy(s_reportPath, path.c_str(), path.size() + 1);
    std::strncpy(s_reportHead, head.c_str(), sizeof s_reportHead - 1);

    void* frame;
    backtrace(&frame, 1); // loads what it needs, which a handler could not

    // A stack of its own, for when the other has overflowed.
    static char stack[64 * 1024];
    stack_t alternative = {};
    alternative.ss_sp = stack;
    alternative.ss_size = sizeof stack;
    sigaltstack(&alternative, nullptr);

    struct sigaction action = {};
    action.sa_handler = ReportCrash;
    action.sa_flags = static_cast<int>(SA_RESETHAND | SA_ONSTACK | SA_NODEFER);
    for (int signal : { SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT })
        sigaction(signal, &action, nullptr);
}

}
