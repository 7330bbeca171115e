#include "tests/engine/MarksSong.h"

#include "engine/engrave/EngraveSong.h"
#include "engine/engrave/OrnamentNotes.h"
#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/engrave/marks/EngraveBracket.h"
#include "engine/engrave/marks/EngraveChordName.h"
#include "engine/engrave/marks/EngraveCrescendo.h"
#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/engrave/marks/EngraveFingering.h"
#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveOctave.h"
#include "engine/engrave/marks/EngravePageText.h"
#include "engine/engrave/marks/EngravePedal.h"
#include "engine/engrave/marks/EngraveRehearsalMark.h"
#include "engine/engrave/marks/EngraveShape.h"
#include "engine/engrave/marks/EngraveSpelling.h"
#include "engine/engrave/marks/EngraveTempo.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/Slur.h"
#include "tests/engine/NoteWriter.h"

using namespace NE;

namespace {

constexpr int Quarter = 480;

// A place of the music, in quarters from a measure.
CLocation At(int measure, double quarters = 0)
{
    const int further = static_cast<int>(quarters) / 4;
    return CLocation(measure + further, static_cast<int>((quarters - 4 * further) * Quarter));
}

class CMarksSong
{
public:
    std::unique_ptr<CSong> song;

    explicit CMarksSong(CUndoManager* undo) : song(std::make_unique<CSong>(CSongHost(), undo))
    {
        song->SetUndoEnabled(false);
        CConductor& conductor = *song->GetConductor();
        conductor.AppendMeasures(nullptr, Measures - conductor.GetMeasureCount(), true,
                                 &CommonTime);
        for (const char* name : { "Voice", "Piano", "Piano" }) {
            CTrack* track = song->GetTracks().AddTrack(nullptr);
            track->SetName(nullptr, name);
            track->SetKeySignatureForAllMeasures(nullptr, CKeyDef::FromFifths(0), true, true);
        }
        song->SyncWithTracks(nullptr);
        voice = song->GetTracks()[1];
        right = song->GetTracks()[2];
        left = song->GetTracks()[3];
        left->SetClefForMeasures(nullptr, 0, Measures - 1, ClefBass);
        conductor.AddEngraveBracket(nullptr, right, left, CEngraveBracket::Brace);
    }

    // Measures, and the next line of the page begins.
    int Line(const char* voiceNotes, const char* rightNotes, const char* leftNotes, int measures)
    {
        const int first = m_next;
        if (*voiceNotes)
            CNoteWriter(*voice).Write(voiceNotes, first);
        if (*rightNotes)
            CNoteWriter(*right).Write(rightNotes, first);
        if (*leftNotes)
            CNoteWriter(*left).Write(leftNotes, first);
        m_next += measures;
        song->GetConductor()->GetConductorMeasure(m_next)->SetLayoutMark(
            nullptr, song->GetCurrentStaffArrangement(), CConductorMeasureLayoutItem::SystemBreak,
            true);
        return first;
    }

    void Articulations()
    {
        const int m = Line("8c' 8d' 8e' 8f' 8f 8g 8a 8g | 4c' 4f 4d' 4g",
                           "8e' 8e' 8e' 8e' 8e 8e 8e 8e | 4c'' 4a' 4g' 4e' // "
                           "8c 8c 8c 8c 8c 8c 8c 8c | 4e 4f 4e 4c",
                           "4c, 4r 2e,+g, | 1r", 2);
        for (int i = 0; i < 8; ++i) {
            Articulate(*voice, At(m, i / 2.0), 0, i);
            Articulate(*right, At(m, i / 2.0), 1, i);
            Articulate(*right, At(m, i / 2.0), 2, i);
        }
        for (int i = 0; i < 4; ++i) {
            Articulate(*voice, At(m + 1, i), 0, 7 + i);
            Articulate(*right, At(m + 1, i), 1, 2 + i, i); // two each
            Articulate(*right, At(m + 1, i), 2, 7 + i);
        }
        Articulate(*left, At(m, 1), 0, 9);
        Articulate(*left, At(m, 2), 0, 9, 1);
        Articulate(*left, At(m + 1), 0, 10);
    }

    void Ornaments()
    {
        using O = CEngraveOrnament;
        const int m =
            Line("4c' 4a' 4f 4e' | 2d' 2a | 1c'~ | 1c'",
                 "4g' 4e' 4c'' 4a' | 2c'' 2e' | 1g' | 1r // 4c 4e 4d 4c | 2e 2f | 1c | 1r",
                 "4c,+e,+g, 4b,,+d,+f#,+a, 2c,+eb,+g, | 2c,+e,+g, 2g,, | 4c, 4e, 2c, | 1r", 4);
        const int types[] = { O::Trill, O::TurnAtNote, O::MordentUp, O::MordentDown };
        for (int i = 0; i < 4; ++i) {
            Ornament(*voice, At(m, i), { types[i] });
            Ornament(*right, At(m, i), { types[3 - i] });
            Ornament(*right, At(m, i), { .type = types[i], .lowerVoice = true });
        }
        Ornament(*voice, At(m + 1), { O::TurnAfterNote, AccidentalSharp, AccidentalFlat });
        Ornament(*voice, At(m + 1, 2), { O::Trill, AccidentalFlat });
        Ornament(*voice, At(m + 2), { O::TrillWithWavyLine });
        Ornament(*right, At(m + 1), { O::TrillWithWavyLine, AccidentalSharp });
        Ornament(*right, At(m + 1, 2), { O::MordentUp, AccidentalFlat });
        Ornament(*right, At(m + 2), { O::TurnAtNote, AccidentalSharp, AccidentalSharp });
        Ornament(*right, At(m + 1), { .type = O::SingleTremolo, .lowerVoice = true });
        Ornament(*right, At(m + 1, 2), { .type = O::TrillWithWavyLine, .lowerVoice = true });
        Ornament(*left, At(m), { O::ArpeggioUp });
        Ornament(*left, At(m, 1), { O::ArpeggioDown });
        Ornament(*left, At(m, 2), { O::ArpeggioUp });
        Ornament(*left, At(m + 1), { O::SingleTremolo });
        Ornament(*left, At(m + 1, 2), { .type = O::SingleTremolo, .resolution = 120 });
        Ornament(*left, At(m + 2), { O::TremoloBetweenChords });
    }

    void GraceNotes()
    {
        const char* above =
            "4..c' 16d' 4e' 8.f 32e 32f | 4.g 16e' 16d' 4c' 4b | 16d' 16e' 4.f' 2c'";
        const char* below =
            "4..c'' 16d'' 4e'' 8.f' 32e' 32f' | 4.g' 16e 16d 4c' 4b | 16d' 16e' 4.f' 2c'";
        const int m = Line(above, below, "2..c, 8d, | 2e, 2f,", 3);
        CNoteWriter(*left).Write("1c // 4..c, 16d, 4e, 4c,", m + 2);
        for (CTrack* track : { voice, right }) {
            Grace(*track, At(m, 1.75), At(m, 2));
            Grace(*track, At(m, 3.75), At(m + 1));
            Grace(*track, At(m + 1, 1.5), At(m + 1, 2));
            Grace(*track, At(m + 2), At(m + 2, 0.5), true);
            m_slurs.push_back({ track, track, At(m, 1.75), At(m, 2), SlurSide::Automatic });
            m_slurs.push_back({ track, track, At(m, 3.75), At(m + 1), SlurSide::Automatic });
            m_slurs.push_back({ track, track, At(m + 1, 1.5), At(m + 1, 2), SlurSide::Automatic });
            m_slurs.push_back({ track, track, At(m + 2), At(m + 2, 0.5), SlurSide::Automatic });
        }
        Grace(*left, At(m, 3.5), At(m + 1), false, false);
        Grace(*left, At(m + 2, 1.75), At(m + 2, 2)); // in the lower voice
    }

    void Slurs()
    {
        const int m = Line(
            "4c' 4f 4e 4d' | 8c 8e 8g 8c' 8e' 8c'' 8g' 8e' | 2g 2a | 4c' 4c' 4g 4g | 4c 4a 4d' 4g",
            "4c' 4f 4e 4d' | 8c 8e 8g 8c' 8e' 8c'' 8g' 8e' | 2a' 2f' | 2e' 2d' | 1c' // "
            "4c 4d 4e 4f | 1c | 8c 8d 8e 8f 8g 8f 8e 8d | 4c 4e 2d | 1c",
            "8c,, 8g,, 8c, 8e, 8g, 8e, 8c, 8g,, | 1c, | 2d, 2g,, | 4c, 4e, 4g, 4c | 1c,", 5);
        const auto slur = [&](CTrack* track, double from, double to, SlurSide side) {
            m_slurs.push_back({ track, track, At(m, from), At(m, to), side });
        };
        slur(voice, 0, 1, SlurSide::Above);
        slur(voice, 1, 2, SlurSide::Below);
        slur(voice, 2, 3, SlurSide::Above);
        slur(voice, 4, 7.5, SlurSide::Above);
        slur(voice, 4.5, 6.5, SlurSide::Below); // into a beam
        slur(voice, 8, 10, SlurSide::Below);
        slur(voice, 12, 13, SlurSide::Above);
        slur(voice, 12, 15, SlurSide::Above); // around the other
        slur(voice, 15, 16, SlurSide::Below);
        slur(voice, 17, 22, SlurSide::Above); // into the next line
        slur(right, 0, 3, SlurSide::Above);
        slur(right, 0, 3, SlurSide::Below);
        slur(right, 4, 7.5, SlurSide::Above);
        slur(right, 8, 11.5, SlurSide::Below);
        slur(right, 8, 16, SlurSide::Above);
        slur(left, 0, 3.5, SlurSide::Above);
        slur(left, 4, 10, SlurSide::Below);
        slur(left, 12, 15, SlurSide::Above);
    }

    void Lines()
    {
        const int m = Line("4c 4e 4g 4b | 4c' 4a' 4e' 4c'' | 4c' 4a 4f 4c | 4c 4g 4c' 4e'",
                           "4c 4e 4g 4b | 4e'' 4c''' 4a'' 4e'' | 4c'''' 4a''' 4f''' 4c''' | 4c''' "
                           "4g''' 4c'''' 4e''''",
                           "2c,, 2c,,, | 2c, 2c | 2f, 2f,, | 1c,", 4);
        using Hairpin = CEngraveCrescendo;
        const int under = 320, over = -100;
        AddSpan<Hairpin>(*voice, At(m), At(m, 3), under);
        AddSpan<Hairpin>(*voice, At(m, 3), At(m, 8), under)->SetKind(nullptr, Hairpin::Diminuendo);
        AddSpan<Hairpin>(*voice, At(m, 8), At(m, 18), under);
        // In one line with what they lead to.
        Dynamic(*right, At(m), 4, 5);
        AddSpan<Hairpin>(*right, At(m), At(m, 3), under);
        Dynamic(*right, At(m, 3), 7, 5);
        Dynamic(*right, At(m, 5), 7, 3);
        AddSpan<Hairpin>(*right, At(m, 5), At(m, 8), over)->SetKind(nullptr, Hairpin::Diminuendo);
        Dynamic(*right, At(m, 8), 4, 3);
        auto* between = AddSpan<Hairpin>(*right, At(m, 8), At(m, 11), under);
        between->SetEndTrack(nullptr, left);
        between->SetEndHeight(nullptr, over);
        using Octave = CEngraveOctave;
        AddSpan<Octave>(*right, At(m, 4), At(m, 7));
        m_slurs.push_back({ right, right, At(m, 4), At(m, 7), SlurSide::Above });
        AddSpan<Octave>(*left, At(m), At(m, 3))->SetOctaveKind(nullptr, Octave::Down8);
        AddSpan<Octave>(*right, At(m, 8), At(m, 18))->SetOctaveKind(nullptr, Octave::Up15);
        using Pedal = CEngravePedal;
        AddSpan<Pedal>(*left, At(m), At(m, 4));
        AddSpan<Pedal>(*left, At(m, 4), At(m, 8))->SetPedalStyle(nullptr, Pedal::Signs);
        AddSpan<Pedal>(*left, At(m, 12), At(m, 18));
    }

    // From note to note.
    void Shapes()
    {
        const char* leaps = "4c 4a' 4c 4a' | 4c 4a' 4c 4a' | 4c 4a' 4c 4a' | 4c 4a' 2c";
        const int m = Line(leaps, "4c''' 4r 2r | 4e' 8f' 8g' 2c' | 2c' 2r | 2d 2r",
                           "1c, | 1c, | 2r 2g, | 2r 2f,", 4);
        using Shape = CEngraveShape;
        for (int kind = Shape::Solid; kind <= Shape::Portamento; ++kind) {
            auto* line = AddSpan<Shape>(*voice, At(m, 2 * kind), At(m, 2 * kind + 1), 320);
            line->SetEndHeight(nullptr, -64);
            line->SetStartOffset(nullptr, 56);
            line->SetEndOffset(nullptr, -56);
            line->SetShapeKind(nullptr, kind);
        }
        auto* line = AddSpan<Shape>(*right, At(m, 12), At(m, 14), 320);
        line->SetStartOffset(nullptr, 56);
        line->SetEndTrack(nullptr, left);
        m_slurs.push_back({ right, left, At(m, 8), At(m, 10), SlurSide::Above });
        AddSpan<Shape>(*right, At(m, 4), At(m, 6), 270);
        AddSpan<Shape>(*right, At(m, 4), At(m, 6), -64)->SetShapeKind(nullptr, Shape::Dashed);
    }

    void Dynamics()
    {
        const char* notes =
            "4c 4c 4c 4c | 4c' 4c' 4c' 4c' | 4c'' 4a 4c'' 4a | 4e 4e 4e 4e | 4g 4g 4g 4g";
        const int m = Line(notes, notes, "1c, | 1c, | 1c, | 1c, | 1c,", 5);
        for (int type = 1; type <= 19; ++type)
            Dynamic(*voice, At(m + (type - 1) / 4, (type - 1) % 4), type, 4);
        const int placements[] = { 1, 2, 3, 4, 5, 0 };
        for (int i = 0; i < 20; ++i)
            Dynamic(*right, At(m + i / 4, i % 4), 6, placements[i % 6]);
        AddSpan<CEngraveShape>(*right, At(m), At(m, 3))->SetVerticalAnchor(nullptr, 15);
    }

    void Texts()
    {
        const char* notes = "4c 4e 4c' 4g' | 2c'' 2c | 8c 8d 4d' 8e' 8c' 4a | 2f 2g";
        const int m = Line(notes, notes, "2c, 2e, | 1g, | 2f, 2f, | 1c,", 4);
        const struct
        {
            double quarters;
            const char* words;
        } lyrics[] = { { 0, "O\nWun-\nStill" },
                       { 1, "Tan-\nder-\nsteht" },
                       { 2, "nen-\nbar\nsie," },
                       { 3, "baum,\nist\nschweigt" },
                       { 4, "o" },
                       { 6, "Tan-" },
                       { 8, "nen-" },
                       { 8.5, "baum," },
                       { 9, "wie" },
                       { 10, "treu--" },
                       { 11, "sind" },
                       { 12, "dei-" },
                       { 14, "ne!" } };
        for (const auto& lyric : lyrics)
            Mark<CEngraveLyric>(*voice, m, lyric.quarters)->SetText(nullptr, lyric.words);

        CTrack& all = *song->GetConductor();
        Mark<CEngraveTempo>(all, m, 0)->SetText(nullptr, "Allegro");
        Mark<CEngraveTempo>(all, m, 10)->SetText(nullptr, "poco rit.");
        Mark<CEngraveRehearsalMark>(all, m, 0)->SetText(nullptr, "A");
        Mark<CEngraveRehearsalMark>(all, m, 8)->SetText(nullptr, "Coda");
        const char* chords[] = { "C", "F#m7b5", "Bb/D", "Edim", "Gmaj7", "Am9", "Dsus4", "C7#9" };
        for (int i = 0; i < 8; ++i)
            Mark<CEngraveChordName>(all, m, 2 * i)->SetText(nullptr, chords[i]);
        Mark<CEngraveInstrumentSoundChange>(*right, m, 2);
        Mark<CEngraveInstrumentSoundChange>(*left, m, 4)->SetText(nullptr, "pizz.");
        for (int i = 0; i < 4; ++i)
            Mark<CEngraveSpelling>(*right, m, i)->SetText(nullptr, std::string(1, "CECG"[i]));
        for (int i = 0; i < 8; ++i)
            Fingers(At(m + 2, i / 2.0), 1 + i % 5, i == 2 ? 5 : 0, i / 4);

        FreeText(*right, At(m + 1), "dolce", 60, -190);
        FreeText(*right, At(m + 1, 2), "ben marc.", -30, 490)->SetFrameMargin(nullptr, 12);
        FreeText(*right, At(m + 3), "", 0, -140)->SetSymbol(nullptr, 76);

        CConductor& conductor = *song->GetConductor();
        conductor.SetRepeatStart(m, true);
        conductor.SetEnding(m + 2, 1, 1, 0);
        conductor.SetRepeatEnd(m + 2, true);
        conductor.SetEnding(m + 3, 2, 1, 0);
        auto* footer = new CEngravePageText(nullptr, song.get());
        footer->SetText(nullptr, "<songtitle>, page <page>");
        footer->SetPlacement(nullptr, false, true, 0, 40);
    }

    void Finish()
    {
        song->GetConductor()->DeleteMeasures(nullptr, m_next, Measures - m_next);
        FitSlurs();
    }

private:
    // They are fitted to notes on a page.
    void FitSlurs()
    {
        CScore score(*song);
        EngraveSong(score, score.GetMeasuringDC());
        score.StartLayout({ .pageView = true, .neededMeasure = Measures });
        for (const Slur& slur : m_slurs)
            if (slur.fromTrack == slur.toTrack)
                score.AddSlurAt(nullptr, *slur.fromTrack, slur.from, slur.to, slur.side);
            else
                score.AddSlur(nullptr, *score.FindNearestNoteChord(slur.fromTrack, slur.from, 0),
                              *score.FindNearestNoteChord(slur.toTrack, slur.to, 0), slur.side);
    }

    template <class T>
    static T* Mark(CTrack& track, int measure, double quarters)
    {
        return track.MakeMark<T>(nullptr, At(measure, quarters));
    }

    CEngraveFreeText* FreeText(CTrack& track, const CLocation& at, const char* words, int x, int y)
    {
        auto* text = new CEngraveFreeText(nullptr, track.GetTrackMeasure(at.measure), at.slice);
        text->SetText(nullptr, words);
        text->SetOffsets(nullptr, x, y);
        return text;
    }

    void Fingers(const CLocation& at, std::uint8_t finger, std::uint8_t substitute, int placement)
    {
        CTrackMeasureSlice* slice = right->GetSliceAtLocation(at);
        if (!slice || !slice->GetFirstNote())
            return;
        slice->GetFirstNote()->SetFingerPosition(nullptr, { finger, substitute });
        right->MakeMark<CEngraveFingering>(nullptr, at)->SetPlacement(nullptr, placement);
    }

    static void Articulate(CTrack& track, const CLocation& at, int voice, int kind, int second = -1)
    {
        auto* marks = track.MakeSliceVoice(nullptr, at, voice)->MakeArticulation(nullptr);
        marks->AddKind(nullptr, kind, marks->GetPlacement());
        if (second >= 0)
            marks->AddKind(nullptr, second, marks->GetPlacement());
    }

    static void Ornament(CTrack& track, const CLocation& at, const OrnamentRequest& request)
    {
        CNoteWriter::Explained([&] {
            if (!MaybeConvertNoteOrChordAtLocationToOrnamentPerformance(nullptr, track, at,
                                                                        request))
                throw CNotationException();
        });
    }

    static void Grace(CTrack& track, const CLocation& from, const CLocation& main,
                      bool onBeat = false, bool slash = true)
    {
        if (!CreateGraceNoteGroup(track, nullptr, from, main, onBeat,
                                  CEngraveGraceNoteGroup::AutomaticStem, slash))
            throw std::runtime_error("no grace notes");
    }

    template <class T>
    static T* AddSpan(CTrack& track, const CLocation& start, const CLocation& end, int height = 0)
    {
        T* span = track.AddSpan<T>(nullptr, start, height);
        span->SetEnd(nullptr, end);
        return span;
    }

    static void Dynamic(CTrack& track, const CLocation& at, int type, int placement)
    {
        auto* mark = track.MakeMark<CEngraveDynamicMark>(nullptr, at);
        mark->SetType(nullptr, type);
        mark->SetPlacement(nullptr, placement);
    }

    struct Slur
    {
        CTrack *fromTrack, *toTrack;
        CLocation from, to;
        SlurSide side;
    };
    static constexpr int Measures = 48;
    CTrack *voice, *right, *left;
    std::vector<Slur> m_slurs;
    int m_next = 0;
};

}

std::unique_ptr<CSong> MakeMarksSong(CUndoManager* undo)
{
    CMarksSong page(undo);
    page.Articulations();
    page.Ornaments();
    page.GraceNotes();
    page.Slurs();
    page.Lines();
    page.Shapes();
    page.Dynamics();
    page.Texts();
    page.song->SetTitle(nullptr, "Marks");
    page.Finish();
    page.song->SetUndoEnabled(undo != nullptr);
    return std::move(page.song);
}
