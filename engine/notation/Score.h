#pragma once
#include "engine/engrave/marks/EngravingFilter.h"
#include "engine/layout/LayoutRun.h"
#include "engine/model/SongHandle.h"
#include "engine/notation/NotationPtr.h"
#include "engine/notation/SelectedNotationList.h"
#include "engine/notation/StaffRow.h"
#include "engine/notation/VerticalMeasure.h"

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace NE {
class CBeam;
class CChord;
class CConductor;
class CNoteHead;
class CRehearsalMark;
class CScore;
class CSlur;
class CTie;
enum class SlurSide;

// While a guard exists, the score engraves nothing: GetVerticalMeasure and FindMeasure return
// measures as they are, even if they are due. See the warning at CScore.
class CEngravingGuard
{
public:
    explicit CEngravingGuard(CScore& score);
    ~CEngravingGuard();

private:
    CScore& m_score;
    const bool m_before;
};

// What a score asks of the view that shows it.
class CScoreHost
{
public:
    virtual ~CScoreHost() = default;

    // Handles for stretching measures and moving staves are drawn and can be dragged.
    virtual bool AreLayoutHandlesShown() const { return false; }
    enum class PracticeMark { None, Start, End };
    virtual PracticeMark GetPracticeMark(const CRehearsalMark& mark) const
    {
        return PracticeMark::None;
    }
    virtual bool ShowsKaraokeLineBreaks() const { return false; }
};

// The notation of one song in one view: the root of the tree. The score owns
//
//     one column for each measure      GetVerticalMeasure(number)
//     one row for each staff shown     GetRows(), FindRow(track)
//     the pages                        GetPages()
//
// Engraving fills columns and rows (EngraveSong); layout then deals them out to systems on pages.
// Columns and rows survive when the pages change. Use a score on the user-interface thread only.
//
// Warning: GetVerticalMeasure and FindMeasure are const, but they engrave on demand. Asking for a
// measure that is due engraves up to eight measures, which deletes their chords and may delete the
// preview page that you are holding. Hold a CEngravingGuard while you walk over notation.
class CScore : public CNotation, private CSongHandle
{
    OBJECT_CLASS(CScore)

public:
    explicit CScore(CSong& song, CScoreHost* host = nullptr);
    ~CScore() override;

    using CSongHandle::GetSong; // null once the song has been deleted
    CScore* GetScore() const override { return const_cast<CScore*>(this); }
    CConductor* GetConductor() const;
    const CScoreHost& GetHost() const;

    // ---- Measures and staves --------------------------------------------------------------------
    int GetFirstMeasureNumber() const { return m_firstMeasure; }
    int GetMeasureCount() const { return static_cast<int>(m_columns.size()); }
    int GetLastMeasureNumber() const { return m_firstMeasure + GetMeasureCount() - 1; }
    // Creates and deletes columns and measures so that the score shows exactly this range. Returns
    // true if the first measure has changed; all measures are then new.
    bool SetMeasureRange(int first, int last);
    // After measures were inserted into the song or removed from it: renumbers the notation of the
    // other measures.
    void FollowMoves();
    // Returns the column, after engraving it if it is due; null if the measure is not shown.
    CVerticalMeasure* GetVerticalMeasure(int number) const;
    // Like GetVerticalMeasure, but never engraves: the column may be out of date.
    CVerticalMeasure* FindColumn(int number) const;
    // Prefetches the measure into the processor's cache; changes nothing.
    void PrefetchMeasure(int number) const;

    const std::vector<std::unique_ptr<CStaffRow>>& GetRows() const { return m_rows; }
    CStaffRow* FindRow(const CTrack* track) const;
    // Brings the rows in line with the visible staves of the part; staves that stay keep their
    // measures. Returns the tracks of the new rows. If any row changes, the pages are deleted.
    std::vector<CTrack*> SyncRows(const CStaffArrangement& part);

    // The measures that must be engraved again. A due measure is engraved when it, or its column,
    // is asked for, so after an edit only the measures that are looked at cost time.
    CMeasureMarks due;
    // Measures whose pitches may have to be spelled differently, although their own staff did not
    // change.
    CMeasureMarks dueNames;
    std::vector<const CTrack*> namedWith; // the tracks that the spelling was based on
    bool EngraveIfDue(int number) const;  // returns true if the measure was engraved

    // Returns the measure with all that it shows, including the rest of a blank measure. For tools
    // and tests.
    CMeasure* FindMeasure(const CTrack* track, int number) const;

    // ---- Pages ----------------------------------------------------------------------------------
    const std::vector<std::unique_ptr<CPage>>& GetPages() const { return m_pages; }
    int GetPageCount() const { return static_cast<int>(m_pages.size()); }
    using CNotation::GetPage;
    CPage* GetPage(int index) const; // null past the end
    CPage& AppendPage(std::unique_ptr<CPage> page);
    // Removes the pages from that index on and returns them. They can be appended again, also at
    // another index, as long as their measures have not changed.
    std::vector<std::unique_ptr<CPage>> TakePagesFrom(int index);
    void DeletePagesFrom(int index);
    // Null while the measure is not laid out.
    CSystem* FindSystemOfMeasure(int number) const;
    CPage* FindPageOfMeasure(int number) const;
    // Returns the number of the first measure that is not laid out yet.
    int GetLaidOutEnd() const;

    // ---- Layout (LayoutRun.cpp) -----------------------------------------------------------------
    // Lay out after each engraving, and when the page size changes:
    //
    //     score.StartLayout({ .pageView = true, .neededMeasure = 12 });    pages up to there
    //     while (score.ContinueLayout(5)) ...                              the others, in idle time
    //
    // Pages that no change affects are kept. The measures that need layout are marked in the song;
    // when all scores of the song have started, call conductor->ClearLayoutDirtyFlags().
    void StartLayout(const CLayoutRequest& request);
    bool ContinueLayout(int milliseconds); // returns true while there is more to do
    void LayOutTo(int measure);            // returns when that measure is on a page
    void LayOutAll() { LayOutTo(INT_MAX); }
    // The preview is a stand-in for the visible page, shown while the pages before it are still
    // being laid out. It is not in GetPages(), and is deleted when layout reaches it. This function
    // deletes the preview if it holds the column.
    void DropPreviewOf(const CVerticalMeasure& column);
    bool IsLayoutRunning() const { return m_layout != nullptr; }
    void DropLayout(); // stops the layout; finished pages stay

    // Returns the drawing context that engraving and layout measure with: 600 dots per inch,
    // whatever screen or printer shows the score.
    CNotateDC& GetMeasuringDC();
    int GetMusicFontSize() const; // tenths of a point, of the part

    // ---- Layout values --------------------------------------------------------------------------
    int extentX = 0, extentY = 0; // of a page
    // How free height is shared out: between systems, and between staves of a system.
    struct SpacingWeights
    {
        int system = 5, staff = 3;
    } spacingWeights;
    // Margins in thousandths of an inch, for when the part's page set-up is not used.
    struct PageDefaults
    {
        bool inInches = true;
        std::int16_t left = 250, top = 150, right = 150, bottom = 0;
    } pageDefaults;
    bool pageView = false; // sheets as the part has them, else one wide strip

    struct PageMetrics // pixels
    {
        int topOfFirstPage, top, bottom, left, right, gutter;
        bool swapsGutter;
    };
    PageMetrics GetPageMetrics(const CNotateDC& dc, bool ofPart) const;
    CRect GetPageMarginRect(const CNotateDC& dc, int pageIndex, bool ofPart) const; // logical
    void DrawPageMarginFrame(CNotateDC& dc, int pageIndex, bool ofPart);

    bool ShowsTransposedPitches() const;
    bool AreLayoutHandlesShown() const { return GetHost().AreLayoutHandlesShown(); }
    struct Range
    {
        int first, last;
    };
    Range GetPageNumberRange() const; // as printed
    // No command uses these three.
    Range GetMeasureNumberRange() const; // as printed
    int GetStartTick() const;
    int GetEndTick() const;

    CEngravingFilter filter;     // what the last engraving left out
    bool collapsesRests = false; // the last engraving collapsed rests
    // The music font size of the last engraving; positions in a measure are rounded for it.
    int engravedFontSize = 0;
    bool wasGreyed = false; // some page has been greyed at some time
    CLocation GetEndLocation() const { return CLocation(GetLastMeasureNumber() + 1); }

    // ---- Edits ----------------------------------------------------------------------------------
    // These work like CSong's. Layout pauses while an edit is open.
    void BeginTransaction(const std::string& name, std::uint64_t userValue = 0);
    // No command uses BeginOrReopenTransaction.
    void BeginOrReopenTransaction(const std::string& name, std::uint64_t userValue);
    void ReopenTransaction();
    bool CommitTransaction(int measure = -1, bool setModified = true);
    void AbortTransaction(int measure = -1);

    // ---- Finding by song position: null when it is not there (Chord.cpp, NoteHead.cpp ...) ------
    // Voice 0 single, 1 upper, 2 lower, 3 any.
    CChord* FindChord(const CTrack* track, int measure, const CSlice& slice, int voice) const;
    // Tries the single voice, then the given voice, then the other one, until it finds a chord that
    // is not a rest.
    CChord* FindNoteChordAt(const CTrack* track, int measure, const CSlice& slice, int voice) const;
    CChord* FindNearestNoteChord(const CTrack* track, const CLocation& location, int voice,
                                 bool inMeasure = false) const;
    static constexpr int AnyPitch = -1;
    CNoteHead* FindNoteHead(const CTrack* track, int measure, const CSlice& slice, int pitch,
                            int voice) const;
    CNoteHead* FindNoteHeadEndingAt(const CTrack* track, const CLocation& location, int pitch,
                                    int voice) const;
    // Returns the tie that leads into that note.
    CTie* FindTie(const CTrack* track, int measure, const CSlice& slice, int voice,
                  int pitch) const;
    CBeam* FindBeam(const CTrack* track, int measure, const CSlice& slice, int voice) const;

    // ---- Slurs (SlurFitting.cpp) ----------------------------------------------------------------
    // These add a slur inside an edit, and show it at once. They return null if a note is missing.
    CSlur* AddSlur(CUndoManager* undo, const CChord& from, const CChord& to, SlurSide side);
    CSlur* AddSlurAt(CUndoManager* undo, const CTrack& track, const CLocation& start,
                     const CLocation& end, SlurSide side);
    // To the next note of the chord's voice, or else of any voice; no further than the next downbeat.
    CSlur* AddSlurToNextAttack(CUndoManager* undo, const CChord& from, SlurSide side);
    // From any place to the last note before a rest or the barline; without one, to the next downbeat.
    CSlur* CreateSlur(CUndoManager* undo, CTrack& track, const CLocation& start, int height,
                      bool above);
    // Returns the distance along the measures, as if they all stood on one line.
    int GetHorzDistance(const CLocation& from, const CLocation& to) const;

    // ---- Selection ------------------------------------------------------------------------------
    CSelectedNotationList& GetSelection() { return m_selection; }
    const CSelectedNotationList& GetSelection() const { return m_selection; }

    std::string GetTypeName() const override { return "Score"; }
    CRect GetRect(CNotateDC&, bool = false) const override;
    bool HitTest(CNotateDC&, CPoint, CSize, CPoint) const override { return true; }
    bool ForEachChild(ChildVisitor visit, CListDescendentInfo& walk) override; // the pages

private:
    friend class CNotationPtr;
    void OnSongGoing() override { Clear(); }
    void Clear(); // deletes all pages and measures
    friend class CEngravingGuard;
    void EngraveDue(int measure); // EngraveSong.cpp
    void ForgetSpacing(int measure);
    bool IsInPreview(const CVerticalMeasure& column) const;
    void StepLayout();
    void InterruptLayout();
    void ResumeLayout();
    bool IsPreviewWorthIt() const;
    void MakePreview();
    void DeletePages(); // including those kept for reuse by the next layout

    CScoreHost* m_host;
    // Returns the measure's index in the rows' vectors, or -1 if the measure is not shown.
    int GetSlot(int number) const
    {
        const auto index = static_cast<std::size_t>(number - m_firstMeasure);
        return index < m_slots.size() ? m_slots[index] : -1;
    }
    friend class CStaffRow;
    void InsertColumns(int index, int count);
    void RemoveColumns(int index, int count);
    void MoveMeasures(int from, int count);

    bool m_isEngraving = false;
    int m_firstMeasure = 0;
    int m_movesSeen = 0; // how many moves of the conductor's measures have been followed
    // The order of these members matters: the pages are destroyed first, then the rows, then the
    // columns.
    std::vector<std::unique_ptr<CVerticalMeasure>> m_columns;
    // A measure keeps its slot when other measures are inserted or removed.
    std::vector<int> m_slots, m_freeSlots;
    int m_slotCount = 0;
    std::vector<std::unique_ptr<CStaffRow>> m_rows;
    std::unordered_map<const CTrack*, CStaffRow*> m_rowOfTrack;
    std::vector<std::unique_ptr<CPage>> m_pages;
    std::vector<std::unique_ptr<CPage>> m_formerPages; // of an abandoned layout, kept for reuse
    std::unique_ptr<CPage> m_preview;
    bool m_previewed = false; // a preview was made, and the real page is not ready
    std::unique_ptr<CLayoutRun> m_layout;
    bool m_isInterrupted = false;   // the layout was interrupted by an edit
    CLayoutRequest m_layoutRequest; // the latest request
    std::unique_ptr<CNotateDC> m_measuringDC;
    std::shared_ptr<CScore*> m_self; // lets a CNotationPtr notice that the score is gone
    CSelectedNotationList m_selection;
};
}
