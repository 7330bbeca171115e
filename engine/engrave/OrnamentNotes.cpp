#include "engine/engrave/OrnamentNotes.h"

#include "engine/engrave/NoteValues.h"
#include "engine/engrave/Tuplets.h"
#include "engine/engrave/marks/EngraveArpeggio.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveMordent.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveTremelo.h"
#include "engine/engrave/marks/EngraveTrill.h"
#include "engine/engrave/marks/EngraveTurn.h"
#include "engine/model/NestedEdit.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "engine/model/values/Utility.h"

#include <algorithm>
#include <map>
#include <set>

namespace NE {

int ClampResolution(int resolution, int limit)
{
    limit = std::min(limit, 120);
    while (resolution >= 30 && resolution > limit)
        resolution /= 2;
    return resolution;
}

namespace {

struct Neighbour
{
    int right, wrong; // pitches
};

// Of the two pitches next to the principal, the one that the accidental asks for.
std::optional<Neighbour> ChooseNeighbour(const CKeyDef& key, int principal, int direction,
                                         int accidental)
{
    const auto spell = [&](int pitch, std::optional<AccidentalCode> wanted) {
        return key.SpellPitch(pitch, direction > 0, true, wanted);
    };
    const char letter = spell(principal, {}).letter;
    const char target = 'A' + (letter - 'A' + 7 + direction) % 7;
    const int near = principal + direction, far = principal + 2 * direction;
    if (far < 0 || far > 127)
        return {};
    const CKeyDef::Spelling nearSpelling = spell(near, accidental),
                            farSpelling = spell(far, accidental);
    const bool nearFits = nearSpelling.letter == target, farFits = farSpelling.letter == target;
    if (!nearFits && !farFits)
        return {};
    if (!farFits || (nearFits && accidental == nearSpelling.accidental))
        return Neighbour{ near, far };
    if (accidental == farSpelling.accidental || !nearFits)
        return Neighbour{ far, near };
    if (nearSpelling.diatonic)
        return Neighbour{ near, far };
    if (farSpelling.diatonic)
        return Neighbour{ far, near };
    return {};
}

// Returns the plain note value for ornament notes of this length, which may be those of a tuplet.
int GetPlainResolution(int ticks)
{
    int resolution = 15;
    while (resolution < std::min(ticks, 120))
        resolution *= 2;
    return resolution;
}

// One note of the ornament, to be written after others like it.
struct Source
{
    int pitch, voice, velocity, releaseVelocity, duration;

    explicit Source(const CEngraveNote& note)
        : pitch(note.GetPitch()), voice(note.GetVoice()), velocity(note.GetVelocity()),
          releaseVelocity(note.GetReleaseVelocity()), duration(note.GetNotatedDurationTicks(true))
    {
    }
};

// Writes what an ornament plays. Each kind checks first and changes then; a refusal is thrown.
class CPerformance
{
public:
    CPerformance(CUndoManager* undo, CTrack& track, const CLocation& start,
                 const OrnamentRequest& request)
        : m_undo(undo), m_track(track), m_conductor(*track.GetConductor()), m_start(start),
          m_request(request), m_type(request.type),
          m_resolution(GetPlainResolution(request.resolution))
    {
        const CTrackMeasureSlice* slice = track.GetSliceAtLocation(start);
        m_lowerVoice = slice && (request.lowerVoice ? slice->HasNoteInVoices({ LowerVoice }, true)
                                                    : !slice->HasNoteInVoices(TopVoices, true));
        m_chord = CollectAttacks(slice, GetLowerOrTopVoices(m_lowerVoice));
        if (m_chord.empty())
            ThrowNotationException();
    }

    bool IsInLowerVoice() const { return m_lowerVoice; }

    // Returns where the ornament ends.
    CLocation Write()
    {
        switch (m_type) {
        case CEngraveOrnament::Trill:
        case CEngraveOrnament::TrillWithWavyLine: WriteTrill(); break;
        case CEngraveOrnament::TurnAtNote:
        case CEngraveOrnament::TurnAfterNote: WriteTurn(); break;
        case CEngraveOrnament::MordentUp:
        case CEngraveOrnament::MordentDown: WriteMordent(); break;
        case CEngraveOrnament::ArpeggioUp:
        case CEngraveOrnament::ArpeggioDown: WriteArpeggio(); break;
        case CEngraveOrnament::SingleTremolo: WriteTremolo(); break;
        case CEngraveOrnament::TremoloBetweenChords: WriteTremoloOfTwo(); break;
        default: ThrowNotationException();
        }
        return At(m_length);
    }

private:
    CLocation At(int ticks) const { return m_conductor.OffsetLocationByTicks(m_start, ticks); }

    int GetNeighbour(int pitch, bool up) const
    {
        const int direction = up ? 1 : -1;
        if (const int interval = up ? m_request.upperInterval : m_request.lowerInterval)
            return InRange(pitch + direction * interval);
        const CKeyDef key = m_track.GetMeasureStart(m_start.measure).GetConcertKey();
        const int accidental = up ? m_request.upperAccidental : m_request.lowerAccidental;
        if (accidental != AccidentalNone)
            if (const auto neighbour = ChooseNeighbour(key, pitch, direction, accidental))
                return neighbour->right;
        const bool turn =
            m_type == CEngraveOrnament::TurnAtNote || m_type == CEngraveOrnament::TurnAfterNote;
        // A turn goes a semitone down whatever the key says.
        return InRange(turn && !up ? pitch - 1 : key.StepDiatonically(pitch, up));
    }

    static int InRange(int pitch)
    {
        if (pitch < 0 || pitch > 127)
            ThrowNotationWarning(13244, "A note of the ornament would be too high or too low.");
        return pitch;
    }

    void SetLength(int length, int resolutionLimit)
    {
        m_length = length;
        m_resolution = ClampResolution(m_resolution, resolutionLimit);
    }

    // More than any music asks for would take minutes, and all memory.
    static void RequireFewNotes(std::int64_t notes)
    {
        if (notes > 20000)
            ThrowNotationWarning(13245, "The ornament would have too many notes.");
    }

    // In a tuplet the ornament's notes are members of it, and as much shorter. They are no
    // shorter than the finest place of the tuplet, a quarter of a member.
    void RequireUniformTuplets(int warning, const std::string& refusal)
    {
        const std::optional<int> tuplet =
            HasUniformTupletsInRange(m_track, m_start, At(m_length), m_lowerVoice);
        if (!tuplet)
            ThrowNotationWarning(warning, refusal);
        m_tupletKind = *tuplet;
        if (!m_tupletKind)
            return;
        m_resolution = m_resolution * GetTupletNormalCount(m_tupletKind) / m_tupletKind;
        for (int offset = 0; offset < m_length; offset += m_resolution)
            if (const auto* zone = FindZoneOfVoice(m_track, At(offset), m_lowerVoice))
                m_resolution = std::max(m_resolution, zone->GetTupletDivision() / 4);
    }

    // `gap`: ticks by which the note is released before its written end.
    bool TryAdd(const Source& source, int pitch, int offset, int length, int gap = 0)
    {
        const CLocation start = At(offset);
        return m_track.AddNote(
            m_undo, { .start = start,
                      .duration = length,
                      .pitch = pitch,
                      .velocity = source.velocity,
                      .releaseVelocity = source.releaseVelocity,
                      .voice = source.voice,
                      .tupletKind = m_tupletKind,
                      .tupletSpan = m_resolution * m_tupletKind,
                      .releaseTick = m_conductor.LocationToTicks(start) + length - gap });
    }

    void Add(const Source& source, int pitch, int offset, int length)
    {
        if (!TryAdd(source, pitch, offset, length))
            ThrowNotationException();
    }

    // Its neighbour and the note in turn, as often as they fit.
    void WriteTrill()
    {
        const Source source(*m_chord.front());
        SetLength(source.duration, source.duration / 5);
        RequireUniformTuplets(19872, "The trill cannot span across different types of tuplets");
        if (m_length < 3 * m_resolution)
            ThrowNotationWarning(17393,
                                 "This note (excluding tied portion) is too short for a trill.");
        RequireFewNotes(m_length / m_resolution);
        const int upper = GetNeighbour(source.pitch, true);
        m_chord.front()->SetNotatedDuration(m_undo, m_resolution, CEngraveNote::Release::Follow);
        for (int i = 1; i < m_length / m_resolution; ++i)
            Add(source, i % 2 ? upper : source.pitch, i * m_resolution, m_resolution);
    }

    void WriteMordent()
    {
        const Source source(*m_chord.front());
        SetLength(source.duration, 60);
        RequireUniformTuplets(19874, "The mordent cannot span across different types of tuplets");
        const int r = m_resolution;
        if (m_length / 3 < r)
            ThrowNotationWarning(17392,
                                 "This note (excluding tied portion) is too short for a mordent.");
        const int neighbour = GetNeighbour(source.pitch, m_type == CEngraveOrnament::MordentUp);
        m_chord.front()->SetNotatedDuration(m_undo, r, CEngraveNote::Release::Follow);
        Add(source, neighbour, r, r);
        Add(source, source.pitch, 2 * r, m_length - 2 * r);
    }

    void WriteTurn()
    {
        CEngraveNote& principal = *m_chord.front();
        const Source source(principal);
        const bool atNote = m_type == CEngraveOrnament::TurnAtNote;
        // A turn over a barline stands in the first measure; its last note goes on.
        const int toBarline = m_conductor.GetTicksBetween(m_start, CLocation(m_start.measure + 1));
        const int room = std::min(source.duration, toBarline);
        // Long notes get short turns.
        const auto time =
            std::int64_t(room) * m_conductor.GetAverageTempo(m_start, At(room)).tempo / 480;
        const int divisor = atNote && time < 900000 ? 4 : 8;
        SetLength(source.duration, std::max(room / divisor, 15));
        RequireUniformTuplets(19873, "The turn cannot span across different types of tuplets");
        const int r = m_resolution;
        if (room < divisor * r)
            ThrowNotationWarning(17398,
                                 "This note (excluding tied portion) is too short for a turn.");

        const int upper = GetNeighbour(source.pitch, true);
        const int lower = GetNeighbour(source.pitch, false);
        int offset = atNote ? r : std::min(room - 4 * r, 960);
        if (atNote)
            principal.SetPitch(m_undo, upper);
        principal.SetNotatedDuration(m_undo, offset, CEngraveNote::Release::Follow);
        if (!atNote) {
            Add(source, upper, offset, r);
            offset += r;
        }
        Add(source, source.pitch, offset, r);
        Add(source, lower, offset + r, r);
        Add(source, source.pitch, offset + 2 * r, m_length - offset - 2 * r);
    }

    int GetLongestDuration(const std::vector<CEngraveNote*>& chord) const
    {
        int longest = 0;
        for (const CEngraveNote* note : chord)
            longest = std::max(longest, note->GetNotatedDurationTicks(true));
        return longest;
    }

    // The notes enter one after the other, and end together.
    void WriteArpeggio()
    {
        const int count = static_cast<int>(m_chord.size());
        if (count < 3)
            ThrowNotationWarning(
                13111, "Arpeggio must begin with at least three notes (that are not tied).");
        const int longest = GetLongestDuration(m_chord);
        const int slower = longest >= 1920 ? 8 : longest >= 960 ? 4 : longest >= 480 ? 2 : 1;
        SetLength(longest, GetLargestBinaryUnit(std::max(longest / count / slower, 15)));
        RequireUniformTuplets(19875, "The arpeggio cannot span across different types of tuplets");
        if (m_resolution * count > m_length)
            ThrowNotationWarning(
                17391, "Chord is too short to be arpeggiated at current ornament resolution.");

        std::vector<CEngraveNote*> order = m_chord; // from the highest down
        if (m_type == CEngraveOrnament::ArpeggioUp)
            std::reverse(order.begin(), order.end());
        const std::vector<Source> sources = GetSources(order);
        for (CEngraveNote* note : order)
            note->DeleteNote(m_undo);
        for (int i = 0; i < count; ++i)
            Add(sources[i], sources[i].pitch, i * m_resolution, m_length - i * m_resolution);
    }

    // Every note sounds three quarters of its length.
    int GetGap() const { return m_resolution / 4; }

    void ShortenChord()
    {
        for (CEngraveNote* note : m_chord) {
            note->SetNotatedEnd(m_undo, At(m_resolution), false);
            note->SetReleaseTick(m_undo,
                                 m_conductor.LocationToTicks(m_start) + m_resolution - GetGap());
        }
    }

    void AddTremoloNote(const Source& source, int step)
    {
        if (!TryAdd(source, source.pitch, step * m_resolution, m_resolution, GetGap()))
            ThrowNotationWarning(14222, MixedTremoloTuplets);
    }

    static constexpr const char* MixedTremoloTuplets =
        "Tremelo performance notes must have consistent tuplet type.";

    void WriteTremolo()
    {
        m_length = GetLongestDuration(m_chord);
        RequireUniformTuplets(14222, MixedTremoloTuplets);
        const int count = m_length / m_resolution;
        RequireRoom(count);
        RequireFewNotes(std::int64_t(count) * std::int64_t(m_chord.size()));
        const std::vector<Source> sources = GetSources(m_chord);
        ShortenChord();
        for (const Source& source : sources)
            for (int i = 1; i < count; ++i)
                AddTremoloNote(source, i);
    }

    void WriteTremoloOfTwo()
    {
        const int length = GetLongestDuration(m_chord);
        std::vector<CEngraveNote*> second;
        for (auto* slice = m_track.GetNextSlice(m_chord.front()->GetSlice());
             slice && second.empty(); slice = m_track.GetNextSlice(slice))
            second = CollectAttacks(slice, GetLowerOrTopVoices(m_lowerVoice));
        if (second.empty())
            ThrowNotationWarning(18737,
                                 "To add tremelo pair, select two adjacent notes or chords.");
        if (GetLongestDuration(second) != length || second.front()->GetLocation() != At(length))
            ThrowNotationWarning(
                15721,
                "First and second chords of tremelo must be adjacent and have same duration.");
        m_length = 2 * length;
        if (At(m_length) > CLocation(m_start.measure + 1))
            ThrowNotationWarning(
                23886, "The two note/chord tremelo cannot cross a barline. Rearrange note/chord "
                       "pairs on before and after barline.");
        RequireUniformTuplets(14222, MixedTremoloTuplets);
        const int count = length / m_resolution;
        RequireRoom(2 * count);

        const std::vector<Source> firstSources = GetSources(m_chord);
        const std::vector<Source> secondSources = GetSources(second);
        ShortenChord();
        for (CEngraveNote* note : second)
            note->DeleteNote(m_undo);
        for (int i = 0; i < count; ++i) {
            for (const Source& source : firstSources)
                if (i > 0)
                    AddTremoloNote(source, 2 * i);
            for (const Source& source : secondSources)
                AddTremoloNote(source, 2 * i + 1);
        }
    }

    static void RequireRoom(int notes)
    {
        if (notes < 4)
            ThrowNotationWarning(
                31921, "Not enough room for at least four tremelo notes. Try smaller ornament "
                       "resolution.");
    }

    static std::vector<Source> GetSources(const std::vector<CEngraveNote*>& notes)
    {
        std::vector<Source> sources;
        for (const CEngraveNote* note : notes)
            sources.emplace_back(*note);
        return sources;
    }

    CUndoManager* m_undo;
    CTrack& m_track;
    const CConductor& m_conductor;
    const CLocation m_start;
    const OrnamentRequest m_request;
    const int m_type;
    int m_resolution;
    int m_tupletKind = 0;
    int m_length = 0; // ticks from the start to the ornament's end
    bool m_lowerVoice = false;
    std::vector<CEngraveNote*> m_chord;
};

// ---- The ornament over the notes ----------------------------------------------------------------

// Both ends on the plain grid, or both in one tuplet.
bool IsInOneTuplet(const CTrack& track, const CLocation& start, const CLocation& end,
                   bool lowerVoice)
{
    if (start.slice.IsOn128thNoteGrid() && end.slice.IsOn128thNoteGrid())
        return true;
    const CLocation last = track.GetConductor()->OffsetLocationByTicks(end, -1);
    const CTrackMeasureZone* zone = FindZoneOfVoice(track, start, lowerVoice);
    return zone && zone == FindZoneOfVoice(track, last, lowerVoice);
}

void CreateOrnament(CUndoManager* undo, CTrack& track, const CLocation& piece,
                    const CLocation& start, const CLocation& end, const OrnamentRequest& request)
{
    const int type = request.type;
    CTrackMeasureSlice* slice = track.MakeSlice(undo, piece);
    CEngraveOrnament* ornament;
    if (type == CEngraveOrnament::Trill || type == CEngraveOrnament::TrillWithWavyLine)
        ornament =
            new CEngraveTrill(undo, slice, start, end, type == CEngraveOrnament::TrillWithWavyLine);
    else if (type == CEngraveOrnament::TurnAtNote || type == CEngraveOrnament::TurnAfterNote)
        ornament = new CEngraveTurn(undo, slice, start, end, type);
    else if (type == CEngraveOrnament::MordentUp || type == CEngraveOrnament::MordentDown)
        ornament = new CEngraveMordent(undo, slice, start, end, type);
    else if (type == CEngraveOrnament::ArpeggioUp || type == CEngraveOrnament::ArpeggioDown)
        ornament = new CEngraveArpeggio(undo, slice, start, end, type);
    else
        ornament = new CEngraveTremelo(undo, slice, start, end, type);
    if (request.lowerVoice)
        ornament->SetInLowerVoice(undo, true);
    ornament->SetAccidentals(undo, request.upperAccidental, request.lowerAccidental, false);
}
}

bool AddOrnamentPerformance(CUndoManager* undo, CTrack& track, const CLocation& start,
                            const CLocation& end, const OrnamentRequest& request)
{
    if (request.type < CEngraveOrnament::Trill ||
        request.type > CEngraveOrnament::TremoloBetweenChords)
        return false;
    if (request.type == CEngraveOrnament::TremoloBetweenChords &&
        end > CLocation(start.measure + 1)) {
        SetLastWarning(15645, "Pair of tremelo notes must belong to same measure.");
        return false;
    }
    if (!IsInOneTuplet(track, start, end, request.lowerVoice)) {
        SetLastWarning(23194, "Start and end of ornament must be in same tuplet.");
        return false;
    }
    for (CLocation piece = start; piece < end;) {
        CreateOrnament(undo, track, piece, start, end, request);
        const CLocation next = track.RoundToNotatableEnd(piece, end);
        piece = next > piece ? next : CLocation(piece.measure + 1);
    }
    return true;
}

bool MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(CUndoManager* callersUndo,
                                                            CTrack& track,
                                                            const CLocation& location,
                                                            const OrnamentRequest& asked)
{
    CAtomicEdit edit(callersUndo, "Add Ornament");
    CUndoManager* undo = edit.Undo();
    try {
        CPerformance performance(undo, track, location, asked);
        OrnamentRequest request = asked;
        request.lowerVoice = performance.IsInLowerVoice();
        const CLocation end = performance.Write();
        if (!AddOrnamentPerformance(undo, track, location, end, request))
            return false;
        edit.Commit();
        return true;
    } catch (const CNotationException&) {
        return false;
    }
}

// ---- Ornaments on notes that move ---------------------------------------------------------------

static std::set<CLocation> FindOrnamentStarts(const CTrack& track, const CLocation& from,
                                              const CLocation& to, bool lowerVoice)
{
    std::set<CLocation> starts;
    for (const auto* ornament : CollectOrnaments(track, from.measure, from.measure, true))
        if (!As<CEngraveGraceNoteGroup>(ornament) && ornament->IsInLowerVoice() == lowerVoice &&
            ornament->GetStartLocation() < to && ornament->GetEndLocation() > from)
            starts.insert(ornament->GetStartLocation());
    return starts;
}

void ChangeWithoutOrnaments(CUndoManager* undo, CTrack& track, const CLocation& from,
                            const CLocation& to, int voice, const std::function<void()>& change)
{
    const bool lower = voice == LowerVoice;
    // Taking or making an ornament can replace notes, so notes are held only during the change.
    std::map<CLocation, OrnamentRequest> taken, moved;
    for (const CLocation& start : FindOrnamentStarts(track, from, to, lower))
        if (const auto request = TakeOrnament(undo, track, start, voice))
            taken.emplace(start, *request);
    std::vector<std::pair<const CEngraveNote*, OrnamentRequest>> plainNotes;
    for (const auto& [start, request] : taken)
        if (const auto chord =
                CollectAttacks(track.GetSliceAtLocation(start), GetLowerOrTopVoices(lower));
            !chord.empty())
            plainNotes.emplace_back(chord.front(), request);
    change();
    for (const auto& [plain, request] : plainNotes)
        moved.emplace(plain->GetLocation(), request);
    for (const auto& [start, request] : moved)
        if (!MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(undo, track, start, request))
            ThrowNotationException();
}

// ---- Accidentals in the notes -------------------------------------------------------------------

void CEngraveOrnament::ApplyAccidentals(CUndoManager* undo)
{
    const std::optional<AccidentalOptions> options = GetAccidentalOptions();
    const CEngraveNote* principalNote = GetPrincipalNote();
    if (!options || !principalNote)
        return;
    const int principal = principalNote->GetPitch();
    const CKeyDef key = GetTrack()->GetMeasureStart(GetStartLocation().measure).GetConcertKey();
    const std::vector<CEngraveNote*> notes = GetSpanNotes();
    const auto apply = [&](int direction, int accidental) {
        if (const auto neighbour = ChooseNeighbour(key, principal, direction, accidental))
            for (CEngraveNote* note : notes)
                if (note->GetPitch() == neighbour->wrong)
                    note->SetPitch(undo, neighbour->right);
    };
    if (options->hasUpper)
        apply(1, options->upper);
    if (options->hasLower)
        apply(-1, options->lower);
    MarkSpanForEngraving(undo);
}

// ---- Ornaments after a copy ---------------------------------------------------------------------

std::vector<CEngraveOrnament*> CollectOrnaments(const CTrack& track, int first, int last,
                                                bool withCopies)
{
    std::vector<CEngraveOrnament*> ornaments;
    for (int i = std::max(first, 0); i <= std::min(last, track.GetMeasureCount() - 1); ++i)
        if (const CTrackMeasure* measure = track.FindTrackMeasure(i))
            for (auto* slice = measure->GetFirstSlice(); slice; slice = slice->GetNext())
                for (auto* ornament = slice->GetFirstOrnament(); ornament;
                     ornament = ornament->GetNext())
                    if (withCopies || !ornament->IsAwayFromStart())
                        ornaments.push_back(ornament);
    return ornaments;
}

namespace {

// A tremolo between two chords needs whole pairs of strokes, and one note value for each chord.
bool CanBeTremoloOfTwo(const CTrack& track, const CLocation& start, const CLocation& end,
                       bool lowerVoice)
{
    std::vector<CLocation> strokes;
    for (auto* slice = track.GetSliceAtOrAfter(start); slice && slice->GetLocation() < end;
         slice = track.GetNextSlice(slice))
        if (slice->HasNoteInVoices(GetLowerOrTopVoices(lowerVoice), true))
            strokes.push_back(slice->GetLocation());
    const NoteValue value =
        DecomposeDuration(track.GetConductor()->GetTicksBetween(start, end) / 2);
    return strokes.size() >= 4 && strokes.size() % 2 == 0 && strokes.front() == start &&
           value.plain && !value.tuplet;
}

void AddTremoloInEachMeasure(CUndoManager* undo, CTrack& track, const CLocation& start,
                             const CLocation& end, const OrnamentRequest& request)
{
    for (CLocation from = start; from < end; from = CLocation(from.measure + 1)) {
        const CLocation to = std::min(end, CLocation(from.measure + 1));
        if (CanBeTremoloOfTwo(track, from, to, request.lowerVoice))
            AddOrnamentPerformance(undo, track, from, to, request);
    }
}

}

std::optional<CLocation> RetieOrnamentsInMeasures(CTrack& track, CUndoManager* undo, int first,
                                                  int last)
{
    std::optional<CLocation> lost;
    std::vector<CEngraveOrnament*> ornaments = CollectOrnaments(track, first, last);
    for (auto next = ornaments.begin(); next != ornaments.end();) {
        CEngraveOrnament* const ornament = *next++;
        if (!ornament)
            continue;
        if (ornament->IsOrphaned()) {
            ornament->Delete(undo);
            continue;
        }
        if (As<CEngraveGraceNoteGroup>(ornament)) {
            ornament->DeleteIfCrossesBarline(undo);
            continue;
        }
        OrnamentRequest request{ ornament->GetOrnamentType() };
        request.lowerVoice = ornament->IsInLowerVoice();
        if (const auto accidentals = ornament->GetAccidentalOptions()) {
            request.upperAccidental = accidentals->upper;
            request.lowerAccidental = accidentals->lower;
        }
        const CLocation start = ornament->GetStartLocation(), end = ornament->GetEndLocation();
        for (CEngraveOrnament* twin : ornament->CollectTwins()) // they go with it
            std::replace(next, ornaments.end(), twin, static_cast<CEngraveOrnament*>(nullptr));
        ornament->Remove(undo, { .restoreNotes = false });
        if (request.type == CEngraveOrnament::TremoloBetweenChords &&
            end > CLocation(start.measure + 1))
            AddTremoloInEachMeasure(undo, track, start, end, request);
        else if (!AddOrnamentPerformance(undo, track, start, end, request))
            lost = start;
    }
    return lost;
}

void CopyOrnamentsInRange(CTrack& track, CUndoManager* undo, CTrack& source, const CLocation& from,
                          const CLocation& to, const CLocation& destination)
{
    const CConductor& conductor = *track.GetConductor();
    const CConductor& sourceConductor = *source.GetConductor();
    const int ticks =
        conductor.LocationToTicks(destination) - sourceConductor.LocationToTicks(from);
    const auto mapped = [&](const CLocation& location) {
        CLocation there =
            conductor.TicksToLocation(sourceConductor.LocationToTicks(location) + ticks);
        there.slice.offset = location.slice.offset;
        return there;
    };
    bool copied = false;
    for (CEngraveOrnament* ornament : CollectOrnaments(source, from.measure, to.measure))
        // Grace notes whose main note stays behind are copied as plain notes.
        if (ornament->GetStartLocation() >= from &&
            (ornament->SpanIncludesEnd() ? ornament->GetEndLocation() < to
                                         : ornament->GetEndLocation() <= to)) {
            ornament->CopyShifted(undo, track, mapped(ornament->GetSlice()->GetLocation()), ticks);
            copied = true;
        }
    if (!copied)
        return;
    if (const auto lost =
            RetieOrnamentsInMeasures(track, undo, destination.measure, mapped(to).measure))
        ThrowNotationWarning(13282,
                             "Cannot tie notes for ornament at " +
                                 conductor.FormatLocation(*lost, "measure %i beat %i tick %i"));
}
}
