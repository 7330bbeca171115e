#pragma once
#include "engine/engrave/marks/Engrave.h"
#include "engine/model/values/Location.h"
#include "engine/model/values/MusicDefinitions.h"

namespace NE {
class CTrackMeasureSliceVoice;

// A beam that the user joined or broke between a chord and the next one of its voice. It belongs to
// the first chord's voice record; engraving applies it after the beams that the meter asks for.
class CEngraveBeamGroup : public CEngrave
{
    OBJECT_CLASS(CEngraveBeamGroup)

public:
    enum Kind : std::uint16_t {
        Join,    // a beam between the two
        Break,   // none
        Connect, // with all the beams they carry
        TakeAway // with one beam less for each repeat
    };
    struct Chord
    {
        CTrack* track = nullptr;
        std::int32_t measure = 0;
        CSlice slice;
        std::int32_t voice = SingleVoice;

        void Serialize(CArchive& archive);
        friend bool operator==(const Chord&, const Chord&) = default;
    };

    explicit CEngraveBeamGroup(CUndoManager* undo = nullptr) : CEngrave(undo) {}
    CEngraveBeamGroup(CUndoManager* undo, CTrackMeasureSliceVoice* voice);

    int GetKind() const { return m_kind; }
    int GetRepeatCount() const { return m_repeatCount; }
    // Setting TakeAway again takes away one more beam; any other kind resets that count.
    void SetKind(CUndoManager* undo, Kind kind);
    Chord GetFirstChord() const { return Shifted(m_first, GetMeasureIndex()); }
    Chord GetSecondChord() const { return Shifted(m_second, GetMeasureIndex()); }
    void SetChords(CUndoManager* undo, const Chord& first, const Chord& second);

    // The same edit at another place, also of another track or song. None when it reaches to a staff
    // that has no counterpart there.
    void CopyTo(CUndoManager* undo, CTrackMeasureSliceVoice* voice) const;

    void ScaleMeasurePosition(CUndoManager* undo, int a, int b) override;
    void Serialize(CArchive& archive) override;
    void FinishLoading() { NoteChords(m_first, m_second); } // once the measure is known

private:
    static Chord Shifted(Chord chord, int measures)
    {
        chord.measure += measures;
        return chord;
    }
    void NoteChords(const Chord& first, const Chord& second)
    {
        m_first = Shifted(first, -GetMeasureIndex());
        m_second = Shifted(second, -GetMeasureIndex());
    }

    std::uint16_t m_kind = Join;
    std::uint16_t m_repeatCount = 0;
    Chord m_first, m_second; // measures are relative to this object's

    UNDO_STATE(CEngraveBeamGroup, CEngrave, m_kind, m_repeatCount, m_first, m_second)
};
}
