// The graph of the tempo, over the top staff of each system.
#include "engine/layout/Page.h"
#include "engine/layout/Staff.h"
#include "engine/layout/System.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/Song.h"
#include "engine/model/events/EventTempo.h"
#include "settings/Settings.h"
#include "settings/SongDefaults.h"
#include "view/BVView.h"
#include "view/SongForm.h"

#include <QPainter>

static bool s_isShown = false; // until the program ends

void CBVView::PaintGraph(QPainter& painter) const
{
    if (!s_isShown || !GetCurrentPage())
        return;
    painter.save();
    painter.scale(1 / devicePixelRatioF(), 1 / devicePixelRatioF());
    for (const auto& system : GetCurrentPage()->GetSystems()) {
        if (const NE::CStaff* top = system->GetFirstVisibleStaff())
            top->DrawContinuousGraph(*CreateNotateDC(&painter), NE::CEventTempo::Class);
    }
    painter.restore();
}

static void AskForTempoGraphRange(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    NE::CSong::Range shown = song.GetTempoGraphRange();
    CSongForm form(song, "Tempo Graph Range", "Set Tempo Graph Range");
    const auto tempo = [&](const char* label, int& value, const CIntSetting& usual) {
        form.Number(label, value,
                    { double(usual.least), double(usual.greatest), "quarter notes a minute" });
    };
    tempo("Lowest tempo", shown.first, Setting::TempoGraphMin);
    tempo("Highest tempo", shown.last, Setting::TempoGraphMax);
    form.Note([] { return std::string("Tempos beyond these run along the edge of the graph."); });
    form.Require([&] { return shown.first < shown.last; },
                 "The lowest tempo must be lower than the highest one.");
    form.OnOK([&](CUndoManager* undo) { KeepAsDefault(undo, SongDefault::TempoGraph, song); });
    form.EditLive([&](CUndoManager* undo) {
        if (shown.first < shown.last) // not yet, while the user is typing
            song.SetTempoGraphRange(undo, shown.first, shown.last);
    });
}

static const CCommands commands = {
    { .name = "ShowGraph",
      .text = "Show &graph",
      .letters = "qsg",
      .picture = "-5,4,5,25 -5,25,30,25 -8,19,14,12 -14,12,20,16 -20,16,29,7",
      .status = "Show how the tempo changes, as a line over the music",
      .run = AlsoWhilePlaying([](CBVView& view) {
          s_isShown = !s_isShown;
          view.viewport()->update();
      }),
      .checked = [] { return int(s_isShown); } },
    { .name = "TempoGraphRange",
      .text = "Set &tempo graph range...",
      .status = "Choose which tempos the graph shows",
      .run = AskForTempoGraphRange },
};
