#include "engine/model/values/Error.h"

#include <string_view>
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

// ---- What the user reads ------------------------------------------------------------------------

static constexpr std::string_view Unforeseen = "Command is unexpectedly complex ";

static std::string ReasonOf(const CWarning& warning)
{
    return warning.text.empty() ? "This cannot be done here." : warning.text;
}

CNotationException::CNotationException() : m_reason(ReasonOf(GetLastWarning())) {}

void Refuse(std::string reason) { ThrowNotationWarning(CWarning::Unnumbered, std::move(reason)); }

// ---- Refusals -----------------------------------------------------------------------------------

void ThrowNotationException() { throw CNotationException(); }

void ThrowNotationWarning(int number)
{
    ThrowNotationWarning(number,
                         std::string(Unforeseen) + "(warning " + std::to_string(number) + ")");
}

void ThrowNotationWarning(int number, std::string text)
{
    if (number > 0)
        SetLastWarning(number, text);
    throw CNotationException(ReasonOf({ number, std::move(text) }));
}

void EngineAssertFailed(int line, const char* source)
{
    ThrowNotationWarning(1,
                         std::string(Unforeseen) + '(' + source + ':' + std::to_string(line) + ")");
}

}
