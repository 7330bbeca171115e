#pragma once
#include <string>

// How the engine refuses. A routine that cannot do what is asked stores a numbered warning and
// throws; whoever opened the transaction catches, aborts it, and shows the warning's text:
//
//     ENGINE_ASSERT(measure, "Trckmeas");                  what must hold: an internal error if not
//     ThrowNotationWarning(1200, "Cannot convert notes to tuplet across barline.");
//
//     catch (const CNotationException&) { undo->AbortTransaction(); Show(GetLastWarning().text); }

namespace NE {

// Thrown by value. The reason stands in the last warning.
class CNotationException
{
};

struct CWarning
{
    static constexpr int None =
        0xFFFF; // nothing stored since ClearLastWarning; 0 says nothing either

    int number = None;
    std::string text; // empty when there is nothing to show

    bool IsSomething() const { return number != 0 && number != None; }
};

// Each thread has its own last warning, so that a worker's refusal never shows up in an edit.
CWarning GetLastWarning();
void ClearLastWarning();
bool HasLastWarning(); // something, even a 0, was stored since ClearLastWarning
// Without a text the former one stays.
void SetLastWarning(int number);
void SetLastWarning(int number, std::string text);

[[noreturn]] void
ThrowNotationException(); // the reason is stored already, or there is none to tell
// Number 0 stores nothing: a silent way back. Without a text a general one is made of the number.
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
