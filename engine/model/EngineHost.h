#pragma once
#include <string>

namespace NE {
class CEvent;
class CNotation;
class CStaffArrangement;

// What the engine asks of the program that it works in. The program derives from this and installs its
// object; until then, and where it does not say otherwise, the answers are those below. Playback and
// layout workers ask too.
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
    // Of the current part of the song in front.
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
void SetEngineHost(CEngineHost* host); // null: none; set while no engine work runs

// Crashes (memory faults and their like) end the program: nothing can be trusted after them. While
// errors are reported, which at first they are not, they leave a report file in that folder, which must
// exist.
void InstallCrashReporter(const std::string& folder);
void SetReportErrorsFlag(bool on);
}
