#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/ChordStyle.h"
#include "engine/notation/Score.h"
#include "engine/notation/marks/ChordName.h"
#include "engine/transcribe/FormatChordNames.h"
#include "engine/transcribe/RecognizeChordNames.h"
#include "grid/DialogGrid.h"
#include "platform/core/Folders.h"
#include "platform/graphics/QtDC.h"
#include "platform/ui/MessageBox.h"
#include "settings/SongDefaults.h"
#include "view/RangeSelection.h"
#include "view/ScoreEdit.h"
#include "view/SongForm.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QPainter>
#include <QPushButton>

// Chord names for the whole song: the program hears them in the music, and writes them in the user's
// way.

// -- Which chords are named -------------------------------------------------------------------

static NE::ChordSymbol Chord(int quality, int kind)
{
    return { .quality = static_cast<NE::ChordSymbol::Quality>(quality),
             .kind = static_cast<NE::ChordSymbol::Kind>(kind) };
}

namespace {

// A box for each chord: the qualities from left to right, what is added to them from top to bottom.
class CChordTypeGrid : public CDialogGrid
{
public:
    explicit CChordTypeGrid(NE::CChordStyle& style);

private:
    CGridStyle ReadCellStyle(int row, int col) const override;
    bool StoreCellStyle(int row, int col, const CGridStyle& style, CGridStyle::Mode) override
    {
        const NE::ChordSymbol chord = Chord(col - 1, row - 1);
        m_style.Set(chord.quality, chord.kind, style.value == "1");
        return true;
    }

    NE::CChordStyle& m_style;
};

CChordTypeGrid::CChordTypeGrid(NE::CChordStyle& style) : m_style(style)
{
    constexpr int Width = 130, Height = 26; // all of them are in sight
    SetColCount(NE::ChordSymbol::Qualities);
    SetRowCount(NE::ChordSymbol::Kinds);
    GetParam().selectionFlags = 0;
    GetParam().colResizeFlags = 0;
    SetColWidth(1, GetColCount(), Width);
    SetDefaultRowHeight(Height);
    ApplyStyleToRange(CGridCellRange::Table(), { .control = CGridControlId::CheckBox });
    setMinimumHeight(sizeHint().height());
    MoveCurrentCell(1, 1);
}

CGridStyle CChordTypeGrid::ReadCellStyle(int row, int col) const
{
    static constexpr const char* Headings[] = { "", "Major", "Minor", "Diminished", "Augmented" };
    if (row == 0)
        return { .value = Headings[col] };
    const NE::ChordSymbol chord = Chord(col - 1, row - 1);
    std::string name = FormatChordName(chord, {});
    std::erase(name, '\\');
    return { .value = m_style.Has(chord.quality, chord.kind) ? "1" : "0", .label = name };
}

// The user's sets of chords, by name, and what the chosen one has.
class CChordStyleChooser : public QWidget
{
public:
    explicit CChordStyleChooser(CIniFile& file);

    const NE::CChordStyle& GetStyle() const { return m_style; }
    std::string GetName() const { return m_names->currentText().toStdString(); }

private:
    void FillNames(const std::string& chosen);
    void ShowStyle();
    void SaveAs();
    void Delete();

    CIniFile& m_file;
    NE::CChordStyle m_style;
    QComboBox* const m_names = new QComboBox;
    CChordTypeGrid* const m_types = new CChordTypeGrid(m_style);
};

CChordStyleChooser::CChordStyleChooser(CIniFile& file) : m_file(file)
{
    auto* save = new QPushButton("Save as...");
    auto* remove = new QPushButton("Delete");
    auto* head = new QHBoxLayout;
    head->addWidget(m_names, 1);
    head->addWidget(save);
    head->addWidget(remove);
    auto* all = new QVBoxLayout(this);
    all->setContentsMargins({});
    all->addLayout(head);
    all->addWidget(m_types);
    const std::string recent = NE::CChordStyle::GetMostRecentStyleName(file);
    FillNames(recent == "Default" ? NE::CChordStyle::Normal : recent);
    connect(m_names, &QComboBox::currentIndexChanged, this, &CChordStyleChooser::ShowStyle);
    connect(save, &QPushButton::clicked, this, &CChordStyleChooser::SaveAs);
    connect(remove, &QPushButton::clicked, this, &CChordStyleChooser::Delete);
}

void CChordStyleChooser::FillNames(const std::string& chosen)
{
    m_names->clear();
    m_names->addItem(NE::CChordStyle::Normal);
    NE::CIniFileEnumSection styles = NE::CChordStyle::GetStyles(m_file);
    for (int i = 0; i < styles.GetCount(); ++i) {
        const std::string name = styles.GetEntry(i).value_or("");
        if (!name.empty() && name != NE::CChordStyle::Normal)
            m_names->addItem(QString::fromStdString(name));
    }
    m_names->setCurrentText(QString::fromStdString(chosen));
    ShowStyle();
}

void CChordStyleChooser::ShowStyle()
{
    m_style.LoadStyle(m_file, GetName());
    m_types->Redraw();
}

void CChordStyleChooser::SaveAs()
{
    std::string name = GetName();
    CForm form("Save Chord Style");
    form.Text("Name", name);
    const bool saved = form.Ask([&]() -> std::optional<std::string> {
        if (m_style.SaveStyle(m_file, name))
            return {};
        return "Please enter a name without brackets.";
    });
    if (saved)
        FillNames(name);
}

// "Normal" stays, with the chords that it had at first.
void CChordStyleChooser::Delete()
{
    NE::CChordStyle::GetStyles(m_file).Remove(GetName());
    FillNames(NE::CChordStyle::Normal);
}

}

// -- Hearing them -----------------------------------------------------------------------------

static NE::ChordRecognition GetRange(const CBVView& view, const CRangeSelection::Region& region)
{
    NE::ChordRecognition range;
    range.firstMeasure = view.GetScore()->GetFirstMeasureNumber();
    range.lastMeasure = view.GetScore()->GetLastMeasureNumber();
    if (region) {
        range.firstMeasure = region.from.measure;
        range.lastMeasure = std::min(range.lastMeasure, region.GetLastMeasure());
    }
    return range;
}

static void TranscribeChordNames(CBVView& view)
{
    constexpr int Lengths[] = { 0, 240, 480, 960 };
    NE::CSong& song = *view.GetSong();
    CIniFile file(SettingsFile());
    NE::ChordRecognition range = GetRange(view, view.GetRegion().Get());
    const auto pitched = [](const NE::CTrack& track) { return !track.IsPercussion(); };
    for (const auto& row : view.GetScore()->GetRows())
        if (!row->IsConductor() && pitched(row->GetTrack()))
            range.tracks.push_back(&row->GetTrack());
    int length = 0;

    CSongForm form(song, "Chord Name Transcription");
    form.Staves("Staves with the harmonies", range.tracks, pitched);
    form.Measures("Measures", range.firstMeasure, range.lastMeasure);
    form.DropDown("Length of the chords", length,
                  { "as the harmony changes", "at least an eighth note", "at least a quarter note",
                    "at least a half note" });
    auto* styles = new CChordStyleChooser(file);
    form.Widget("", styles);
    if (!form.Ask())
        return;
    range.spanLength = Lengths[length];
    NE::CChordStyle::SetMostRecentStyleName(file, styles->GetName());
    const NE::CChordStyle style = styles->GetStyle();
    ShowStatus("Transcribing chord names...");
    view.ShowMeasures(range.firstMeasure, range.lastMeasure);
    view.Edit("Transcribe Chord Names", [&](CUndoManager* undo) {
        NE::CHideTypesOfObjects hidden = view.GetStaffArrangement()->GetHiddenTypes();
        hidden.chordNames = false;
        view.GetStaffArrangement()->SetHiddenTypes(undo, hidden);
        RecognizeChordNames(*view.GetScore(), style, range);
    });
}

static void RemoveChordNames(CBVView& view)
{
    constexpr char Question[] =
        "This command permanently removes all chord names from the score. Use the Show Chord "
        "Names command in the View menu if you do not wish to permanently remove the chord names.  "
        "Do you wish to permanently remove the chord names?";
    NE::CConductor& conductor = *view.GetSong()->GetConductor();
    if (!HasChordNames(conductor))
        return ShowHint("There are no chord names.");
    if (AfxMessageBox(Question, MB_YESNO | MB_ICONQUESTION) == IDYES)
        view.Edit("Remove Chord Names", [&](CUndoManager* undo) {
            DeleteChordNames(conductor, undo, 0, conductor.GetMeasureCount() - 1);
        });
}

// -- How they are written ---------------------------------------------------------------------

static void DrawNames(QPainter& painter, const QRect& rect, const CBVView& view,
                      const NE::CChordNameDisplayOptions& options)
{
    using Symbol = NE::ChordSymbol;
    const Symbol chords[] = {
        { .root = "C", .quality = Symbol::Diminished },
        { .root = "C", .quality = Symbol::Diminished, .kind = Symbol::Sixth },
        { .root = "C", .quality = Symbol::Diminished, .kind = Symbol::Seventh },
        { .root = "C", .quality = Symbol::Augmented },
        { .root = "C", .kind = Symbol::MajorSeventh }
    };
    constexpr int Dpi = 96, FullSize = 64, Size = 120;
    const NE::CStaffArrangement& part = *view.GetStaffArrangement();
    const int font = view.GetSong()->GetFonts().GetRoleGlobalFontIndex(part, NE::FontChordNames);
    NE::CNotateDC dc(PaintingDC(painter, Dpi), view.GetScore()->GetMusicFontSize(), FullSize);
    int column = 0;
    for (const Symbol& chord : chords) {
        const std::string text = NE::CChordName::GetDisplayText(FormatChordName(chord, options));
        const int x =
            rect.left() + rect.width() * (2 * column++ + 1) / (2 * int(std::size(chords)));
        dc.DrawMixedText(text, dc.ToLogicalX(x) - dc.GetMixedTextRect(text, font, Size).Width() / 2,
                         dc.ToLogicalY(rect.center().y() + rect.height() / 6), font, Size);
    }
}

static void AskForChordNameStyles(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    NE::CChordNameDisplayOptions options = song.GetChordNameDisplayOptions();
    constexpr int PictureHeight = 56;
    CSongForm form(song, "Chord Name Display Styles");
    form.Picture(PictureHeight, [&](QPainter& painter, const QRect& rect) {
        DrawNames(painter, rect, view, options);
    });
    form.DropDown("Diminished", options.diminished, { "dim", "-" });
    form.DropDown("Diminished seventh", options.diminishedSeventh, { "dim7", "-7", "circle" });
    form.DropDown("Half-diminished", options.halfDiminished, { "m7b5", "circle with a stroke" });
    form.DropDown("Augmented", options.augmented, { "aug", "+" });
    form.DropDown("Major seventh", options.majorSeventh, { "maj7", "ma7" });
    form.OnOK([&](CUndoManager* undo) { KeepAsDefault(undo, SongDefault::ChordNameStyles, song); });
    form.EditLive([&](CUndoManager* undo) {
        song.SetChordNameDisplayOptions(undo, options);
        FormatChordNames(undo, song);
    });
}

// ---------------------------------------------------------------------------------------------

static const CCommands commands = {
    { .name = "TranscribeChordNames",
      .text = "Transcribe &chord names...",
      .letters = "qtc",
      .status = "Write the names of the chords above the music",
      .run = TranscribeChordNames },
    { .name = "RemoveChordNames",
      .text = "Re&move chord names",
      .letters = "qrc",
      .status = "Remove the names of all chords",
      .run = RemoveChordNames },
    { .name = "ChordNameStyles",
      .text = "Chord name &display styles...",
      .status = "Choose how diminished, augmented and other chords are written",
      .run = AskForChordNameStyles },
};
