#pragma once
#include "engine/engrave/marks/EngraveOrnament.h"

namespace NE {

// A few short notes that are written small before a main note. Before the beat, they are played
// ahead of the main note, which stays on its beat: the group ends at it. On the beat, they take the
// beat, and the main note, again at the group's end, comes after them.
class CEngraveGraceNoteGroup : public CEngraveOrnament
{
    OBJECT_CLASS(CEngraveGraceNoteGroup)

public:
    static constexpr int AutomaticStem = 3;

    explicit CEngraveGraceNoteGroup(CUndoManager* undo = nullptr) : CEngraveOrnament(undo) {}
    CEngraveGraceNoteGroup(CUndoManager* undo, CTrackMeasureSlice* slice, const CLocation& start,
                           const CLocation& end, bool onBeat, int stemDirection = AutomaticStem,
                           bool slash = true);

    int GetOrnamentType() const override
    {
        return m_onBeat ? GraceNotesOnBeat : GraceNotesBeforeBeat;
    }
    bool IsOnBeat() const { return m_onBeat; }
    void SetOnBeat(CUndoManager* undo, bool onBeat);
    int GetStemDirection() const { return m_stemDirection; }
    void SetStemDirection(CUndoManager* undo, int direction);
    bool HasSlash() const { return m_slash; }
    void SetSlash(CUndoManager* undo, bool slash);

    // Written as quarters (0), eighths (1) and so on to sixty-fourths (4). By themselves one chord is an eighth, up to
    // four are sixteenths.
    int GetFlagCount() const { return m_sizeClass; }
    void SetSizeClass(CUndoManager* undo, int flags);
    void SetDefaultFlagCount(CUndoManager* undo) { SetSizeClass(undo, GetDefaultFlagCount()); }
    int CountGraceChords() const;

    // How a chord of the group is written: see the chord kinds.
    enum ChordRole { Principal = 2, TrailingGrace = 3, LeadingGrace = 4 };
    ChordRole GetChordRole(const CLocation& location) const;

    // The tool's "Convert Grace Note Type": the notes move, each written anew. The main note still
    // ends where it did, and its performance stays.
    void ConvertType(CUndoManager* undo, bool onBeat);

    // The group is in whichever voice its notes are: transcription parts the voices after the group is made.
    bool IsInLowerVoice() const override;
    // Is the note written small? Short notes of the other voice that are played meanwhile are, too.
    bool HasGraceNote(const CEngraveNote& note) const;
    bool SpanIncludesEnd() const override { return true; }
    bool IsAwayFromStart() const override { return false; }
    bool HasCopyInSpan() const override { return false; }
    void DeleteWrittenNote(CUndoManager* undo, CEngraveNote& note) override;
    bool IsOrphaned() const override; // whichever voice has its notes
    bool Revalidate(CUndoManager* undo, bool byRemoval) override;
    bool DeleteIfCrossesBarline(CUndoManager* undo) override;

    void Serialize(CArchive& archive) override;

private:
    int GetDefaultFlagCount() const;
    // Each chord, the main one last, goes to its tick.
    void ShiftNotes(CUndoManager* undo, const std::vector<std::vector<CEngraveNote*>>& chords,
                    const std::vector<int>& ticks, bool lowerVoice);
    void HealNeighbours(CUndoManager* undo, const CLocation& from, const CLocation& to,
                        bool lowerVoice);
    bool RevalidateInVoice(CUndoManager* undo, bool heal, bool lowerVoice);

    bool m_onBeat = false;
    bool m_slash = true;
    std::uint16_t m_sizeClass = 1;
    std::uint16_t m_stemDirection = AutomaticStem;

    UNDO_STATE(CEngraveGraceNoteGroup, CEngraveOrnament, m_onBeat, m_slash, m_sizeClass,
               m_stemDirection)
};

// The groups that have notes in the measure. Those before its barline belong to what they lead to.
class CGraceNoteGroups
{
public:
    explicit CGraceNoteGroups(const CTrackMeasure& measure);
    // Also of its main note; null where there is none.
    CEngraveGraceNoteGroup* Find(const CLocation& location) const;
    bool IsGraceNote(const CEngraveNote& note) const;

private:
    std::vector<CEngraveGraceNoteGroup*> m_groups;
};

// Grace notes that lead to a measure's first note are played before the barline and stand behind it.
// Where the note that is played there is written.
CLocation GetShownLocation(const CTrack& track, const CLocation& played);

// Makes grace notes of the notes in the range. Returns null when they cannot be.
CEngraveGraceNoteGroup* CreateGraceNoteGroup(CTrack& track, CUndoManager* undo,
                                             const CLocation& start, const CLocation& end,
                                             bool onBeat, int stemDirection, bool slash);
// Returns whether the user may make grace notes of the range; the last warning says why not. The range
// grows over a group that it meets, and that group goes.
bool ValidateGraceNoteSpan(CTrack& track, CUndoManager* undo, bool onBeat, CLocation& start,
                           CLocation& end);
}
