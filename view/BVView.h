#pragma once
#include "platform/ui/View.h"

#include <QAbstractScrollArea>

#include <string>

class CBVDoc;

namespace NE {
class CScore;
class CSong;
class CStaffArrangement;
}

// The view of one song: its score on pages.
class CBVView : public QAbstractScrollArea, public CView
{
public:
    CBVView();

    CBVDoc* GetSongDocument() const;
    NE::CSong* GetSong() const;
    NE::CScore* GetScore() const { return nullptr; }
    NE::CStaffArrangement* GetStaffArrangement() const;

    // ---- What the program around it asks for ----
    struct PageState
    {
        int page;  // -1: none
        int count; // 0 while pages are being laid out
        int first; // number of the first page
    };
    PageState GetPageAndLayoutState() const { return { -1, 0, 1 }; }
    struct PositionTexts
    {
        std::string track, position;
    };
    PositionTexts GetPositionTexts() const { return {}; }
    bool IsPrinting() const { return false; }

    void OnPreviousPage() {}
    void OnNextPage() {}
    void InvalidateScore() { viewport()->update(); }
    // Idle work: lays out some of what is missing, for a few milliseconds. True while there is
    // more.
    bool CatchUpOnLayout() { return false; }
    void StopRepagination() {}
    // After each edit, when OnUpdate has been called.
    void OnSongChanged(NE::CSong&) {}
    // Inside the transaction that a save opens: notes sound as they are written.
    void SetPerformedTimesFromNotation() {}

protected:
    void paintEvent(QPaintEvent* event) override;
};
