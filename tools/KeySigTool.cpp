#include "engine/layout/FillSystem.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/notation/KeySig.h"
#include "engine/notation/Measure.h"
#include "engine/notation/Score.h"
#include "platform/graphics/QtDC.h"
#include "platform/ui/MessageBox.h"
#include "tools/frame/Tool.h"
#include "view/SongForm.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>
#include <QSlider>

// The key signature tool. A click, or Enter on a selected key signature, asks for the key and how far it
// holds.

namespace {

class CKeySigTool : public CTool
{
public:
    CKeySigTool()
        : CTool({ .name = "&Key Signature",
                  .command = "KeySignatures",
                  .palette = Palette::KeySignatures,
                  .picks = { &NE::CKeySig::Class },
                  .menu = { "ChangeKeySignature", "-", "ShowConcertPitches",
                            "ShowTransposedPitches", "-", "DeleteSelection" },
                  .menuTitle = "&KeySig" })
    {
    }

    bool Add(const CPlace& place) override;
    void EditSelection() override;
    void DeleteSelection() override { DeleteFromFirstToLast(); }

private:
    bool Ask(NE::CTrack& shown, int first, int last, bool allStaves);

    bool m_isMinor = false; // in the name alone
    bool m_allStaves = true;
};

const CToolEntry entry([] { return std::make_unique<CKeySigTool>(); });

const CCommands commands = {
    { .name = "ChangeKeySignature",
      .text = "&Change key signature",
      .gesture = "Shift+Enter",
      .picture = "#76,8,12 #76,15,17 #76,22,9",
      .tip = "Change key signature",
      .run = &CKeySigTool::EditSelection },
};

const CPalette palette(Palette::KeySignatures,
                       { "ChangeKeySignature", "ShowConcertPitches", "ShowTransposedPitches" });

// -- The dialog -------------------------------------------------------------------------------

// From seven flats to seven sharps.
void AddKeyField(CForm& form, int& fifths, const bool& isMinor, NE::ClefCode clef)
{
    constexpr int Height = 90, FontSize = 240, Most = 7, Width = 200;
    form.Picture(Height, [&fifths, clef](QPainter& painter, const QRect& room) {
        const auto dc = PaintingDC(painter, painter.device()->logicalDpiY());
        NE::DrawKeySignatureInRect(*dc, NE::CKeyDef::FromFifths(fifths), clef, FontSize,
                                   FromQt(room));
    });
    auto* name = new QLabel;
    QFont bold = name->font();
    bold.setBold(true);
    bold.setPointSizeF(bold.pointSizeF() * 1.2);
    name->setFont(bold);
    name->setAlignment(Qt::AlignCenter);
    form.Widget("", name);

    auto* slider = new QSlider(Qt::Horizontal);
    slider->setAccessibleName("Key");
    slider->setRange(-Most, Most);
    slider->setTickPosition(QSlider::TicksBelow);
    slider->setPageStep(1);
    slider->setMinimumWidth(Width);
    slider->setValue(fifths);
    auto* row = new QWidget;
    auto* layout = new QHBoxLayout(row);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(new QLabel("7 flats"));
    layout->addWidget(slider, 1);
    layout->addWidget(new QLabel("7 sharps"));
    form.Widget("", row);

    const auto showName = [=, &fifths, &isMinor] {
        name->setText(QString::fromStdString(GetKeyName(fifths, isMinor)));
    };
    showName();
    form.OnChange(showName);
    QObject::connect(slider, &QSlider::valueChanged, row, [&form, &fifths](int value) {
        fifths = value;
        form.Changed();
    });
}

// ---------------------------------------------------------------------------------------------

// For all staves the key is the sounding one, which each writes in its own way.
NE::CKeyDef ToConcert(const NE::CKeyDef& written, const NE::CTrack& track)
{
    NE::CKeyDef concert = written;
    concert.Transpose(track.GetTransposition());
    return concert;
}

bool CKeySigTool::Ask(NE::CTrack& shown, int first, int last, bool allStaves)
{
    NE::CSong& song = *GetView()->GetSong();
    const bool concert = !GetView()->GetScore()->ShowsTransposedPitches();
    const NE::CMeasureStart start = shown.GetMeasureStart(first);
    int fifths = (concert ? start.GetConcertKey() : start.GetWrittenKey()).GetFifths();
    bool naturals = start.showsKey;
    CSongForm form(song, "Key Signature");
    AddKeyField(form, fifths, m_isMinor, start.clef);
    form.Choice("Mode", m_isMinor, { "Major", "Minor" });
    form.Measures("Measures", first, last);
    form.Check("Apply key signature to all staves", allStaves);
    form.Check("Show naturals of the former key", naturals);
    if (!form.Ask())
        return false;
    m_allStaves = allStaves;
    const NE::CKeyDef key = NE::CKeyDef::FromFifths(fifths);
    naturals |= !key.accidentalCount;
    const bool done = Edit("Set Key Signature", [&](CUndoManager* undo) {
        if (!allStaves)
            return shown.SetKeySignatureForMeasures(undo, first, last, key, concert, naturals);
        const NE::CKeyDef sounding = concert ? key : ToConcert(key, shown);
        for (NE::CTrack* track : song.GetTracks())
            track->SetKeySignatureForMeasures(undo, first, last, sounding, true, naturals);
    });
    NE::CScore& score = *GetView()->GetScore();
    const NE::CMeasure* measure = score.FindMeasure(&shown, FindDrawnMeasure(score, first));
    if (done && measure && measure->FindKeySigCell())
        Select({ measure->FindKeySigCell() });
    return done;
}

bool CKeySigTool::Add(const CPlace& place)
{
    const auto& region = place.view.GetRegion().Get();
    const int last = region ? region.GetLastMeasure()
                            : place.view.GetSong()->GetConductor()->GetMeasureCount() - 1;
    return Ask(place.track, place.location.measure, std::max(last, place.location.measure),
               m_allStaves);
}

void CKeySigTool::EditSelection()
{
    const auto& region = GetView()->GetRegion().Get();
    if (IsAddMode() && region) {
        Ask(*region.firstTrack, region.from.measure, region.GetLastMeasure(),
            region.firstTrack != region.lastTrack);
        return;
    }
    auto* key = As<NE::CKeySig>(GetSelection().GetFirstSelected());
    if (!key) {
        AfxMessageBox(IsAddMode()
                          ? "Click location in score where you wish to insert key signature."
                          : "Select key signature in score to change it.");
        return;
    }
    Ask(*key->GetTrack(), key->GetFirstMeasure(),
        key->GetKeyRangeEnd(!GetView()->GetScore()->ShowsTransposedPitches()), m_allStaves);
}

}
