#include "engine/notation/Beam.h"

#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Clef.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationPtr.h"
#include "engine/notation/NoteHead.h"
#include "engine/notation/Score.h"
#include "engine/notation/StaffRow.h"
#include "engine/notation/Tie.h"
#include "engine/notation/Tuplet.h"

#include <algorithm>
#include <cstdlib>

namespace NE {

TRANSIENT_CLASS(CBeam, CNotation)

// ---- Nodes --------------------------------------------------------------------------------------

CBeamNode::CBeamNode(CBeam& beam, CChord& chord) : m_beam(&beam), m_chord(chord)
{
    ENGINE_ASSERT(!chord.m_beamNode, "Beamtie");
    chord.m_beamNode = this;
}

CBeamNode::~CBeamNode()
{
    m_chord.m_beamNode = nullptr;
    (m_previous ? m_previous->m_next : m_beam->m_first) = m_next;
    (m_next ? m_next->m_previous : m_beam->m_last) = m_previous;
}

int CBeamNode::GetStemEnd() const { return stemEnd == NotComputed ? m_chord.stemEnd : stemEnd; }

// ---- The beam -----------------------------------------------------------------------------------

CBeam::CBeam(CMeasure& measure) : m_measure(measure) { measure.GetBeams().Add(this); }

CBeam::~CBeam()
{
    while (m_first)
        delete m_first;
    m_measure.GetBeams().Remove(this);
}

CNotation* CBeam::GetParent() const { return &m_measure; }

int CBeam::GetNodeCount() const
{
    int count = 0;
    for ([[maybe_unused]] CBeamNode* node : CChain(m_first))
        ++count;
    return count;
}

int CBeam::GetMaxBeamCount() const
{
    int count = 0;
    for (const CBeamNode* node : CChain(m_first))
        count = std::max({ count, int{ node->left }, int{ node->own } });
    return count;
}

bool CBeam::HasTwoNoteChords() const
{
    int count = 0;
    for (const CBeamNode* node : CChain(m_first))
        count += !node->GetChord().IsRest();
    return count >= 2;
}

std::vector<const CChord*> CBeam::GetGraceChordsWithin() const
{
    std::vector<const CChord*> chords;
    const CChord &first = m_first->GetChord(), &last = m_last->GetChord();
    bool leadsToAny = false;
    for (const CBeamNode* node : CChain(m_first->GetNext()))
        leadsToAny = leadsToAny || node->GetChord().kind == CChord::GracePrincipal;
    if (!leadsToAny)
        return chords;
    for (const CCell* cell : m_measure.GetCells(CCell::StaffBody)) {
        if (cell->GetSlicePosition() <= first.GetSlice())
            continue;
        if (cell->GetSlicePosition() >= last.GetSlice())
            break;
        const auto* at = As<CChordCell>(cell);
        const CChord* chord = at ? at->FindChord(first.GetVoice()) : nullptr;
        if (chord && chord->IsGrace())
            chords.push_back(chord);
    }
    return chords;
}

void CBeam::ApplyStemDirection()
{
    for (CBeamNode* node : CChain(m_first))
        node->GetChord().stem = stemsUp ? CChord::Up : CChord::Down;
}

void CBeam::AppendNode(CBeamNode& node)
{
    node.m_beam = this;
    node.m_previous = m_last;
    node.m_next = nullptr;
    (m_last ? m_last->m_next : m_first) = &node;
    m_last = &node;
}

CBeamNode& CBeam::AddNode(CChord& chord, int shared, int own)
{
    auto* node = new CBeamNode(*this, chord);
    if (!m_last)
        shared = 0;
    node->joinedLeft = node->left = static_cast<std::int8_t>(shared);
    node->right = node->own = static_cast<std::int8_t>(own);
    if (m_last) {
        m_last->right = std::min(m_last->right, node->left);
        node->joinedLeft = std::min(node->left, m_last->right);
    }
    AppendNode(*node);
    return *node;
}

CBeamNode& CBeam::PrependChord(CChord& chord)
{
    ENGINE_ASSERT(m_first && chord.durationClass > 0, "Beam");
    auto* node = new CBeamNode(*this, chord);
    node->joinedLeft = node->left = 0;
    node->own = chord.durationClass;
    node->right = std::min(node->own, m_first->right);
    m_first->joinedLeft = m_first->left = node->right;
    node->m_next = m_first;
    m_first->m_previous = node;
    return *(m_first = node);
}

void CBeam::Merge(CBeam& other)
{
    ENGINE_ASSERT(&other != this && m_last && other.m_first, "Beam");
    const std::int8_t shared = std::min(m_last->joinedLeft, other.m_first->right);
    m_last->right = m_last->own = shared;
    other.m_first->joinedLeft = other.m_first->left = shared;
    while (CBeamNode* node = other.m_first) {
        other.m_first = node->m_next;
        AppendNode(*node);
    }
    other.m_last = nullptr;
    delete &other;
}

void CBeam::BreakBefore(CBeamNode& node)
{
    CBeamNode* before = node.m_previous;
    ENGINE_ASSERT(before && node.m_beam == this, "Beam");
    before->left = std::max(before->left, before->GetChord().durationClass);
    before->right = before->own = 0;
    node.own = std::max(node.own, node.GetChord().durationClass);
    node.joinedLeft = node.left = 0;
    auto* second = new CBeam(m_measure);
    m_last = before;
    before->m_next = nullptr;
    for (CBeamNode* next = &node; next;) {
        CBeamNode* moved = next;
        next = next->m_next;
        second->AppendNode(*moved);
    }
    for (CBeam* beam : { second, this })
        if (!beam->HasTwoNoteChords())
            delete beam;
}

// ---- Slope --------------------------------------------------------------------------------------

// The line of the stem ends: at x it lies at y + (x - x0) * rise / run.
struct CBeam::Line
{
    int x0, y, rise, run;

    int At(int x) const { return y + static_cast<int>(std::int64_t{ x - x0 } * rise / run); }
};

// A B A B: a pattern that goes on and on is written level.
bool CBeam::IsAlternatingPattern() const
{
    const auto samePitches = [](const CChord& a, const CChord& b) {
        const CNoteHead *i = a.GetFirstNoteHead(), *j = b.GetFirstNoteHead();
        for (; i && j && i->GetPitch() == j->GetPitch(); i = i->GetNext())
            j = j->GetNext();
        return !i && !j;
    };
    const int count = GetNodeCount();
    if (count < 4 || count % 2)
        return false;
    for (const CBeamNode* node = m_first; node->GetNext()->GetNext(); node = node->GetNext())
        if (!samePitches(node->GetChord(), node->GetNext()->GetNext()->GetChord()))
            return false;
    return true;
}

namespace {

constexpr int QuarterSpace = 16;

// The head next to the beam.
int GetNearestStep(const CChord& chord, bool stemsUp)
{
    return (stemsUp ? chord.GetFirstNoteHead() : chord.GetLastNoteHead())->step;
}

// A second rises by a quarter of a space, a third by a half, and nothing by more than a space.
int GetRise(int steps)
{
    constexpr int Highest = 64;
    return std::clamp(steps * QuarterSpace, -Highest, Highest);
}
}

// The beam follows its outer notes, gently. It is level when they are equally high, when a note
// between them is nearer to it than both, and in a pattern that goes on and on.
CBeam::Line CBeam::ChooseLine(CNotateDC& dc) const
{
    constexpr int Steepest = 15; // percent

    std::vector<const CChord*> chords;
    for (const CBeamNode* node : CChain(m_first))
        if (node->GetChord().GetFirstNoteHead())
            chords.push_back(&node->GetChord());
    if (chords.empty())
        return { m_first->GetChord().GetStemX(dc), m_first->GetChord().stemEnd, 0, 1 };

    const CChord &first = *chords.front(), &last = *chords.back();
    const int x0 = first.GetStemX(dc), run = last.GetStemX(dc) - x0;
    const int start = GetNearestStep(first, stemsUp), end = GetNearestStep(last, stemsUp);
    const bool arched = std::any_of(chords.begin(), chords.end(), [&](const CChord* chord) {
        const int step = GetNearestStep(*chord, stemsUp);
        return stemsUp ? step < std::min(start, end) : step > std::max(start, end);
    });
    if (run <= 0 || arched || IsAlternatingPattern())
        return { x0, first.stemEnd, 0, 1 };
    const int limit = run * Steepest / 100 / QuarterSpace * QuarterSpace;
    return { x0, first.stemEnd, std::clamp(GetRise(end - start), -limit, limit), run };
}

// By how much the line must move away from the heads, so that no stem is too short and nothing that
// stands between the notes is struck.
int CBeam::GetShortfall(CNotateDC& dc, const Line& line) const
{
    constexpr int ClearOfCells = 64;
    int shortfall = INT_MIN;
    const auto keepOutside = [&](int x, int y) {
        shortfall = std::max(shortfall, stemsUp ? line.At(x) - y : y - line.At(x));
    };
    for (const CBeamNode* node : CChain(m_first))
        keepOutside(node->GetChord().GetStemX(dc), node->GetChord().stemEnd);

    const int thickness = GetMaxBeamCount() * CNotateDC::BeamSpacing;
    for (const CChord* grace : GetGraceChordsWithin())
        if (grace->IsStemUp() == stemsUp)
            keepOutside(grace->GetStemX(dc), grace->stemEnd + (stemsUp ? -thickness : thickness));

    const CSlice &start = m_first->GetChord().GetSlice(), &end = m_last->GetChord().GetSlice();
    for (const CCell* cell : m_measure.GetCells(CCell::StaffBody)) {
        if (cell->GetSlicePosition() < start || !As<CClef>(cell)) // marks stand beyond the beam
            continue;
        if (cell->GetSlicePosition() > end)
            break;
        const CRect rect = cell->GetRect(dc) + CPoint{ cell->GetXInMeasure(), 0 };
        for (int x : { rect.left, rect.right })
            keepOutside(x, stemsUp ? rect.top - ClearOfCells : rect.bottom + ClearOfCells);
    }
    return shortfall;
}

// The other voice may reach over to this side. Its heads stand between the notes and their beam, or
// beyond it, but never in it.
int CBeam::GetWayPastOtherVoice(CNotateDC& dc, const Line& line) const
{
    constexpr int HalfHead = 32, Gap = 12;
    const CChord &first = m_first->GetChord(), &last = m_last->GetChord();
    if (first.GetVoice() == SingleVoice || first.IsGrace())
        return 0;
    const int away = stemsUp ? -1 : 1;
    const int thickness = GetMaxBeamCount() * CNotateDC::BeamSpacing;
    std::vector<int> heads; // how far they are from the line
    for (const CCell* cell : m_measure.GetCells(CCell::StaffBody)) {
        if (cell->GetSlicePosition() > last.GetSlice())
            break;
        const auto* chords = As<CChordCell>(cell);
        const CChord* other = chords && cell->GetSlicePosition() >= first.GetSlice()
                                  ? chords->FindChord(GetOppositeVoice(first.GetVoice()))
                                  : nullptr;
        if (other)
            for (const CNoteHead* head : CChain(other->GetFirstNoteHead()))
                heads.push_back(away * (head->step * HalfHead - line.At(other->GetStemX(dc))));
    }
    std::sort(heads.begin(), heads.end());
    int way = 0;
    for (const int head : heads)
        if (head + HalfHead + Gap > way - thickness && head - HalfHead - Gap < way)
            way = head + HalfHead + Gap + thickness;
    return way;
}

// Within the staff the ends of a beam sit on a line, hang from it or lie over it. In the middle of
// a space they would leave slits on both sides.
int CBeam::AvoidSlits(int y, int rise) const
{
    constexpr int Space = 64, Slit = 48;
    const auto mod = [](int value, int of) { return (value % of + of) % of; };
    const int staffBottom = (m_measure.GetRow().GetLineCount() - 1) * Space;
    const int away = stemsUp ? -1 : 1; // from the heads
    const auto leavesSlit = [&](int end) {
        return end > 0 && end < staffBottom && mod(away * end, Space) == Slit;
    };
    y += away * mod(-away * y, QuarterSpace);
    while (leavesSlit(y) || leavesSlit(y + rise))
        y += away * QuarterSpace;
    return y;
}

bool CBeam::IsTremoloWithoutStems() const
{
    const CChord& chord = m_first->GetChord();
    return chord.ornamentType == CEngraveOrnament::TremoloBetweenChords && chord.durationClass < -1;
}

// Its bars lead from the middle of one chord to that of the other.
void CBeam::PlaceBetweenHeads()
{
    constexpr int HalfSpace = 32;
    const int thickness = (GetMaxBeamCount() - 1) * CNotateDC::BeamSpacing + HalfSpace;
    const auto middleOf = [](const CChord& chord) {
        return (chord.GetFirstNoteHead()->step + chord.GetLastNoteHead()->step) * HalfSpace / 2;
    };
    const int first = middleOf(m_first->GetChord()), last = middleOf(m_last->GetChord());
    const int rise = std::clamp(last - first, -2 * HalfSpace, 2 * HalfSpace);
    const int y = (first + last - rise) / 2 + (stemsUp ? -thickness : thickness) / 2;
    m_first->stemEnd = y;
    m_last->stemEnd = y + rise;
}

void CBeam::ComputeSlope(CNotateDC& dc)
{
    if (IsTremoloWithoutStems())
        return PlaceBetweenHeads();
    Line line = ChooseLine(dc);
    const int away = stemsUp ? -1 : 1;
    line.y += away * GetShortfall(dc, line);
    line.y = AvoidSlits(line.y + away * GetWayPastOtherVoice(dc, line), line.rise);
    for (CBeamNode* node : CChain(m_first))
        node->stemEnd = line.At(node->GetChord().GetStemX(dc));
}

// ---- Drawing ------------------------------------------------------------------------------------

namespace {

bool HasNoteBefore(const CBeamNode* node)
{
    while ((node = node->GetPrevious()) && node->GetChord().IsRest())
        ;
    return node;
}

bool HasNoteAfter(const CBeamNode* node)
{
    while ((node = node->GetNext()) && node->GetChord().IsRest())
        ;
    return node;
}

// Notes that share a beam. Rests at its ends are left out: where they were, a short piece points to
// when one note is left.
struct Run
{
    const CBeamNode *first, *last;
    const CBeamNode* next; // where another may begin
    bool pointsLeft = false, pointsRight = false;

    Run(const CBeamNode* start, int level) : first(start), last(start)
    {
        while (last->GetNext() && last->right >= level)
            last = last->GetNext();
        next = last->GetNext();
        for (; first != last && first->GetChord().IsRest(); first = first->GetNext())
            pointsLeft = true;
        for (; last != first && last->GetChord().IsRest(); last = last->GetPrevious())
            pointsRight = true;
    }
};
}

// Level after level. What a note has more than its neighbours is a short piece towards the one that
// it belongs to.
void CBeam::Draw(CNotateDC& dc)
{
    const bool cue = m_first->GetChord().IsGrace();
    const int stem = cue ? dc.CueStemWidthPx : dc.StemWidthPx;
    const auto xOf = [&](const CBeamNode* node) { return node->GetChord().GetStemDrawX(dc); };
    const auto stubTo = [&](const CBeamNode* node, const CBeamNode* neighbour) {
        return std::min(dc.ToPixelsX(CNotateDC::MaxBeamStub),
                        std::abs(xOf(neighbour) - xOf(node)) / 2);
    };
    CNotateDC::Beam piece{ .up = stemsUp,
                           .cue = cue,
                           .from = { xOf(m_first), dc.ToPixelsY(m_first->GetStemEnd()) },
                           .to = { xOf(m_last), dc.ToPixelsY(m_last->GetStemEnd()) } };

    const CChord& firstChord = m_first->GetChord();
    const bool tremolo = firstChord.ornamentType == CEngraveOrnament::TremoloBetweenChords;
    for (piece.level = 1; piece.level <= GetMaxBeamCount(); ++piece.level) {
        piece.shorten = tremolo && piece.level > firstChord.durationClass;
        for (const CBeamNode* node = m_first; node;) {
            const int level = piece.level;
            const Run run(node, level);
            node = run.next;
            piece.xa = xOf(run.first);
            piece.xb = xOf(run.last) + stem;
            if (IsTremoloWithoutStems()) { // from heads to heads, or their accidentals
                const int gap = dc.NoteHeadWidth / 4, origin = GetAbsolutePosition().x;
                int from = INT_MIN, to = INT_MAX;
                for (const CNoteHead* head : CChain(run.first->GetChord().GetFirstNoteHead()))
                    from = std::max(from, head->GetAbsoluteRect(dc).right);
                for (const CNoteHead* head : CChain(run.last->GetChord().GetFirstNoteHead()))
                    to = std::min(to, head->GetAbsoluteRect(dc).left);
                piece.xa = dc.ToPixelsX(from - origin + gap);
                piece.xb = dc.ToPixelsX(to - origin - gap);
                piece.shorten = false;
            }
            if (run.first == run.last) {
                const CBeamNode& single = *run.first;
                if (std::max({ single.left, single.right, single.own }) < level ||
                    single.GetChord().IsRest())
                    continue;
                const bool left = run.pointsLeft || (single.left >= level && !run.pointsRight);
                // Never out of the beam, over a rest at its end.
                if (HasNoteBefore(&single) && (left || !HasNoteAfter(&single)))
                    piece.xa -= stubTo(&single, single.GetPrevious());
                else if (single.GetNext())
                    piece.xb += stubTo(&single, single.GetNext());
            }
            dc.DrawBeam(piece, CNoteHead::GetDrawState(dc, *this));
        }
    }
}

// ---- Finding it again ---------------------------------------------------------------------------

bool CBeam::GetKey(CNotationKey& key) const
{
    m_first->GetChord().GetKey(key);
    key.notationClass = &Class;
    key.find = [](CScore& score, const CNotationKey& k) -> CNotation* {
        return score.FindBeam(k.track, k.measure, k.slice, k.voice);
    };
    return true;
}

CBeam* CScore::FindBeam(const CTrack* track, int measure, const CSlice& slice, int voice) const
{
    const CChord* chord = FindChord(track, measure, slice, voice);
    return chord ? chord->GetBeam() : nullptr;
}

void CMeasure::ForgetShapes()
{
    for (CBeam* beam : m_beams)
        for (CBeamNode* node : CChain(beam->GetFirstNode()))
            node->stemEnd = CBeamNode::NotComputed;
    for (CTie* tie : m_ties)
        tie->ForgetShape();
}

void CMeasure::LayOutBeams(CNotateDC& dc)
{
    ForgetShapes();
    for (CBeam* beam : m_beams)
        beam->ComputeSlope(dc);
}

void CMeasure::LayOutTies(CNotateDC& dc)
{
    CTie::Room room;
    for (CTie* tie : m_ties)
        tie->Layout(dc, room);
    for (CTuplet* tuplet : m_tuplets)
        tuplet->ComputeBracket(dc);
}
}
