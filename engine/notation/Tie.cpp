#include "engine/notation/Tie.h"

#include "engine/model/Error.h"
#include "engine/notation/Measure.h"
#include "engine/notation/Notehead.h"

#include <utility>

namespace NE {

TRANSIENT_CLASS(CTie, CNotation)

CTie::CTie(CNoteHead& from, CNoteHead& to) : m_from(&from), m_to(&to)
{
    ENGINE_ASSERT(!from.m_outgoing && !to.m_incoming, "Tie");
    from.m_outgoing = this;
    from.GetMeasure()->GetTies().Add(this);
    if (from.GetMeasure() == to.GetMeasure())
        to.m_incoming = this;
    else
        m_continuation = new CTie(*this);
}

CTie::CTie(CTie& main) : m_from(main.m_from), m_to(main.m_to), m_main(&main)
{
    curvature = 64;
    m_to->m_incoming = this;
    m_to->GetMeasure()->GetTies().Add(this);
}

// Both pieces go together.
CTie::~CTie()
{
    if (m_main) {
        m_to->m_incoming = nullptr;
        m_to->GetMeasure()->GetTies().Remove(this);
        if (std::exchange(m_main->m_continuation, nullptr))
            delete m_main;
        return;
    }
    m_from->m_outgoing = nullptr;
    m_from->GetMeasure()->GetTies().Remove(this);
    if (CTie* continuation = std::exchange(m_continuation, nullptr))
        delete continuation;
    else
        m_to->m_incoming = nullptr;
}

CNotation* CTie::GetParent() const { return m_main ? m_to->GetMeasure() : m_from->GetMeasure(); }

void CTie::SetCurvature(int value)
{
    curvature = static_cast<std::int16_t>(value);
    if (CTie* other = m_main ? m_main : m_continuation)
        other->curvature = curvature;
}

CTie* CTie::SplitAt(CNoteHead& head)
{
    CTie* main = GetMain();
    ENGINE_ASSERT(main->m_from->GetLocation() < head.GetLocation(), "Tie");
    ENGINE_ASSERT(head.GetLocation() < main->m_to->GetLocation(), "Tie");
    CNoteHead &from = *main->m_from, &to = *main->m_to;
    delete main;
    new CTie(head, to);
    return new CTie(from, head);
}
}
