#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "engine/notation/Score.h"
#include "engine/notation/VerticalMeasure.h"
#include "engine/notation/marks/DynamicMark.h"
#include "platform/graphics/QtDC.h"
#include "platform/ui/Form.h"
#include "tools/frame/PaletteMgr.h"
#include "tools/frame/Tool.h"

#include <QPainter>

#include <algorithm>

// The tool of dynamic marks. Its palettes are a small tree, from the letter to the mark: P, then 2 for
// pp. The same digits mean loud marks in the palette of F.

namespace {

constexpr Palette Root = Palette::DynamicMarks, SoftMarks = Palette::DynamicsP,
                  MiddleMarks = Palette::DynamicsM, LoudMarks = Palette::DynamicsF,
                  SuddenMarks = Palette::DynamicsS;
enum Place { AboveChord = 1, BelowChord, AboveStaff, BelowStaff, BetweenStaves };

struct CDynamic
{
    int code;
    Palette palette;
    const char* name; // of the command
    const char* text;
    const char* letters; // in its palette
    const char* gesture; // all that is typed
    const char* picture;
    bool isSudden = false; // stands at its chord
};

// clang-format off
constexpr CDynamic Dynamics[] = {
    { 4,  SoftMarks,   "Piano",          "p",       "1", "p1", "'p'" },
    { 3,  SoftMarks,   "Pianissimo",     "&pp",     "2", "p2", "'pp'" },
    { 2,  SoftMarks,   "Pianississimo",  "&ppp",    "3", "p3", "'ppp'" },
    { 1,  SoftMarks,   "SoftestDynamic", "&pppp",   "4", "p4", "'pppp'" },
    { 5,  MiddleMarks, "MezzoPiano",     "&mp",     "",  "mp", "'mp'" },
    { 6,  MiddleMarks, "MezzoForte",     "&mf",     "",  "mf", "'mf'" },
    { 7,  LoudMarks,   "Forte",          "&f",      "1", "f1", "'f'" },
    { 8,  LoudMarks,   "Fortissimo",     "&ff",     "2", "f2", "'ff'" },
    { 9,  LoudMarks,   "Fortississimo",  "&fff",    "3", "f3", "'fff'" },
    { 10, LoudMarks,   "LoudestDynamic", "&ffff",   "4", "f4", "'ffff'" },
    { 14, LoudMarks,   "Forzando",       "&fz",     "z", "fz", "'fz'", true },
    { 15, LoudMarks,   "FortePiano",     "&fp",     "",  "fp", "'fp'", true },
    { 11, SuddenMarks, "SubitoPiano",    "&sp",     "",  "sp", "'sp'", true },
    { 12, SuddenMarks, "Sforzando",      "&sf",     "",  "sf", "'sf'", true },
    { 13, SuddenMarks, "Sforzato",       "&sfz",    "z", "sz", "'sfz'", true },
    { 16, Root,        "CrescendoWord",  "&cresc",  "c", "",   "'cresc'" },
    { 18, Root,        "DiminuendoWord", "dim",     "d", "",   "'dim'" },
};
constexpr int Forte = 7;

// The buttons that lead to the palettes of the letters, and the mark that each shows.
constexpr struct
{
    const char* way;
    int dynamic;
} Buttons[] = {
    { "DynamicsP", 4 },
    { "DynamicsM", 5 },
    { "DynamicsF", Forte },
    { "DynamicsS", 12 },
};

// A letter chooses a mark, and typed again leads to the palette that it has elsewhere.
struct CLetter
{
    Palette palette;
    char letter;
    int dynamic; // 0: it only leads there
    const char* way;
};
constexpr CLetter Letters[] = {
    { SoftMarks,   'p', 0,  "DynamicsP" }, { SoftMarks,   'm', 0, "DynamicsM" },
    { SoftMarks,   'f', 0,  "DynamicsF" }, { SoftMarks,   's', 0, "DynamicsS" },
    { MiddleMarks, 'p', 5,  "DynamicsP" }, { MiddleMarks, 'm', 0, "DynamicsM" },
    { MiddleMarks, 'f', 6,  "DynamicsF" }, { MiddleMarks, 's', 0, "DynamicsS" },
    { LoudMarks,   'p', 15, "DynamicsP" }, { LoudMarks,   'm', 0, "DynamicsM" },
    { LoudMarks,   'f', 0,  "DynamicsF" }, { LoudMarks,   's', 0, "DynamicsS" },
    { SuddenMarks, 'p', 11, "DynamicsP" }, { SuddenMarks, 'm', 0, "DynamicsM" },
    { SuddenMarks, 'f', 12, "DynamicsF" }, { SuddenMarks, 's', 0, "DynamicsS" },
};
// clang-format on

const CDynamic& FindDynamic(int code)
{
    const auto found = std::find_if(std::begin(Dynamics), std::end(Dynamics),
                                    [&](const CDynamic& row) { return row.code == code; });
    return found == std::end(Dynamics) ? FindDynamic(Forte) : *found;
}

class CDynamicMarkTool : public CTool
{
public:
    CDynamicMarkTool();

    bool Add(const CPlace& click) override;
    void EditSelection() override;
    Palette GetPaletteId() const override;
    bool OnChosen(const std::string& command, char key) override;
    bool TakesLettersOf(const CCommandRow& command) const override;
    // In add mode, what a click adds; in select mode, what is selected.
    void Choose(int dynamic);
    int GetStateOf(int dynamic) const;
    void ChoosePlace(Place place);
    int GetStateOfPlace(Place place) const;
    void TypeLetter(char letter);

private:
    std::vector<NE::CDynamicMark*> GetMarks() const
    {
        return GetView() ? GetSelection().Collect<NE::CDynamicMark>()
                         : std::vector<NE::CDynamicMark*>();
    }
    void Set(const char* edit, std::optional<int> dynamic, std::optional<int> place);
    void SetNext(int dynamic); // that a click adds

    int m_dynamic = Forte;
    int m_place = BelowStaff;
    bool m_isOfButton = false; // m_dynamic came with its palette
    bool m_keepsMark = false;  // while a letter that is typed again leads to another palette
};

const CToolEntry entry([] { return std::make_unique<CDynamicMarkTool>(); });

// -- Commands ---------------------------------------------------------------------------------

CCommandRow Row(const CDynamic& dynamic)
{
    return { .name = dynamic.name,
             .text = dynamic.text,
             .letters = dynamic.letters,
             .gesture = dynamic.gesture,
             .picture = dynamic.picture,
             .edit = "Set Dynamic",
             .run = [code = dynamic.code](CDynamicMarkTool& tool) { tool.Choose(code); },
             .checked =
                 [code = dynamic.code](CDynamicMarkTool& tool) { return tool.GetStateOf(code); } };
}

const auto PlaceRow = ToolChoices<CDynamicMarkTool, Place>(&CDynamicMarkTool::ChoosePlace,
                                                           &CDynamicMarkTool::GetStateOfPlace);

CCommandRow Row(const char* name, const char* letter)
{
    return { .name = name, .letters = letter, .run = [letter](CDynamicMarkTool& tool) {
                tool.TypeLetter(*letter);
            } };
}

// clang-format off
const CCommands commands = {
    Row(Dynamics[0]),  Row(Dynamics[1]),  Row(Dynamics[2]),  Row(Dynamics[3]),  Row(Dynamics[4]),
    Row(Dynamics[5]),  Row(Dynamics[6]),  Row(Dynamics[7]),  Row(Dynamics[8]),  Row(Dynamics[9]),
    Row(Dynamics[10]), Row(Dynamics[11]), Row(Dynamics[12]), Row(Dynamics[13]), Row(Dynamics[14]),
    Row(Dynamics[15]), Row(Dynamics[16]),

    Row("DynamicLetterP", "p"), Row("DynamicLetterM", "m"), Row("DynamicLetterF", "f"),
    Row("DynamicLetterS", "s"),

    PlaceRow(AboveChord,    "DynamicAboveChord",    "&Above chord",    "ac",  "#71,12,24 'f',19,8"),
    PlaceRow(BelowChord,    "DynamicBelowChord",    "&Below chord",    "bc",  "#71,12,9 'f',19,26"),
    PlaceRow(AboveStaff,    "DynamicAboveStaff",    "Above &staff",    "as",
        "'f',13,10 -3,15,31,15 -3,19,31,19 -3,23,31,23"),
    PlaceRow(BelowStaff,    "DynamicBelowStaff",    "B&elow staff",    "bs",
        "-3,4,31,4 -3,8,31,8 -3,12,31,12 'f',13,26"),
    PlaceRow(BetweenStaves, "DynamicBetweenStaves", "Be&tween staves", "bts",
        "-3,2,31,2 -3,5,31,5 'f',13,19 -3,25,31,25 -3,28,31,28"),
};

#define PLACES "-", "DynamicAboveChord", "DynamicBelowChord", "DynamicAboveStaff", \
               "DynamicBelowStaff", "DynamicBetweenStaves"
const CPalette palettes[] = {
    { Root,        { "DynamicsP", "DynamicsM", "DynamicsF", "DynamicsS", "-", "CrescendoWord",
                     "DiminuendoWord", PLACES } },
    { SoftMarks,   { "Piano", "Pianissimo", "Pianississimo", "SoftestDynamic", PLACES } },
    { MiddleMarks, { "MezzoPiano", "MezzoForte", PLACES } },
    { LoudMarks,   { "Forte", "Fortissimo", "Fortississimo", "LoudestDynamic", "Forzando",
                     "FortePiano", PLACES } },
    { SuddenMarks, { "SubitoPiano", "Sforzando", "Sforzato", PLACES } },
};
// clang-format on

CDynamicMarkTool::CDynamicMarkTool()
    : CTool({ .name = "&Dynamic Mark",
              .command = "DynamicMarks",
              .palette = Root,
              .picks = { &NE::CDynamicMark::Class },
              .menu = { "SoftestDynamic",
                        "Pianississimo",
                        "Pianissimo",
                        "Piano",
                        "MezzoPiano",
                        "MezzoForte",
                        "Forte",
                        "Fortissimo",
                        "Fortississimo",
                        "LoudestDynamic",
                        "-",
                        "SubitoPiano",
                        "Sforzando",
                        "Sforzato",
                        "Forzando",
                        "FortePiano",
                        "-",
                        "CrescendoWord",
                        "DiminuendoWord",
                        PLACES,
                        "-",
                        "DeleteSelection" },
              .menuTitle = "&Dynamic" })
{
}
#undef PLACES

// -- Letters and palettes ---------------------------------------------------------------------

Palette CDynamicMarkTool::GetPaletteId() const
{
    if (IsAddMode())
        return FindDynamic(m_dynamic).palette;
    const auto marks = GetMarks();
    return marks.empty() ? Root
                         : FindDynamic(marks.front()->GetEngraveDynamicMark()->GetType()).palette;
}

bool CDynamicMarkTool::TakesLettersOf(const CCommandRow& command) const
{
    const Palette shown = GetFrame().GetPaletteMgr().GetCurrentPalette();
    for (const CDynamic& dynamic : Dynamics)
        if (std::string_view(command.name) == dynamic.name)
            return shown == dynamic.palette;
    const bool isLetter = std::string(command.name).starts_with("DynamicLetter");
    return !isLetter || std::any_of(std::begin(Letters), std::end(Letters),
                                    [&](const CLetter& row) { return row.palette == shown; });
}

bool CDynamicMarkTool::OnChosen(const std::string& command, char)
{
    for (const auto& button : Buttons) {
        if (command == button.way && !m_keepsMark) {
            SetNext(button.dynamic);
            m_isOfButton = true;
        }
    }
    return true;
}

// The M of "mp" has chosen mp already. Its P is not typed again, and doesn't lead away.
void CDynamicMarkTool::TypeLetter(char letter)
{
    CPaletteMgr& palettes = GetFrame().GetPaletteMgr();
    const Palette shown = palettes.GetCurrentPalette();
    for (const CLetter& row : Letters) {
        if (row.palette != shown || row.letter != letter)
            continue;
        if (row.dynamic && (GetStateOf(row.dynamic) != 1 || (IsAddMode() && m_isOfButton))) {
            Choose(row.dynamic);
            return;
        }
        m_keepsMark = row.dynamic != 0;
        palettes.SwitchTo(row.way);
        m_keepsMark = false;
        return;
    }
}

// -- Changes ----------------------------------------------------------------------------------

// What is to stand below a staff belongs to the staff above the click, even where the one below is nearer.
std::optional<CPlace> FindPlaceAbove(const CPlace& click)
{
    if (click.GetHeight() >= 0 || click.noteHead)
        return {};
    const NE::CSystem& system = *click.staff.GetSystem();
    const NE::CStaff* staff = system.GetFirstVisibleStaff();
    while (staff && system.GetNextVisibleStaff(*staff) != &click.staff)
        staff = system.GetNextVisibleStaff(*staff);
    if (!staff)
        return {};
    return CPlace::At(click.view, { click.point.x, staff->GetAbsolutePosition().y });
}

bool CDynamicMarkTool::Add(const CPlace& click)
{
    const bool goesBelow = m_place == BelowStaff || m_place == BetweenStaves;
    const CPlace place = (goesBelow ? FindPlaceAbove(click) : std::nullopt).value_or(click);
    const NE::CEngraveDynamicMark* added = nullptr;
    const bool done = Edit("Add Dynamic Mark", [&](CUndoManager* undo) {
        auto* mark = place.track.MakeMark<NE::CEngraveDynamicMark>(undo, place.location);
        mark->SetType(undo, m_dynamic);
        mark->SetPlacement(undo, m_place);
        mark->SetOffsets(undo, 0, 0);
        added = mark;
    });
    if (NE::CNotation* shown = done ? FindNotationOf(*added, *place.view.GetScore()) : nullptr)
        Select({ shown });
    return done;
}

void CDynamicMarkTool::Set(const char* edit, std::optional<int> dynamic, std::optional<int> place)
{
    Edit(edit, [&](CUndoManager* undo) {
        for (NE::CDynamicMark* mark : GetMarks()) {
            if (dynamic)
                mark->GetEngraveDynamicMark()->SetType(undo, *dynamic);
            if (place && *place != mark->GetEngraveDynamicMark()->GetPlacement())
                mark->SetPlacement(undo, *place);
        }
    });
}

void CDynamicMarkTool::Choose(int dynamic)
{
    if (IsAddMode())
        SetNext(dynamic);
    else
        Set("Set Dynamic", dynamic, {});
}

// Sudden changes concern one chord, the others all that follows: new marks stand accordingly.
void CDynamicMarkTool::SetNext(int dynamic)
{
    m_dynamic = dynamic;
    m_isOfButton = false;
    if (m_place == BetweenStaves)
        return;
    const bool above = m_place == AboveChord || m_place == AboveStaff;
    m_place = FindDynamic(dynamic).isSudden ? above ? AboveChord : BelowChord
              : above                       ? AboveStaff
                                            : BelowStaff;
}

void CDynamicMarkTool::ChoosePlace(Place place)
{
    if (IsAddMode())
        m_place = place;
    else
        Set("Set Dynamic Position", {}, place);
}

int CDynamicMarkTool::GetStateOf(int dynamic) const
{
    if (IsAddMode())
        return dynamic == m_dynamic;
    return CheckStateOf(GetMarks(), [&](const NE::CDynamicMark* mark) {
        return mark->GetEngraveDynamicMark()->GetType() == dynamic;
    });
}

int CDynamicMarkTool::GetStateOfPlace(Place place) const
{
    if (IsAddMode())
        return place == m_place;
    return CheckStateOf(GetMarks(), [&](const NE::CDynamicMark* mark) {
        return mark->GetEngraveDynamicMark()->GetPlacement() == place;
    });
}

// -- The dialog -------------------------------------------------------------------------------

void CDynamicMarkTool::EditSelection()
{
    if (GetMarks().empty())
        return CTool::EditSelection();
    const NE::CEngraveDynamicMark& first = *GetMarks().front()->GetEngraveDynamicMark();
    int dynamic = first.GetType(), place = first.GetPlacement();
    std::vector<int> codes;
    CForm::Texts names;
    for (const CDynamic& row : Dynamics) {
        codes.push_back(row.code);
        names.push_back(NE::CNotateDC::GetDynamicMarkText(row.code));
    }
    CForm form("Dynamic Mark");
    constexpr int PictureHeight = 56, Dpi = 96, DoubleSize = 128;
    form.Picture(PictureHeight, [&](QPainter& painter, const QRect& rect) {
        const int font = GetView()->GetSong()->GetFonts().GetRoleGlobalFontIndex(
            *GetView()->GetStaffArrangement(), NE::FontDefault);
        NE::CNotateDC dc(PaintingDC(painter, Dpi), GetView()->GetScore()->GetMusicFontSize(),
                         DoubleSize);
        const CPoint ink = dc.GetDynamicMarkRect(dynamic, font, false, false, {}).Center();
        dc.DrawDynamicMark(
            dynamic, font, false, false,
            { dc.ToLogicalX(rect.center().x()) - ink.x, dc.ToLogicalY(rect.center().y()) - ink.y });
    });
    form.DropDown("Dynamic", PlaceIn(codes, dynamic), names);
    form.DropDown(
        "Place",
        PlaceIn(std::vector<int>{ AboveChord, BelowChord, AboveStaff, BelowStaff, BetweenStaves },
                place),
        { "Above the chord", "Below the chord", "Above the staff", "Below the staff",
          "Between the staves" });
    if (form.Ask() && form.IsChanged())
        Set("Set Dynamic", dynamic, place);
}

}
