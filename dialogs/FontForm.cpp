#include "dialogs/FontForm.h"

#include "engine/model/parts/SongFont.h"
#include "platform/graphics/QtDC.h"
#include "settings/Settings.h"
#include "settings/SongDefaults.h"
#include "view/Program.h"
#include "view/ScoreEdit.h"
#include "view/SongForm.h"

#include <QFontDatabase>
#include <QPainter>

#include <algorithm>
#include <array>
#include <cmath>

// -- Fields for one font ----------------------------------------------------------------------

// The faces that songs name have others of the same widths behind them, so they are always there.
static CForm::Texts GetFaces(const std::string& present)
{
    CForm::Texts faces = { "Arial", "Courier New", "Times New Roman" };
    for (const QString& family : QFontDatabase::families())
        if (QFontDatabase::isSmoothlyScalable(family) && !QFontDatabase::isPrivateFamily(family))
            faces.push_back(family.toStdString());
    faces.push_back(present);
    std::sort(faces.begin(), faces.end());
    faces.erase(std::unique(faces.begin(), faces.end()), faces.end());
    return faces;
}

// A field of the font that stands there at this moment.
template <class Shown, class Get, class Set>
static CFormVariable<Shown> PartOf(std::function<NE::CFontDescription&()> font, Get get, Set set)
{
    CFormVariable<Shown> part;
    part.get = [=] { return get(font()); };
    part.set = [=](const Shown& shown) { set(font(), shown); };
    part.restore = [=, before = font()] { font() = before; };
    part.isChanged = [=, before = font()] { return !(font() == before); };
    return part;
}

static void DrawSample(QPainter& painter, const QRect& rect, const NE::CFontDescription& font)
{
    constexpr int PointsPerInch = 72, TenthsOfPoint = 10, Dpi = 96;
    const auto dc = PaintingDC(painter, Dpi);
    const double height = double(font.size) * Dpi / PointsPerInch / TenthsOfPoint;
    const CFont sample({ .height = -std::min(height, rect.height() * 0.7),
                         .face = font.face,
                         .weight = font.weight,
                         .italic = font.italic,
                         .pitchAndFamily = font.pitchAndFamily });
    const std::string text = "Allegro con brio 123";
    dc->SelectObject(sample);
    dc->SetBkMode(TRANSPARENT);
    dc->SetTextAlign(TA_BASELINE);
    dc->TextOut(rect.center().x() - int(sample.TextWidth(text) / 2),
                rect.center().y() + int((sample.Ascent() - sample.Descent()) / 2), text);
}

void AddFontFields(CForm& form, std::function<NE::CFontDescription&()> font,
                   std::function<bool()> enabled, std::function<bool()> sizeEnabled)
{
    constexpr int Bold = 700, Plain = 400, SampleHeight = 64;
    constexpr double TenthsOfPoint = 10, Smallest = 1, Largest = 200;
    using Font = NE::CFontDescription;
    if (!enabled)
        enabled = [] { return true; };
    if (!sizeEnabled)
        sizeEnabled = enabled;
    form.Picture(SampleHeight, [font](QPainter& painter, const QRect& rect) {
        DrawSample(painter, rect, font());
    });
    const CForm::Texts faces = GetFaces(font().face);
    form.DropDown("Face",
                  PartOf<int>(
                      font,
                      [faces](const Font& f) {
                          return int(std::find(faces.begin(), faces.end(), f.face) - faces.begin());
                      },
                      [faces](Font& f, int i) { f.face = faces.at(std::size_t(i)); }),
                  faces)
        .EnabledIf(enabled);
    form.Number("Size",
                PartOf<double>(
                    font, [](const Font& f) { return f.size / TenthsOfPoint; },
                    [](Font& f, double size) { f.size = int(std::lround(size * TenthsOfPoint)); }),
                { Smallest, Largest, "points", 1 })
        .EnabledIf(sizeEnabled);
    form.Check("Bold", PartOf<bool>(
                           font, [](const Font& f) { return f.IsBold(); },
                           [](Font& f, bool bold) { f.weight = bold ? Bold : Plain; }))
        .EnabledIf(enabled);
    form.Beside()
        .Check("Italic", PartOf<bool>(
                             font, [](const Font& f) { return f.italic; },
                             [](Font& f, bool italic) { f.italic = italic; }))
        .EnabledIf(enabled);
}

// -- Of single texts --------------------------------------------------------------------------

std::optional<FontChoice> AskForObjectFont(const std::string& title,
                                           const NE::CFontDescription& font,
                                           const NE::CFontDescription& usual)
{
    FontChoice choice{ font, font == usual };
    NE::CFontDescription shown = usual;
    CForm form(title);
    form.Check("As all texts of this kind", choice.isUsual);
    AddFontFields(
        form,
        [&]() -> NE::CFontDescription& { return choice.isUsual ? (shown = usual) : choice.font; },
        [&] { return !choice.isUsual; });
    if (!form.Ask())
        return {};
    return choice;
}

// -- Of all texts in a part -------------------------------------------------------------------

namespace {

struct CRole
{
    int role;
    const char* name;
};

constexpr CRole Roles[] = {
    { NE::FontDefault, "Default Font" },
    { NE::FontMusic, "Music Symbols" },
    { NE::FontLyrics, "Lyrics" },
    { NE::FontRehearsalMarks, "Rehearsal Marks" },
    { NE::FontMeasureNumbers, "Measure Numbers" },
    { NE::FontEndingNumbers, "Ending Numbers" },
    { NE::FontInstrumentNames, "Instrument Names" },
    { NE::FontPageText, "Page Text" },
    { NE::FontFreeText, "Free Text (Annotations)" },
    { NE::FontChordNames, "Chord Names" },
    { NE::FontOctaveLines, "8va and 8va bassa" },
    { NE::FontSoundChanges, "Instrument Sound Change" },
};

// What the dialog works on: the fonts as drawn, and whether each is that of all texts.
struct CRoleFonts
{
    struct One
    {
        NE::CFontDescription font;
        bool isDefault;
        bool operator==(const One&) const = default;
    };
    CRoleFonts(const NE::CSongFontManager& fonts, const NE::CStaffArrangement& part)
    {
        for (std::size_t i = 0; i < std::size(Roles); ++i) {
            const int role = Roles[i].role;
            NE::CFontDescription own = fonts.GetRoleFontDescription(part, role);
            if (role == NE::FontMusic)
                own = { .size = own.size }; // the only thing that can be chosen for music symbols
            const bool isDefault = role != NE::FontDefault && own == NE::CFontDescription();
            own.InheritUnsetFields(fonts.GetDefaultFontDescription(part));
            all[i] = { own, isDefault };
        }
    }
    void Apply(CUndoManager* undo, NE::CSongFontManager& fonts, NE::CStaffArrangement& part,
               std::size_t place) const
    {
        const int role = Roles[place].role;
        NE::CFontDescription font = all[place].isDefault ? NE::CFontDescription() : all[place].font;
        if (role == NE::FontMusic) {
            const auto size = font.size;
            font = fonts.GetRoleFontDescription(part, role);
            font.size = size;
        }
        fonts.SetRoleFont(undo, part, role, font);
    }

    std::array<One, std::size(Roles)> all;
};

}

// Only what the user changed is kept: the sizes may be those that make a large score fit its page.
static void KeepForNewSongs(const CRoleFonts& fonts, const CRoleFonts& before, NE::CSong& song)
{
    for (std::size_t i = 0; i < std::size(Roles); ++i) {
        if (fonts.all[i] == before.all[i])
            continue;
        const int role = Roles[i].role;
        NE::CFontDescription font =
            song.GetFonts().GetRoleFontDescription(*song.GetCurrentStaffArrangement(), role);
        if (!fonts.all[i].isDefault && fonts.all[i].font.size == before.all[i].font.size)
            font.size = GetProgram()->GetFontDescription(role).size;
        GetProgram()->SetFontDescription(role, font);
    }
}

static void AskForTextFonts(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    NE::CStaffArrangement& part = *view.GetStaffArrangement();
    CRoleFonts fonts(song.GetFonts(), part);
    const CRoleFonts before = fonts;
    int shown = 2; // the lyrics
    const auto current = [&]() -> CRoleFonts::One& { return fonts.all[std::size_t(shown)]; };

    CForm::Texts names;
    for (const CRole& role : Roles)
        names.push_back(role.name);
    CSongForm form(song, "Text Fonts");
    form.DropDown("Texts", shown, names);
    CFormVariable<bool> isDefault;
    isDefault.get = [&] { return current().isDefault; };
    isDefault.set = [&](bool on) { current().isDefault = on; };
    isDefault.restore = [&] { fonts = before; };
    isDefault.isChanged = [&] { return fonts.all != before.all; };
    form.Check("As default font", isDefault).EnabledIf([&] { return shown != 0; });
    NE::CFontDescription inherited;
    AddFontFields(
        form,
        [&]() -> NE::CFontDescription& {
            return current().isDefault ? (inherited = fonts.all[0].font) : current().font;
        },
        [&] { return !current().isDefault && Roles[shown].role != NE::FontMusic; },
        // The size of the default font is that of the music, which has its own dialog.
        [&] { return shown != 0 && !current().isDefault; });
    form.OnOK([&](CUndoManager* undo) {
        if (IsForNewSongsToo(song))
            StoreChoice(undo, song, [&] { KeepForNewSongs(fonts, before, song); });
    });
    form.EditLive([&](CUndoManager* undo) {
        if (fonts.all == before.all) // another kind of text is shown
            return;
        for (std::size_t i = 0; i < std::size(Roles); ++i)
            if (fonts.all[i] != before.all[i])
                fonts.Apply(undo, song.GetFonts(), part, i);
        song.MarkAllMeasuresForEngraving(undo);
    });
}

static const CCommands commands = {
    { .name = "TextFonts",
      .text = "Te&xt fonts...",
      .status = "Choose the fonts of lyrics, chord names, titles and all other texts",
      .run = AlsoWhilePlaying(AskForTextFonts) },
};
