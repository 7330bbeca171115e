#include "tools/frame/PaletteMgr.h"

#include "engine/notation/Chord.h"
#include "platform/ui/Command.h"
#include "settings/Settings.h"
#include "tools/frame/MouseModeMgr.h"
#include "tools/frame/Palette.h"
#include "tools/frame/PaletteBar.h"
#include "tools/frame/ToolMgr.h"
#include "view/Program.h"

#include <algorithm>
#include <map>

using enum Palette;

// How one gets to a palette, and what the user wants to select then.
struct CPaletteMgr::CWay
{
    char key; // typed; 0: only its button leads there
    const char* command;
    Palette palette;
    Palette parent;
    Palette partner; // where the same key leads when it is typed again
    CToolMgr::SelectionMode mode = CToolMgr::Anything;
    bool onlyFromParent = false; // the key
};

// The order decides which of several ways a key means.
// clang-format off
const CPaletteMgr::CWay CPaletteMgr::ways[] = {
    // key  command          palette         parent         partner         a click selects
    { 'N', "NoteValues",     NoteValues,     NotesAndRests, NoteValues,     CToolMgr::Notes },
    { 'B', "Beams",          Beams,          NotesAndRests, Beams,          CToolMgr::Beams },
    { 'T', "Ties",           Ties,           NotesAndRests, Texts,          CToolMgr::Ties },
    { 'G', "GraceNotes",     GraceNotes,     NotesAndRests, Ornaments,      CToolMgr::GraceNotes },
    { 'A', "Accents",        Accents,        NotesAndRests, Accents,        CToolMgr::Accents },
    { 'O', "Ornaments",      Ornaments,      NotesAndRests, Octaves,        CToolMgr::Ornaments },
    { 'R', "Rests",          Rests,          NotesAndRests, RehearsalMarks },
    { 'C', "ChordNames",     ChordNames,     Texts,         Clefs },
    { 'L', "Lyrics",         Lyrics,         Texts,         Lyrics },
    { 'F', "FreeTexts",      FreeTexts,      Texts,         FreeTexts },
    { '%', "Symbols",        Symbols,        Texts,         Symbols },
    { '$', "Symbols",        Symbols,        Texts,         Symbols },
    { 'P', "PageTexts",      PageTexts,      Texts,         PageLayout },
    { 'R', "RehearsalMarks", RehearsalMarks, Texts,         Rests },
    { '{', "Brackets",       Brackets,       StaffSymbols,  Brackets },
    { '[', "Brackets",       Brackets,       StaffSymbols,  Brackets },
    { 'C', "Clefs",          Clefs,          StaffSymbols,  ChordNames },
    { 'O', "Octaves",        Octaves,        StaffSymbols,  Ornaments },
    { 'K', "KeySignatures",  KeySignatures,  StaffSymbols,  KeySignatures },
    { 'M', "Meters",         Meters,         StaffSymbols,  Meters },
    { '|', "Barlines",       Barlines,       StaffSymbols,  None },
    { 'D', "DynamicMarks",   DynamicMarks,   Expressions,   DynamicMarks },
    { 'S', "Slurs",          Slurs,          Expressions,   PedalMarks },
    { '<', "Hairpins",       Hairpins,       Expressions,   Hairpins },
    { '>', "Hairpins",       Hairpins,       Expressions,   Hairpins },
    { 'S', "PedalMarks",     PedalMarks,     Expressions,   Slurs },
    { 'p', "DynamicsP",      DynamicsP,      DynamicMarks,  DynamicsP,      CToolMgr::Anything, true },
    { 'P', "DynamicsP",      DynamicsP,      DynamicMarks,  DynamicsP,      CToolMgr::Anything, true },
    { 'm', "DynamicsM",      DynamicsM,      DynamicMarks,  DynamicsM,      CToolMgr::Anything, true },
    { 'M', "DynamicsM",      DynamicsM,      DynamicMarks,  DynamicsM,      CToolMgr::Anything, true },
    { 'f', "DynamicsF",      DynamicsF,      DynamicMarks,  DynamicsF,      CToolMgr::Anything, true },
    { 'F', "DynamicsF",      DynamicsF,      DynamicMarks,  DynamicsF,      CToolMgr::Anything, true },
    { 's', "DynamicsS",      DynamicsS,      DynamicMarks,  DynamicsS,      CToolMgr::Anything, true },
    { 'S', "DynamicsS",      DynamicsS,      DynamicMarks,  DynamicsS,      CToolMgr::Anything, true },
    { 'Z', "MainPalette",    Main,           Main,          Main },
    { 0,   "NotesAndRests",  NotesAndRests,  Main,          NotesAndRests,  CToolMgr::Notes },
    { 'P', "PageLayout",     PageLayout,     Main,          PageTexts },
    { 'T', "Texts",          Texts,          Main,          Ties },
    { 0,   "StaffSymbols",   StaffSymbols,   Main,          StaffSymbols },
    { 'E', "Expressions",    Expressions,    Main,          Expressions },
    { '_', "Lines",          Lines,          Main,          Lines },
};
// clang-format on

// -- The commands that lead there -------------------------------------------------------------

static CCommandRow Way(const char* name, const char* key, const char* picture, const char* tip)
{
    return { .name = name,
             .gesture = key,
             .picture = picture,
             .status = tip,
             .tip = tip,
             .run = [name](CPaletteMgr& palettes) { palettes.SwitchTo(name); } };
}

static const CCommands commands = {
    Way("NotesAndRests", "", "#215", "Notes, beams, accents, ties, and rests"),
    Way("Texts", "T", "'Abc'", "Text and lyric objects (Shift + T)"),
    Way("StaffSymbols", "", "#97", "Staff symbols (Shift + S)"),
    Way("Expressions", "E", "'mf'", "Expression symbols (Shift + E)"),
    Way("Lines", "_", "-7,22,27,7,1.6", "Lines and shapes (underline _)"),
    Way("PageLayout", "P", "-10,4,24,4 -24,4,24,25 -24,25,10,25 -10,25,10,4",
        "Page layout (Shift + P, maybe twice)"),

    Way("NoteValues", "N", "#213", "Note values (Shift + N)"),
    Way("Beams", "B", "#71,8,23 #71,20,23 -14,4,14,21 -26,4,26,21 -13.4,5,26.6,5,3",
        "Beams between notes (Shift + B)"),
    Way("Ties", "T", "#213,4,12 #213,20,12 ~7,23,23,23,5", "Ties between notes (Shift + T)"),
    Way("GraceNotes", "G", "#215,12,16 -8,16,25,7", "Grace notes (Shift + G)"),
    Way("Accents", "A", "#169", "Accents and Articulations (Shift + A)"),
    Way("Ornaments", "O", "#179", "Ornaments: grace notes, trills, etc. (Shift + O)"),
    Way("Rests", "R", "#90", "Rests (Shift + R, maybe twice)"),

    Way("ChordNames", "C", "'C7'", "Chord names (Shift + C)"),
    Way("Lyrics", "L", "'la-la'", "Lyrics (Shift + L)"),
    Way("FreeTexts", "F", "'abc'", "Freely located text (Shift + F)"),
    Way("Symbols", "%", "#37", "Special symbols palette (dollar $ or percent %)"),
    Way("PageTexts", "P", "-9,3,25,3 -25,3,25,26 -25,26,9,26 -9,26,9,3 -13,8,21,8,2",
        "Page title, header, and footer text (Shift + P)"),
    Way("RehearsalMarks", "R", "'A' -10,4,24,4 -24,4,24,24 -24,24,10,24 -10,24,10,4",
        "Rehearsal mark (Shift + R, maybe twice)"),

    Way("Brackets", "[", "-14,5,14,25,3 -14,4,20,2 -14,26,20,28", "Brace or bracket { or ["),
    Way("Clefs", "C", "#97", "Clefs (Shift + C)"),
    Way("Octaves", "O", "'8va'", "Octaves 8va, 8va basso, and 15ma (Shift + O)"),
    Way("KeySignatures", "K", "#79,7,12 #79,14,18 #79,21,10", "Key signatures (Shift + K)"),
    Way("Meters", "M", "#51,13,13 #52,13,24", "Meters (Shift + M)"),
    Way("Barlines", "|", "-17,4,17,25,1.6", "Barlines ( | )"),

    Way("DynamicMarks", "D", "'f'", "Dynamic marks (Shift + D)"),
    Way("Slurs", "S", "~4,20,30,20,-9", "Slur (Shift + S, maybe twice)"),
    Way("Hairpins", "<", "-5,14.5,29,8 -5,14.5,29,21",
        "Hairpin crescendo or diminuendo ( > or < )"),
    Way("PedalMarks", "S", "#113", "Sustain pedal mark (Shift + S)"),
    Way("DynamicsP", "p", "'p'", "p, pp, ppp, or pppp (P)"),
    Way("DynamicsM", "m", "'mp'", "mp or mf (M)"),
    Way("DynamicsF", "f", "'f'", "f, ff, fff, ffff, fz or fp (F)"),
    Way("DynamicsS", "s", "'sf'", "sp, sf or sfz (S)"),

    { .name = "MainPalette",
      .picture = "@go-home",
      .tip = "Go to main palette (Shift + Z)",
      .run = [](CPaletteMgr& palettes) { palettes.SwitchToPalette(Main); } },
    { .name = "ParentPalette",
      .picture = "@go-up",
      .tip = "Go up to parent palette (Shift + U)",
      .run = &CPaletteMgr::GoUp },
    { .name = "ShowPalette",
      .text = "Show pa&lette",
      .letters = "qspal",
      .picture = "#213",
      .status = "Show or hide the palette",
      .tip = "Show or hide editing palettes",
      .run = &CPaletteMgr::ToggleBar,
      .checked = [] { return int(Setting::DetailPalette); } },
};

// -- Palettes that lead to others -------------------------------------------------------------

static const CPalette palettes[] = {
    { Main, { "NotesAndRests", "Texts", "StaffSymbols", "Expressions", "Lines", "PageLayout" } },
    { NotesAndRests,
      { "NoteValues", "Ties", "Beams", "Octaves", "Accents", "Rests", "GraceNotes", "Ornaments" } },
    { Texts, { "Lyrics", "FreeTexts", "PageTexts", "ChordNames", "RehearsalMarks", "Symbols" } },
    { StaffSymbols,
      { "Brackets", "Clefs", "KeySignatures", "Meters", "Barlines", "Octaves", "RehearsalMarks" } },
    { Expressions, { "DynamicMarks", "Hairpins", "Slurs", "PedalMarks" } },
};

static std::map<Palette, std::vector<const char*>>& AllPalettes()
{
    static std::map<Palette, std::vector<const char*>> all;
    return all;
}

CPalette::CPalette(Palette palette, std::vector<const char*> commands)
{
    AllPalettes()[palette] = std::move(commands);
}

const std::vector<const char*>& CPalette::GetCommands(Palette palette)
{
    return AllPalettes()[palette];
}

// ---------------------------------------------------------------------------------------------

CPaletteMgr::CPaletteMgr(CMainWindow& frame) : m_frame(frame), m_bar(new CPaletteBar(frame)) {}

const CPaletteMgr::CWay* CPaletteMgr::RowByPalette(Palette palette)
{
    const auto way = std::find_if(std::begin(ways), std::end(ways),
                                  [&](const CWay& w) { return w.palette == palette; });
    return way == std::end(ways) ? nullptr : way;
}

const CPaletteMgr::CWay* CPaletteMgr::RowByCommand(const std::string& command)
{
    const auto way = std::find_if(std::begin(ways), std::end(ways),
                                  [&](const CWay& w) { return w.command == command; });
    return way == std::end(ways) ? nullptr : way;
}

bool CPaletteMgr::IsTopLevelPalette(Palette palette)
{
    const CWay* way = RowByPalette(palette);
    return way && way->parent == Main && m_frame.GetToolMgr().IsStandBy(ToolOf(*way));
}

// A palette below that of a tool, as P below the dynamic marks, belongs to the same tool.
CTool& CPaletteMgr::ToolOf(const CWay& way) const
{
    CToolMgr& tools = m_frame.GetToolMgr();
    CTool& tool = tools.FindToolByCommand(way.command);
    const CWay* parent = way.parent == Main ? nullptr : RowByPalette(way.parent);
    return parent && tools.IsStandBy(tool) ? ToolOf(*parent) : tool;
}

bool CPaletteMgr::SwitchToPalette(Palette palette)
{
    const CWay* way = RowByPalette(palette);
    return way && ApplyPaletteCommand(*way);
}

bool CPaletteMgr::SwitchTo(const std::string& command)
{
    const CWay* way = RowByCommand(command);
    return way && ApplyPaletteCommand(*way);
}

void CPaletteMgr::GoUp()
{
    if (const CWay* way = RowByPalette(m_current))
        SwitchToPalette(way->parent);
}

// For a tool that adds nothing: what it does not edit would keep another tool current.
static void DeselectOthers(const CTool& tool)
{
    if (!tool.GetView())
        return;
    const std::vector<const CRuntimeClass*> own = tool.GetSelectableClasses();
    NE::CSelectedNotationList& selection = tool.GetSelection();
    for (const NE::CNotation* object : selection.Collect<NE::CNotation>())
        if (std::none_of(own.begin(), own.end(),
                         [&](const CRuntimeClass* c) { return object->IsKindOf(*c); }))
            selection.Remove(*object);
    tool.GetView()->OnSelectionChanged();
}

// The tool of the palette becomes the one that adds. What is selected is taken over when it means
// something to the tool, as notes do to accents; else the next click adds.
bool CPaletteMgr::ApplyPaletteCommand(const CWay& way, bool typed)
{
    CToolMgr& tools = m_frame.GetToolMgr();
    CMouseModeMgr& mouse = m_frame.GetMouseModeMgr();
    CTool& tool = ToolOf(way);
    if (!tool.OnChosen(way.command, typed ? way.key : 0))
        return false;
    m_current = way.palette;
    m_keepsCurrent = true;
    if (!tools.IsStandBy(tool)) {
        tools.ChooseTool(tool);
        tools.selectionMode = way.mode;
        if (mouse.IsAddMode() && !tool.CanAdd())
            mouse.SetMode(CMouseModeMgr::Select);
        if (!mouse.IsAddMode() && !tools.ConvertSelection(way.mode) &&
            &tools.FindToolForSelection() != &tool)
            tool.CanAdd() ? mouse.SetMode(CMouseModeMgr::Add) : DeselectOthers(tool);
    } else { // the tool that was left no longer says what a click means
        tools.selectionMode = way.mode;
        if (mouse.IsAddMode())
            tools.ChooseNoTool();
        const NE::CNotation* first =
            tool.GetView() ? tool.GetSelection().GetFirstSelected() : nullptr;
        const bool wantsNotes =
            way.mode == CToolMgr::Notes || (first && first->IsExactly(NE::CChord::Class));
        if (wantsNotes && !mouse.IsAddMode())
            tools.ConvertSelection(CToolMgr::Notes);
    }
    m_frame.RefreshToolForSelection();
    m_keepsCurrent = false;
    return true;
}

void CPaletteMgr::Refresh()
{
    CToolMgr& tools = m_frame.GetToolMgr();
    CTool& tool = tools.GetCurrentTool();
    // A palette stays until another tool has its own to show, or the same tool another one.
    const Palette own = tool.GetPaletteId();
    const bool keepsCurrent = std::exchange(m_isBroughtBack, false) || m_keepsCurrent;
    if ((&tool != m_shownFor || own != m_own) && !keepsCurrent)
        m_current = tools.IsStandBy(tool) ? (IsTopLevelPalette(m_current) ? m_current : Main) : own;
    m_shownFor = &tool;
    m_own = own;
    const CWay* way = RowByPalette(m_current);
    std::string name = "Palettes";
    if (way && m_current != Main) {
        name = FindCommand(std::string(way->command))->tip;
        name = name.substr(0, name.find(" ("));
    }
    m_bar->ShowPalette(m_current, name, IsTopLevelPalette(m_current) || m_current == Main);
}

void CPaletteMgr::BringBack(Palette palette)
{
    if (m_current == palette)
        return;
    m_current = palette;
    m_isBroughtBack = true;
}

// A bar that floats beside the window, perhaps on a screen that is gone, is fetched back first.
void CPaletteMgr::ToggleBar()
{
    const QRect bar = m_bar->frameGeometry();
    const int x = bar.width() / 8, y = bar.height() / 8;
    if (!m_bar->isVisible() || !m_bar->isFloating() ||
        bar.adjusted(x, y, -x, -y).intersects(m_frame.geometry()))
        return ShowPaletteBar(!Setting::DetailPalette);
    m_frame.removeToolBar(m_bar);
    m_bar->setParent(&m_frame, Qt::Widget);
    m_frame.addToolBar(Qt::RightToolBarArea, m_bar);
    ShowPaletteBar(true);
}

void CPaletteMgr::ShowPaletteBar(bool show)
{
    Setting::DetailPalette.Set(show);
    m_bar->setVisible(show && GetProgram()->GetActiveScoreView());
}

// -- Keys -------------------------------------------------------------------------------------

bool CPaletteMgr::OnPaletteChar(const CKeyMessage& message)
{
    const char key = message.character < 128 ? char(message.character) : 0;
    if (message.control || !key)
        return false;
    if (key == 'U' && RowByPalette(m_current)) {
        GoUp();
        return true;
    }
    std::vector<const CWay*> matching;
    for (const CWay& way : ways) {
        if (way.key == key)
            matching.push_back(&way);
    }
    // What the palette shows comes first, as the rehearsal mark among the staff symbols.
    const auto& shown = CPalette::GetCommands(m_current);
    for (const CWay* way : matching) {
        const bool isShown = std::count(shown.begin(), shown.end(), std::string(way->command));
        if (way->parent == m_current || isShown)
            return ApplyPaletteCommand(*way, true);
    }
    const CWay* current = RowByPalette(m_current);
    if (current && current->key == key)
        return FollowAgain(matching);
    for (const CWay* way : matching) {
        if (!way->onlyFromParent)
            return ApplyPaletteCommand(*way, true);
    }
    return false;
}

// The key of the current palette leads to the others that share it, in turns.
bool CPaletteMgr::FollowAgain(const std::vector<const CWay*>& matching)
{
    CTool& tool = m_frame.GetToolMgr().GetCurrentTool();
    for (const CWay* way : matching) {
        const bool otherPalette = way->palette != m_current && !way->onlyFromParent;
        if (otherPalette)
            return ApplyPaletteCommand(*way, true);
        if (&ToolOf(*way) == &tool && way->partner != m_current)
            return SwitchToPalette(way->partner) || true;
    }
    return true;
}
