#include "engine/model/Error.h"

#include <utility>

namespace NE {

static thread_local CWarning s_lastWarning;

CWarning GetLastWarning()
{
    if (!s_lastWarning.IsSomething())
        return { s_lastWarning.number, {} };
    return s_lastWarning;
}

void ClearLastWarning() { s_lastWarning = {}; }

bool HasLastWarning() { return s_lastWarning.number != CWarning::None; }

void SetLastWarning(int number) { s_lastWarning.number = number; }

void SetLastWarning(int number, std::string text) { s_lastWarning = { number, std::move(text) }; }

void ThrowNotationException() { throw CNotationException(); }

void ThrowNotationWarning(int number)
{
    ThrowNotationWarning(number, "Command is unexpectedly complex (warning " +
                                     std::to_string(number) + ")");
}

void ThrowNotationWarning(int number, std::string text)
{
    if (number > 0)
        SetLastWarning(number, std::move(text));
    throw CNotationException();
}

void EngineAssertFailed(int line, const char* source)
{
    ThrowNotationWarning(1, std::string("Command is unexpectedly complex (") + source + ':' +
                                std::to_string(line) + ")");
}

}
