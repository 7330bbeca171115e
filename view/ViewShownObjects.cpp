#include "view/BVView.h"

#include "app/BVApp.h"
#include "app/MainFrame.h"
#include "app/Settings.h"
#include "engine/layout/drawing/SongFont.h"
#include "engine/model/Song.h"
#include "platform/ui/Dialog.h"
#include "platform/ui/MessageBox.h"

#include <QSpinBox>

#include <algorithm>

// What the part shows, and how large and how wide. Each change is an edit that can be undone.

// -- Kinds of objects -------------------------------------------------------------------------

struct CKindOfObjects
{
    unsigned command;
    bool NE::CHideTypesOfObjects::*hidden;
    const char* name;
};
static constexpr CKindOfObjects Kinds[] = {
    { 32816, &NE::CHideTypesOfObjects::lyrics, "Lyrics" },
    { 35047, &NE::CHideTypesOfObjects::chordNames, "Chord Names" },
    { 35362, &NE::CHideTypesOfObjects::rehearsalMarks, "Rehearsal Marks" },
    { 42745, &NE::CHideTypesOfObjects::instrumentSoundChanges, "Instrument Sound Changes" },
    { 43049, &NE::CHideTypesOfObjects::brackets, "Brackets" },
};

static const CKindOfObjects& KindOf(unsigned command)
{
    return *std::find_if(std::begin(Kinds), std::end(Kinds),
                         [&](const CKindOfObjects& kind) { return kind.command == command; });
}

static std::string ShowOrHide(bool show, const std::string& what)
{
    return (show ? "Show " : "Hide ") + what;
}

void CBVView::OnShowObjects(unsigned id)
{
    NE::CHideTypesOfObjects types = GetStaffArrangement()->GetHiddenTypes();
    bool& hidden = types.*KindOf(id).hidden;
    Edit(ShowOrHide(hidden, KindOf(id).name), [&](CUndoManager* undo) {
        hidden = !hidden;
        GetStaffArrangement()->SetHiddenTypes(undo, types);
    });
}

void CBVView::OnUpdateShowObjects(CCmdUI& ui)
{
    OnUpdateNeedsPages(ui);
    ui.SetCheck(m_score && !(GetStaffArrangement()->GetHiddenTypes().*KindOf(ui.id).hidden));
}

void CBVView::OnShowInstrumentNames()
{
    const int hidden = GetStaffArrangement()->GetInstrumentNames().mode;
    Edit(ShowOrHide(hidden, "Instrument Names"), [&](CUndoManager* undo) {
        GetStaffArrangement()->SetInstrumentNameDisplay(undo, !hidden);
    });
}

void CBVView::OnUpdateShowInstrumentNames(CCmdUI& ui)
{
    OnUpdateNeedsPages(ui);
    ui.SetCheck(m_score && !GetStaffArrangement()->GetInstrumentNames().mode);
}

void CBVView::OnHideEmptyStaves()
{
    const bool hide = !GetSong()->HidesEmptyStaves();
    Edit(ShowOrHide(!hide, "Empty Staves"),
         [&](CUndoManager* undo) { GetSong()->SetHideEmptyStaves(undo, hide); });
    Setting::HideEmptyStaves.Set(hide); // for the next MIDI file
}

void CBVView::OnUpdateHideEmptyStaves(CCmdUI& ui)
{
    OnUpdateNeedsPages(ui);
    ui.SetCheck(m_score && GetSong()->HidesEmptyStaves());
}

void CBVView::OnCollapseRests()
{
    const bool collapse = !GetSong()->CollapsesMultiMeasureRests();
    Edit(collapse ? "Collapse Multiple Measure Rests" : "Show Each Measure of Rests",
         [&](CUndoManager* undo) { GetSong()->SetCollapseMultiMeasureRests(undo, collapse); });
    Setting::CollapseMultipleMeasureRests.Set(collapse);
}

void CBVView::OnUpdateCollapseRests(CCmdUI& ui)
{
    OnUpdateNeedsPages(ui);
    ui.SetCheck(m_score && GetSong()->CollapsesMultiMeasureRests());
}

// -- Size and spacing -------------------------------------------------------------------------

// All fonts of the part grow with the music.
static void ScaleFonts(CUndoManager* undo, NE::CSong& song, NE::CStaffArrangement& part, int size)
{
    NE::CFontDescription font = song.GetFonts().GetDefaultFontDescription(part);
    const int before = std::exchange(font.size, size);
    part.ScaleRoleFonts(undo, song.GetFonts(), before, size);
    song.GetFonts().SetRoleFont(undo, part, NE::FontDefault, font);
    song.MarkAllMeasuresForEngraving(undo);
}

void CBVView::OnFontSizeAndSpacing()
{
    enum { FontSize = 1, Spacing = 2, Staves = 3, Systems = 4 };
    constexpr int TenthsOfPoint = 10;
    constexpr NE::CStaffArrangement::StaffSizes Usual;
    NE::CSong& song = *GetSong();
    NE::CStaffArrangement& part = *GetStaffArrangement();
    const int size = song.GetFonts().GetDefaultFontDescription(part).size;
    const auto distances = part.GetStaffSizes();

    CDialog dialog(2306);
    dialog.SetNumber(FontSize, (size + TenthsOfPoint / 2) / TenthsOfPoint);
    dialog.SetNumber(Spacing, part.GetHorizontalSpacing());
    dialog.SetNumber(Staves, distances.staff * 100 / Usual.staff);
    dialog.SetNumber(Systems, distances.system * 100 / Usual.system);
    const int shown[] = { dialog.GetNumber(FontSize), dialog.GetNumber(Staves),
                          dialog.GetNumber(Systems) };
    if (dialog.DoModal() != IDOK)
        return;
    // What was not touched keeps its exact value.
    auto wanted = distances;
    if (dialog.GetNumber(Staves) != shown[1])
        wanted.staff = std::int16_t(dialog.GetNumber(Staves) * Usual.staff / 100);
    if (dialog.GetNumber(Systems) != shown[2])
        wanted.system = std::int16_t(dialog.GetNumber(Systems) * Usual.system / 100);
    Edit("Set Font Size and Spacing", [&](CUndoManager* undo) {
        if (dialog.GetNumber(FontSize) != shown[0])
            ScaleFonts(undo, song, part, dialog.GetNumber(FontSize) * TenthsOfPoint);
        part.SetHorizontalSpacing(undo, dialog.GetNumber(Spacing));
        part.SetStaffSizes(undo, wanted);
    });
}

// Small sizes go by one point, large ones by two.
static int NextFontSize(int size, bool larger)
{
    if (larger)
        return size < 110 ? size + 10 : size / 20 * 20 + 20;
    return size <= 60 ? size : size < 130 ? size - 10 : (size - 1) / 20 * 20;
}

void CBVView::OnChangeFontSize(unsigned id)
{
    constexpr unsigned Increase = 43012;
    const int size = GetSong()->GetFonts().GetDefaultFontDescription(*GetStaffArrangement()).size;
    const int next = NextFontSize(size, id == Increase);
    if (next == size)
        return;
    Edit(id == Increase ? "Increase Font Size" : "Decrease Font Size",
         [&](CUndoManager* undo) { ScaleFonts(undo, *GetSong(), *GetStaffArrangement(), next); });
}

// Wide music changes in larger steps.
static int NextSpacing(int percent, bool wider, bool large)
{
    constexpr int Narrowest = 25, Widest = 300;
    int next = percent + (wider ? 1 : -1);
    if (large) {
        const int from = wider ? percent : percent - 1;
        const int step = from < 40 ? 5 : from < 80 ? 10 : 20;
        next = from / step * step + (wider ? step : 0);
    }
    return std::clamp(next, Narrowest, Widest);
}

void CBVView::OnChangeSpacing(unsigned id)
{
    enum { WiderLarge = 43018, NarrowerLarge, WiderSmall, NarrowerSmall };
    const bool wider = id == WiderLarge || id == WiderSmall;
    const int before = GetStaffArrangement()->GetHorizontalSpacing();
    const int next = NextSpacing(before, wider, id <= NarrowerLarge);
    if (next != before)
        Edit(wider ? "Increase Horizontal Spacing" : "Decrease Horizontal Spacing",
             [&](CUndoManager* undo) { GetStaffArrangement()->SetHorizontalSpacing(undo, next); });
    ShowStatus("Spacing changed from " + std::to_string(before) + "% to " + std::to_string(next) +
               "%");
}
