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

enum PaletteId : unsigned {
    None = 0,
    Main = CPaletteMgr::MainPalette,
    NotesAndRests = 1722,
    Texts = 1743,
    StaffSymbols = 1745,
    Expressions = 1747,
    DynamicMarks = 318
};

// How one gets to a palette, and what the user wants to select then.
struct CPaletteMgr::CWay
{
    char key; // typed; 0: only its button leads there
    const char* command;
    unsigned palette;
    unsigned parent;
    unsigned partner; // where the same key leads when it is typed again
    CToolMgr::SelectionMode mode = CToolMgr::Anything;
    bool onlyFromParent = false; // the key
};

// The order decides which of several ways a key means.
// clang-format off
const CPaletteMgr::CWay CPaletteMgr::ways[] = {
    // key  command          palette         parent         partner  a click selects
    { 'N', "NoteValues",     128,            NotesAndRests, 128,     CToolMgr::Notes },
    { 'B', "Beams",          1606,           NotesAndRests, 1606,    CToolMgr::Beams },
    { 'T', "Ties",           317,            NotesAndRests, Texts,   CToolMgr::Ties },
    { 'G', "GraceNotes",     1791,           NotesAndRests, 1748,    CToolMgr::GraceNotes },
    { 'A', "Accents",        305,            NotesAndRests, 305,     CToolMgr::Accents },
    { 'O', "Ornaments",      1748,           NotesAndRests, 1783,    CToolMgr::Ornaments },
    { 'R', "Rests",          1709,           NotesAndRests, 1613 },
    { 'C', "ChordNames",     1717,           Texts,         300 },
    { 'L', "Lyrics",         1610,           Texts,         1610 },
    { 'F', "FreeTexts",      1611,           Texts,         1611 },
    { '%', "Symbols",        1786,           Texts,         1786 },
    { '$', "Symbols",        1786,           Texts,         1786 },
    { 'P', "PageTexts",      1609,           Texts,         1785 },
    { 'R', "RehearsalMarks", 1613,           Texts,         1709 },
    { '{', "Brackets",       1614,           StaffSymbols,  1614 },
    { '[', "Brackets",       1614,           StaffSymbols,  1614 },
    { 'C', "Clefs",          300,            StaffSymbols,  1717 },
    { 'O', "Octaves",        1783,           StaffSymbols,  1748 },
    { 'K', "KeySignatures",  314,            StaffSymbols,  314 },
    { 'M', "Meters",         313,            StaffSymbols,  313 },
    { '|', "Barlines",       1603,           StaffSymbols,  None },
    { 'D', "DynamicMarks",   DynamicMarks,   Expressions,   DynamicMarks },
    { 'S', "Slurs",          1749,           Expressions,   1780 },
    { '<', "Hairpins",       1605,           Expressions,   1605 },
    { '>', "Hairpins",       1605,           Expressions,   1605 },
    { 'S', "PedalMarks",     1780,           Expressions,   1749 },
    { 'p', "DynamicsP",      1751,           DynamicMarks,  1751,    CToolMgr::Anything, true },
    { 'P', "DynamicsP",      1751,           DynamicMarks,  1751,    CToolMgr::Anything, true },
    { 'm', "DynamicsM",      1752,           DynamicMarks,  1752,    CToolMgr::Anything, true },
    { 'M', "DynamicsM",      1752,           DynamicMarks,  1752,    CToolMgr::Anything, true },
    { 'f', "DynamicsF",      1753,           DynamicMarks,  1753,    CToolMgr::Anything, true },
    { 'F', "DynamicsF",      1753,           DynamicMarks,  1753,    CToolMgr::Anything, true },
    { 's', "DynamicsS",      1754,           DynamicMarks,  1754,    CToolMgr::Anything, true },
    { 'S', "DynamicsS",      1754,           DynamicMarks,  1754,    CToolMgr::Anything, true },
    { 0,   "NoteTiming",     1769,           128,            1769,    CToolMgr::Notes },
    { 'Z', "MainPalette",    Main,           Main,          Main },
    { 0,   "NotesAndRests",  NotesAndRests,  Main,          NotesAndRests, CToolMgr::Notes },
    { 'P', "PageLayout",     1785,           Main,          1609 },
    { 'T', "Texts",          Texts,          Main,          317 },
    { 0,   "StaffSymbols",   StaffSymbols,   Main,          StaffSymbols },
    { 'E', "Expressions",    Expressions,    Main,          Expressions },
    { '_', "Lines",          1794,           Main,          1794 },
};
// clang-format on

// -- The commands that lead there -------------------------------------------------------------

static CCommandRow Way(const char* name, unsigned id, const char* key, const char* picture,
                       const char* tip)
{
    return { .name = name,
             .id = id,
             .gesture = key,
             .picture = picture,
             .status = tip,
             .tip = tip,
             .run = [name](CPaletteMgr& palettes) { palettes.SwitchTo(name); } };
}

static const CCommands commands = {
    Way("NotesAndRests", 42210, "", "#215", "Notes, beams, accents, ties, and rests"),
    Way("Texts", 42212, "T", "'Abc'", "Text and lyric objects (Shift + T)"),
    Way("StaffSymbols", 42213, "", "#97", "Staff symbols (Shift + S)"),
    Way("Expressions", 42215, "E", "'mf'", "Expression symbols (Shift + E)"),
    Way("Lines", 42271, "_", "-7,22,27,7,1.6", "Lines and shapes (underline _)"),
    Way("PageLayout", 42211, "P", "-10,4,24,4 -24,4,24,25 -24,25,10,25 -10,25,10,4",
        "Page layout (Shift + P, maybe twice)"),

    Way("NoteValues", 42243, "N", "#213", "Note values (Shift + N)"),
    Way("Beams", 42246, "B", "#71,8,23 #71,20,23 -14,4,14,21 -26,4,26,21 -13.4,5,26.6,5,3",
        "Beams between notes (Shift + B)"),
    Way("Ties", 42245, "T", "#213,4,12 #213,20,12 ~7,23,23,23,5", "Ties between notes (Shift + T)"),
    Way("GraceNotes", 42242, "G", "#215,12,16 -8,16,25,7", "Grace notes (Shift + G)"),
    Way("Accents", 42247, "A", "#169", "Accents and Articulations (Shift + A)"),
    Way("Ornaments", 42241, "O", "#179", "Ornaments: grace notes, trills, etc. (Shift + O)"),
    Way("Rests", 42248, "R", "#90", "Rests (Shift + R, maybe twice)"),

    Way("ChordNames", 42239, "C", "'C7'", "Chord names (Shift + C)"),
    Way("Lyrics", 42217, "L", "'la-la'", "Lyrics (Shift + L)"),
    Way("FreeTexts", 42218, "F", "'abc'", "Freely located text (Shift + F)"),
    Way("Symbols", 42259, "%", "#37", "Special symbols palette (dollar $ or percent %)"),
    Way("PageTexts", 42220, "P", "-9,3,25,3 -25,3,25,26 -25,26,9,26 -9,26,9,3 -13,8,21,8,2",
        "Page title, header, and footer text (Shift + P)"),
    Way("RehearsalMarks", 42258, "R", "'A' -10,4,24,4 -24,4,24,24 -24,24,10,24 -10,24,10,4",
        "Rehearsal mark (Shift + R, maybe twice)"),

    Way("Brackets", 42224, "[", "-14,5,14,25,3 -14,4,20,2 -14,26,20,28", "Brace or bracket { or ["),
    Way("Clefs", 42225, "C", "#97", "Clefs (Shift + C)"),
    Way("Octaves", 42297, "O", "'8va'", "Octaves 8va, 8va basso, and 15ma (Shift + O)"),
    Way("KeySignatures", 42226, "K", "#79,7,12 #79,14,18 #79,21,10", "Key signatures (Shift + K)"),
    Way("Meters", 42227, "M", "#51,13,13 #52,13,24", "Meters (Shift + M)"),
    Way("Barlines", 42228, "|", "-17,4,17,25,1.6", "Barlines ( | )"),

    Way("DynamicMarks", 42232, "D", "'f'", "Dynamic marks (Shift + D)"),
    Way("Slurs", 42234, "S", "~4,20,30,20,-9",
        "Slur (Left Parenthesis or Right Parenthesis: ( or ) )"),
    Way("Hairpins", 42235, "<", "-5,14.5,29,8 -5,14.5,29,21",
        "Hairpin crescendo or diminuendo ( > or < )"),
    Way("PedalMarks", 42288, "S", "#113", "Sustain pedal mark (Shift + S)"),
    Way("DynamicsP", 42283, "p", "'p'", "p, pp, ppp, or pppp (P)"),
    Way("DynamicsM", 42284, "m", "'mp'", "mp or mf (M)"),
    Way("DynamicsF", 42285, "f", "'f'", "f, ff, fff, ffff, fz or fp (F)"),
    Way("DynamicsS", 42286, "s", "'sf'", "sp, sf or sfz (S)"),

    { .name = "MainPalette",
      .id = 42600,
      .picture = "@go-home",
      .tip = "Go to main palette (Shift + Z)",
      .run = [](CPaletteMgr& palettes) { palettes.SwitchToPalette(Main); } },
    { .name = "ParentPalette",
      .id = 42500,
      .picture = "@go-up",
      .tip = "Go up to parent palette (Shift + U)",
      .run = &CPaletteMgr::GoUp },
    { .name = "ShowPalette",
      .id = 36065,
      .text = "Show pa&lette",
      .letters = "qspal",
      .picture = "#213",
      .status = "Show or hide the palette",
      .tip = "Show or hide editing palettes",
      .run = [](CPaletteMgr& palettes) { palettes.ShowBar(!Setting::DetailPalette); },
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

// What has been made of the palettes, and which of it works.
static std::map<unsigned, std::vector<const char*>>& Made()
{
    static std::map<unsigned, std::vector<const char*>> made;
    return made;
}

CPalette::CPalette(unsigned id, std::vector<const char*> commands)
{
    Made()[id] = std::move(commands);
}

bool CPaletteMgr::HasContent(unsigned palette)
{
    const auto& names = Made()[palette];
    return std::any_of(names.begin(), names.end(), [&](const std::string& name) {
        const CWay* way = FindWay(name);
        return way ? way->parent == palette && HasContent(way->palette)
                   : FindCommand(name) != nullptr;
    });
}

std::vector<const char*> CPalette::GetCommands(unsigned id)
{
    std::vector<const char*> commands;
    for (const char* name : Made()[id]) {
        const bool separates = std::string(name) == "-";
        const bool afterSeparator = commands.empty() || std::string(commands.back()) == "-";
        if (separates ? !afterSeparator : CPaletteMgr::Works(name))
            commands.push_back(name);
    }
    if (!commands.empty() && std::string(commands.back()) == "-")
        commands.pop_back();
    return commands;
}

bool CPaletteMgr::Works(const std::string& command)
{
    const CWay* way = FindWay(command);
    return way ? HasContent(way->palette) : FindCommand(command) != nullptr;
}

// ---------------------------------------------------------------------------------------------

CPaletteMgr::CPaletteMgr(CMainWindow& frame) : m_frame(frame), m_bar(new CPaletteBar(frame)) {}

const CPaletteMgr::CWay* CPaletteMgr::FindWay(unsigned palette)
{
    const auto way = std::find_if(std::begin(ways), std::end(ways),
                                  [&](const CWay& w) { return w.palette == palette; });
    return way == std::end(ways) ? nullptr : way;
}

const CPaletteMgr::CWay* CPaletteMgr::FindWay(const std::string& command)
{
    const auto way = std::find_if(std::begin(ways), std::end(ways),
                                  [&](const CWay& w) { return w.command == command; });
    return way == std::end(ways) ? nullptr : way;
}

bool CPaletteMgr::IsTopLevel(unsigned palette)
{
    const CWay* way = FindWay(palette);
    return way && way->parent == Main && m_frame.GetToolMgr().IsStandBy(ToolOf(*way));
}

// A palette below that of a tool, as P below the dynamic marks, belongs to the same tool.
CTool& CPaletteMgr::ToolOf(const CWay& way) const
{
    CToolMgr& tools = m_frame.GetToolMgr();
    CTool& tool = tools.FindToolByCommand(way.command);
    const CWay* parent = way.parent == Main ? nullptr : FindWay(way.parent);
    return parent && tools.IsStandBy(tool) ? ToolOf(*parent) : tool;
}

bool CPaletteMgr::SwitchToPalette(unsigned palette)
{
    const CWay* way = FindWay(palette);
    return way && Follow(*way);
}

bool CPaletteMgr::SwitchTo(const std::string& command)
{
    const CWay* way = FindWay(command);
    return way && Follow(*way);
}

void CPaletteMgr::GoUp()
{
    if (const CWay* way = FindWay(m_current))
        SwitchToPalette(way->parent);
}

// The tool of the palette becomes the one that adds. What is selected is taken over when it means
// something to the tool, as notes do to accents; else the next click adds.
bool CPaletteMgr::Follow(const CWay& way, bool typed)
{
    CToolMgr& tools = m_frame.GetToolMgr();
    CMouseModeMgr& mouse = m_frame.GetMouseModeMgr();
    CTool& tool = ToolOf(way);
    if (!HasContent(way.palette) || !tool.OnChosen(way.command, typed ? way.key : 0))
        return false;
    m_current = way.palette;
    m_keepsCurrent = true;
    if (!tools.IsStandBy(tool)) {
        tools.ChooseTool(tool);
        tools.selectionMode = way.mode;
        if (mouse.IsAddMode() && !tool.CanAdd())
            mouse.SetMode(CMouseModeMgr::Select);
        else if (!mouse.IsAddMode() && !tools.ConvertSelection(way.mode) &&
                 &tools.FindToolForSelection() != &tool && tool.CanAdd())
            mouse.SetMode(CMouseModeMgr::Add);
    } else { // the tool that was left no longer says what a click means
        tools.selectionMode = way.mode;
        const NE::CNotation* first = tool.GetView() ? tool.GetSelection().GetFirst() : nullptr;
        const bool wantsNotes =
            way.mode == CToolMgr::Notes || (first && first->IsExactly(NE::CChord::Class));
        if (wantsNotes && !mouse.IsAddMode())
            tools.ConvertSelection(CToolMgr::Notes);
    }
    m_frame.RefreshTool();
    m_keepsCurrent = false;
    return true;
}

void CPaletteMgr::Refresh()
{
    CToolMgr& tools = m_frame.GetToolMgr();
    CTool& tool = tools.GetCurrentTool();
    // A palette stays until another tool has its own to show, or the same tool another one.
    const unsigned own = tool.GetPaletteId();
    const bool keepsCurrent = std::exchange(m_isBroughtBack, false) || m_keepsCurrent;
    if ((&tool != m_shownFor || own != m_own) && !keepsCurrent)
        m_current = tools.IsStandBy(tool) ? (IsTopLevel(m_current) ? m_current : Main) : own;
    m_shownFor = &tool;
    m_own = own;
    const CWay* way = FindWay(m_current);
    std::string name = "Palettes";
    if (way && m_current != Main) {
        name = FindCommand(std::string(way->command))->tip;
        name = name.substr(0, name.find(" ("));
    }
    m_bar->ShowPalette(m_current, name, IsTopLevel(m_current) || m_current == Main);
}

void CPaletteMgr::BringBack(unsigned palette)
{
    if (m_current == palette)
        return;
    m_current = palette;
    m_isBroughtBack = true;
    if (const CWay* way = FindWay(palette); way && !m_frame.GetToolMgr().IsStandBy(ToolOf(*way)))
        m_frame.GetToolMgr().selectionMode = way->mode;
}

void CPaletteMgr::ShowBar(bool show)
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
    if (key == 'U' && FindWay(m_current)) {
        GoUp();
        return true;
    }
    std::vector<const CWay*> matching;
    for (const CWay& way : ways) {
        if (way.key == key && HasContent(way.palette))
            matching.push_back(&way);
    }
    // What the palette shows comes first, as the rehearsal mark among the staff symbols.
    const auto& shown = Made()[m_current];
    for (const CWay* way : matching) {
        const bool isShown = std::count(shown.begin(), shown.end(), std::string(way->command));
        if ((way->parent == m_current || isShown) && way->palette != Main)
            return Follow(*way, true);
    }
    const CWay* current = FindWay(m_current);
    if (current && current->key == key)
        return FollowAgain(matching);
    for (const CWay* way : matching) {
        if (!way->onlyFromParent)
            return Follow(*way, true);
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
            return Follow(*way, true);
        if (&ToolOf(*way) == &tool && way->partner != m_current)
            return SwitchToPalette(way->partner) || true;
    }
    return true;
}
