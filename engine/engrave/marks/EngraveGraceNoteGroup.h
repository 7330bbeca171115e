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

    // The notes are written as quarters (0), eighths (1) and so on to sixty-fourths (4). By default
    // a single chord is an eighth, and up to four are sixteenths.
    int GetFlagCount() const { return m_sizeClass; }
    void SetSizeClass(CUndoManager* undo, int flags);
    void SetDefaultFlagCount(CUndoManager* undo) { SetSizeClass(undo, GetDefaultFlagCount()); }
    int CountGraceChords() const;

    // How a chord of the group is written: see the chord kinds.
    enum ChordRole { Principal = 2, TrailingGrace = 3, LeadingGrace = 4 };
    ChordRole GetChordRole(const CLocation& location) const;

    // The tool's "Convert Grace Note Type": the notes move, each written anew. The main note still
    // ends where it did, and its performance stays.
    void ConvertType(CUndoManager* undo, bool onBeat)
    {
        ConvertTypeInVoice(undo, onBeat, IsInLowerVoice());
    }
    // For a group whose notes are not told from others at present.
    void ConvertTypeInVoice(CUndoManager* undo, bool onBeat, bool lowerVoice);

    // The group is in whichever voice its notes are: transcription parts the voices after the group is made.
    bool IsInLowerVoice() const override;
    // Is the note written small? Short chords of the other voice that are played meanwhile are, too.
    bool HasGraceNote(const CEngraveNote& note) const;
    bool SpanIncludesEnd() const override { return true; }
    bool IsAwayFromStart() const override { return false; }
    bool HasCopyInSpan() const override { return false; }
    void Delete(CUndoManager* undo, bool removeFromOwner = true) override;
    void DeleteWrittenNote(CUndoManager* undo, CEngraveNote& note) override;
    bool IsOrphaned() const override; // looks in whichever voice has the group's notes
    bool Revalidate(CUndoManager* undo, bool byRemoval) override;
    bool DeleteIfCrossesBarline(CUndoManager* undo) override;

    void Serialize(CArchive& archive) override;

private:
    int GetDefaultFlagCount() const;
    // Moves each chord to its tick; the last chord is the main note.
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

// The grace note groups that have notes in a measure, including a group that leads to the next
// measure's downbeat.
class CGraceNoteGroups
{
public:
    explicit CGraceNoteGroups(const CTrackMeasure& measure);
    // Returns the group that covers the location, including its main note; or null.
    CEngraveGraceNoteGroup* Find(const CLocation& location) const;
    bool IsGraceNote(const CEngraveNote& note) const;

private:
    std::vector<CEngraveGraceNoteGroup*> m_groups;
};

// Returns where a note that is played at this location is shown. The two differ for grace notes
// that lead to a downbeat: they are played before the barline but shown after it.
CLocation GetShownLocation(const CTrack& track, const CLocation& played);

// The notes of a cadenza may stand between the places where normal notes can be written. When they have
// lost their group, each of them joins the place before it. What is played stays.
void PutStrayGraceNotesOnGrid(CUndoManager* undo, CTrackMeasure& measure);

// Makes grace notes of the notes in the range. Returns null when they cannot be.
CEngraveGraceNoteGroup* CreateGraceNoteGroup(CTrack& track, CUndoManager* undo,
                                             const CLocation& start, const CLocation& end,
                                             bool onBeat, int stemDirection, bool slash);
// Returns whether the user may make grace notes of the range; if not, the last warning says why. If
// the range meets a group, it is widened to include the group, which is removed.
bool ValidateGraceNoteSpan(CTrack& track, CUndoManager* undo, bool onBeat, CLocation& start,
                           CLocation& end);
}
