#include "view/BVView.h"

#include "app/BVDoc.h"

#include <QPainter>

CBVView::CBVView() : CView(this) { setFocusPolicy(Qt::StrongFocus); }

CBVDoc* CBVView::GetSongDocument() const { return static_cast<CBVDoc*>(GetDocument()); }

NE::CSong* CBVView::GetSong() const
{
    return GetDocument() ? GetSongDocument()->GetSong() : nullptr;
}

NE::CStaffArrangement* CBVView::GetStaffArrangement() const
{
    return GetSong() ? GetSong()->GetCurrentStaffArrangement() : nullptr;
}

void CBVView::paintEvent(QPaintEvent*)
{
    QPainter(viewport()).fillRect(viewport()->rect(), Qt::white);
}
