#pragma once
#include "engine/layout/drawing/NotateDC.h"

namespace NE {

// For the length of a scope a context draws in device pixels with one colour for everything, and
// text without a background. Then all is as it was.
class CPixelScope
{
public:
    CPixelScope(CNotateDC& dc, COLORREF color) : m_saved(*dc.DC)
    {
        dc.DC->SetMapMode(MM_TEXT);
        dc.DC->SetBkMode(TRANSPARENT);
        dc.DC->SetTextColor(color);
        dc.DC->SetTextAlign(TA_BASELINE);
        dc.DC->SelectObject(CPen{ PS_SOLID, 1, color });
        dc.DC->SelectObject(CBrush{ color });
        dc.DC->SelectObject(dc.IsSmallFontActive() ? dc.CueMusicFont : dc.MusicFont);
    }

private:
    CSavedDC m_saved;
};

}
