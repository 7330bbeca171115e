#pragma once
#include <QObject>

#include <csignal>
#include <map>

class QSessionManager;

// Keeps the user's work when the program is ended from outside, for as long as this object lives.
//
// A desktop that announces the end of its session gets the questions of File > Exit; Wayland does not
// (see CAutoSave). A signal (SIGTERM, SIGHUP, SIGINT) leaves no time for questions: songs with changes get
// recovery copies, which the next start offers. A second signal ends the program at once.
class CSessionEnd : public QObject
{
public:
    CSessionEnd();
    ~CSessionEnd() override;

private:
    static void OnCommitData(QSessionManager& session);
    static void OnSignal();

    std::map<int, struct sigaction> m_actionsBefore; // by signal
};
