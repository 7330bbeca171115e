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

// While it lives, the score hands out what it has.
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
// Measures stay where they are when pages change. All on the user-interface thread.
class CScore : public CNotation, private CSongHandle
{
    OBJECT_CLASS(CScore)

public:
    explicit CScore(CSong& song, CScoreHost* host = nullptr);
    ~CScore() override;

    using CSongHandle::GetSong; // null once it is gone
    CScore* GetScore() const override { return const_cast<CScore*>(this); }
    CConductor* GetConductor() const;
    const CScoreHost& GetHost() const;

    // ---- Measures and staves --------------------------------------------------------------------
    int GetFirstMeasureNumber() const { return m_firstMeasure; }
    int GetMeasureCount() const { return static_cast<int>(m_columns.size()); }
    int GetLastMeasureNumber() const { return m_firstMeasure + GetMeasureCount() - 1; }
    // Makes and deletes columns and measures so that the score has exactly these; true when the
    // first has changed, which makes all of them new.
    bool SetMeasureRange(int first, int last);
    // Measures came or went in the song: the notation of the others gets their new numbers.
    void FollowMoves();
    CVerticalMeasure* GetVerticalMeasure(int number) const; // null when not shown
    CVerticalMeasure* FindColumn(int number) const;         // the same, as it is: it may be due
    // Prefetches the measure into the processor's cache; changes nothing.
    void PrefetchMeasure(int number) const;

    const std::vector<std::unique_ptr<CStaffRow>>& GetRows() const { return m_rows; }
    CStaffRow* FindRow(const CTrack* track) const;
    // Brings the rows in line with the visible staves of the part. Measures of staves that stay are
    // kept; answers the tracks of new rows. Pages go when anything changed.
    std::vector<CTrack*> SyncRows(const CStaffArrangement& part);

    // Measures that are to be engraved anew. Whoever asks for one, or for its column, gets it engraved: only what
    // is looked at costs time after an edit.
    CMeasureMarks due;
    CMeasureMarks dueNames; // pitches may have other names now, though their staff did not change
    std::vector<const CTrack*> namedWith; // the tracks that had a say in them
    bool EngraveIfDue(int number) const;  // true when it was

    // The measure with all that it shows, also a blank one's rest; for tools and tests.
    CMeasure* FindMeasure(const CTrack* track, int number) const;

    // ---- Pages ----------------------------------------------------------------------------------
    const std::vector<std::unique_ptr<CPage>>& GetPages() const { return m_pages; }
    int GetPageCount() const { return static_cast<int>(m_pages.size()); }
    using CNotation::GetPage;
    CPage* GetPage(int index) const; // null past the end
    CPage& AppendPage(std::unique_ptr<CPage> page);
    // From that page on. They can be appended again, to another place, while their measures are
    // untouched.
    std::vector<std::unique_ptr<CPage>> TakePagesFrom(int index);
    void DeletePagesFrom(int index);
    // Null while the measure is not laid out.
    CSystem* FindSystemOfMeasure(int number) const;
    CPage* FindPageOfMeasure(int number) const;
    // After the last measure that is laid out.
    int GetLaidOutEnd() const;

    // ---- Layout (LayoutRun.cpp) -----------------------------------------------------------------
    // After each engraving, and when pages get another size:
    //
    //     score.StartLayout({ .pageView = true, .neededMeasure = 12 });    pages up to there
    //     while (score.ContinueLayout(5)) ...                              the others, in idle time
    //
    // Pages that no change reaches are kept. What must be laid out is marked in the song; when all
    // its scores have started, call conductor->ClearLayoutDirtyFlags().
    void StartLayout(const CLayoutRequest& request);
    bool ContinueLayout(int milliseconds); // true while there is more
    void LayOutTo(int measure);            // at once
    void LayOutAll() { LayOutTo(INT_MAX); }
    // A page that is wanted now may be shown before those in front of it are ready. It is in no list, and goes
    // when layout comes to it.
    void DropPreviewOf(const CVerticalMeasure& column);
    bool IsLayoutRunning() const { return m_layout != nullptr; }
    void DropLayout(); // pages that are ready stay

    // What everything is measured with: 600 dots per inch, whatever it is shown on. Also for
    // EngraveSong.
    CNotateDC& GetMeasuringDC();
    int GetMusicFontSize() const; // tenths of a point, of the part

    // ---- Layout values --------------------------------------------------------------------------
    int extentX = 0, extentY = 0; // of a page
    // How free height is shared out: between systems, and between staves of a system.
    struct SpacingWeights
    {
        int system = 5, staff = 3;
    } spacingWeights;
    // In thousandths of an inch; where the part's page set-up is not used.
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
    Range GetMeasureNumberRange() const; // the same
    int GetStartTick() const;
    int GetEndTick() const;

    CEngravingFilter filter;     // what the last engraving left out
    bool collapsesRests = false; // it did
    int engravedFontSize = 0;    // its music font: places in a measure are rounded for it
    bool wasGreyed = false;      // any page, ever
    CLocation GetEndLocation() const { return CLocation(GetLastMeasureNumber() + 1); }

    // ---- Edits ----------------------------------------------------------------------------------
    // As the song's. Meanwhile nothing is laid out.
    void BeginTransaction(const std::string& name, std::uint64_t userValue = 0);
    // No command uses BeginOrReopenTransaction.
    void BeginOrReopenTransaction(const std::string& name, std::uint64_t userValue);
    void ReopenTransaction();
    bool CommitTransaction(int measure = -1, bool setModified = true);
    void AbortTransaction(int measure = -1);

    // ---- Finding by song position: null when it is not there (Chord.cpp, NoteHead.cpp ...) ------
    // Voice 0 single, 1 upper, 2 lower, 3 any.
    CChord* FindChord(const CTrack* track, int measure, const CSlice& slice, int voice) const;
    // Voice 0, then the given one, then the other, until one is no rest.
    CChord* FindNoteChordAt(const CTrack* track, int measure, const CSlice& slice, int voice) const;
    CChord* FindNearestNoteChord(const CTrack* track, const CLocation& location, int voice) const;
    static constexpr int AnyPitch = -1;
    CNoteHead* FindNoteHead(const CTrack* track, int measure, const CSlice& slice, int pitch,
                            int voice) const;
    CNoteHead* FindNoteHeadEndingAt(const CTrack* track, const CLocation& location, int pitch,
                                    int voice) const;
    CTie* FindTie(const CTrack* track, int measure, const CSlice& slice, int voice,
                  int pitch) const; // into that note
    CBeam* FindBeam(const CTrack* track, int measure, const CSlice& slice, int voice) const;

    // ---- Slurs (SlurFitting.cpp) ----------------------------------------------------------------
    // New ones, inside an edit; they show at once. Null where there is no such note.
    CSlur* AddSlur(CUndoManager* undo, const CChord& from, const CChord& to, SlurSide side);
    CSlur* AddSlurAt(CUndoManager* undo, const CTrack& track, const CLocation& start,
                     const CLocation& end, SlurSide side);
    // To the next note of the chord's voice, or else of any voice; no further than the next downbeat.
    CSlur* AddSlurToNextAttack(CUndoManager* undo, const CChord& from, SlurSide side);
    // From any place to the last note before a rest or the barline; without one, to the next downbeat.
    CSlur* CreateSlur(CUndoManager* undo, CTrack& track, const CLocation& start, int height,
                      bool above);
    // Along the measures, as if no line ended between them.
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
    void Clear(); // no pages, no measures
    friend class CEngravingGuard;
    void EngraveDue(int measure); // EngraveSong.cpp
    void ForgetSpacing(int measure);
    bool IsInPreview(const CVerticalMeasure& column) const;
    void StepLayout();
    void InterruptLayout();
    void ResumeLayout();
    bool IsPreviewWorthIt() const;
    void MakePreview();
    void DeletePages(); // also those that a layout could take over

    CScoreHost* m_host;
    // Where in their vectors rows keep the measure; -1 when it is not shown.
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
    int m_movesSeen = 0; // of the conductor's measures
    // In this order: pages go first, then what stands in the rows, then the columns.
    std::vector<std::unique_ptr<CVerticalMeasure>> m_columns;
    std::vector<int> m_slots, m_freeSlots; // measures stay there when others come and go
    int m_slotCount = 0;
    std::vector<std::unique_ptr<CStaffRow>> m_rows;
    std::unordered_map<const CTrack*, CStaffRow*> m_rowOfTrack;
    std::vector<std::unique_ptr<CPage>> m_pages;
    std::vector<std::unique_ptr<CPage>> m_formerPages; // left over when a layout was dropped
    std::unique_ptr<CPage> m_preview;
    bool m_previewed = false; // and its page is not ready
    std::unique_ptr<CLayoutRun> m_layout;
    bool m_isInterrupted = false;   // by an edit
    CLayoutRequest m_layoutRequest; // the last one
    std::unique_ptr<CNotateDC> m_measuringDC;
    std::shared_ptr<CScore*> m_self; // for handles
    CSelectedNotationList m_selection;
};
}
