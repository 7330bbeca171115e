#pragma once
#include <string>

namespace NE {
class CEvent;
class CNotation;
class CStaffArrangement;

// What the engine asks of the program around it. The program derives from this class and installs
// its object with SetEngineHost. Until then, the defaults below apply.
class CEngineHost
{
public:
    virtual ~CEngineHost() = default;

    virtual std::string GetProductName() const { return "This Application"; }
    virtual std::string GetEditionName() const { return "Application"; }
    // Program name and version, for crash reports.
    virtual std::string GetProgramVersion() const { return {}; }

    // Gives a new part the user's page and hidden kinds of objects.
    virtual void ApplyPageDefaults(CStaffArrangement&) const {}
    // Whether the current part of the active song hides sound changes.
    virtual bool AreSoundChangesHidden() const { return false; }
    virtual bool ShowsAdjustmentBarlines() const { return false; }
    // The verse that the lyric tool is editing; -1 when it is not.
    virtual int GetEditedLyricVerse() const { return -1; }

    // No command uses these two. An event is reported when it is made or deleted, also by undo and redo.
    // A new event is reported from its constructor, so the host may only note its address and tick.
    virtual void NotifyEventChanged(const CEvent&, bool /*exists*/) {}
    virtual void NotifySelectionChanged(const CNotation&, bool /*selected*/) {}
};

CEngineHost& GetEngineHost();
void SetEngineHost(CEngineHost* host); // null removes it; call while the engine is idle

// Crashes (memory faults and the like) end the program, since nothing can be trusted after them.
// While error reporting is on (it is off at the start), a crash leaves a report file in `folder`,
// which must exist.
void InstallCrashReporter(const std::string& folder);
void SetReportErrorsFlag(bool on);
}
