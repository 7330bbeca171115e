#pragma once
#include <exception>
#include <string>
#include <utility>

// How the engine refuses: it throws, and the edit in which that happens (EditSong.h) is taken back.
//
//     Refuse("Drums cannot be transposed.");               the user reads it
//     ThrowNotationWarning(1200, "Cannot convert notes to tuplet across barline.");    with a number
//     ENGINE_ASSERT(measure, "Trckmeas");                  what must hold: an internal error if not
//
// Outside of edits:
//
//     catch (const CNotationException& refusal) { error = refusal.what(); }
//
// A numbered warning is also stored as the "last warning", for callers that test the number.

namespace NE {

// Thrown by value. what() is a sentence that the user can read, whatever went wrong.
class CNotationException : public std::exception
{
public:
    CNotationException(); // the reason is the last warning, if there is one
    explicit CNotationException(std::string reason) : m_reason(std::move(reason)) {}

    const char* what() const noexcept override { return m_reason.c_str(); }

private:
    std::string m_reason;
};

// Gives up what is being done, for a reason that the user reads: "Drums cannot be transposed."
[[noreturn]] void Refuse(std::string reason);

struct CWarning
{
    // `None`: no warning has been stored since ClearLastWarning. The number 0 also means that there
    // is nothing to tell.
    static constexpr int None = 0xFFFF;

    static constexpr int Unnumbered = 0x10000; // refusals that are only a text

    int number = None;
    std::string text; // empty when there is nothing to show

    bool IsSomething() const { return number != 0 && number != None; }
};

// Each thread has its own last warning, so that a worker's refusal never shows up in an edit.
CWarning GetLastWarning();
void ClearLastWarning();
// No command uses this.
bool HasLastWarning(); // something, even a 0, was stored since ClearLastWarning
// Without a text, the text of the former warning stays.
void SetLastWarning(int number);
void SetLastWarning(int number, std::string text);

// Throws with the last warning as its reason, if there is one.
[[noreturn]] void ThrowNotationException();
// Number 0 stores nothing: the edit is rolled back silently. Without a text, a general message is
// made from the number.
[[noreturn]] void ThrowNotationWarning(int number);
[[noreturn]] void ThrowNotationWarning(int number, std::string text);

// A broken invariant: the edit is taken back like any refused one, and the text names the place.
[[noreturn]] void EngineAssertFailed(int line, const char* source);

#define ENGINE_FAIL(source) ::NE::EngineAssertFailed(__LINE__, source)
#define ENGINE_ASSERT(condition, source)                                                           \
    do {                                                                                           \
        if (!(condition))                                                                          \
            ::NE::EngineAssertFailed(__LINE__, source);                                            \
    } while (false)

}
