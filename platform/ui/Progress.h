#pragma once
#include <chrono>
#include <memory>
#include <string>

class QProgressDialog;

// Long work that the user may stop. After two seconds a small window tells what is going on and how far
// it is; "Cancel" and Escape stop it. Nothing else in the program can be used meanwhile. Without a main
// window, as when printing from the command line, the work just runs on.
//
//     CProgress progress("Transcribing MIDI file . . .");
//     for (...)
//         if (progress.IsStoppedAt(percent))      as often as you like: it costs next to nothing
//             return;
class CProgress
{
public:
    explicit CProgress(std::string text);
    ~CProgress();
    CProgress(const CProgress&) = delete;
    CProgress& operator=(const CProgress&) = delete;

    bool IsStoppedAt(int percent);

private:
    using Clock = std::chrono::steady_clock;

    std::string m_text;
    Clock::time_point m_next;
    std::unique_ptr<QProgressDialog> m_dialog;
};
