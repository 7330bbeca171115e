#include "engine/model/conductor/Conductor.h"
#include "engine/model/conductor/PickupBeatsOptions.h"
#include "engine/notation/Barline.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ConvertSelection.h"
#include "engine/notation/Score.h"
#include "platform/ui/Command.h"
#include "settings/Settings.h"
#include "settings/SongDefaults.h"
#include "view/Program.h"
#include "view/ScoreEdit.h"
#include "view/SongForm.h"
#include "view/player/Player.h"

#include <QPainter>

// What one sets before one plays or practises, and the dialogs that ask for it.

static CPlayer& Player() { return GetProgram()->GetPlayer(); }

// -- The loop ---------------------------------------------------------------------------------

static std::string ListPercents(const CPracticeLoop& loop)
{
    constexpr int Listed = 8;
    std::string text = loop.times == 1 ? "It plays once, at " : "The loops play at ";
    for (int i = 0; i < std::min(loop.times, Listed); ++i)
        text += (i == 0                              ? ""
                 : i == loop.times - 1 && i < Listed ? " and "
                                                     : ", ") +
                std::to_string(loop.GetPercent(i));
    return text + (loop.times > Listed ? " ... " + std::to_string(loop.lastPercent) : "") + " %.";
}

// A place that is given by its mark, where one stands there.
static void AddMarks(CForm& form, const std::vector<CMarkPlace>& marks, NE::CLocation& place)
{
    CForm::Texts names{ "-" };
    for (const CMarkPlace& mark : marks)
        names.push_back(mark.name);
    CFormVariable<int> choice;
    choice.get = [&marks, &place] {
        const auto found = std::find_if(marks.begin(), marks.end(), [&](const CMarkPlace& mark) {
            return mark.place == place;
        });
        return found == marks.end() ? 0 : int(found - marks.begin()) + 1;
    };
    choice.set = [&marks, &place](int i) {
        if (i > 0)
            place = marks[std::size_t(i) - 1].place;
    };
    choice.Remember(place);
    if (!marks.empty())
        form.Beside().DropDown("mark", choice, names);
}

// A drag that begins at a barline selects barlines: what lies between them is meant.
static std::vector<int> FindMeasuresAtBarlines(const CBVView& view)
{
    std::vector<int> measures;
    for (const NE::CBarline* barline : view.GetScore()->GetSelection().Collect<NE::CBarline>())
        measures.push_back(barline->GetLocation().measure + (barline->IsAtMeasureEnd() ? 1 : 0));
    std::sort(measures.begin(), measures.end());
    return measures;
}

static void SetUpPractice(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    CPracticeLoop loop = view.practice;
    NE::CLocation from = loop.GetFrom(song);
    std::optional<NE::CLocation> until = loop.GetTo(song);
    if (const CRangeSelection::Region& region = view.GetRegion().Get()) {
        from = region.from;
        until = region.to;
    } else if (const auto chords = NE::GetSelectedChords(view.GetScore()->GetSelection(), true);
               chords.size() > 1) { // dragged over, with rests
        from = chords[0]->GetLocation();
        until = chords[0]->GetEndLocation();
        for (const NE::CChord* chord : chords) {
            from = std::min(from, chord->GetLocation());
            until = std::max(*until, chord->GetEndLocation());
        }
    } else if (const auto measures = FindMeasuresAtBarlines(view); measures.size() > 1) {
        from = NE::CLocation(measures.front());
        until = NE::CLocation(measures.back());
    } else if (from == NE::CLocation() && !until) { // none was chosen yet
        from = NE::CLocation(view.GetPlaybackStart().measure);
    }
    const NE::CLocation end = song.GetConductor()->GetEndLocation();
    NE::CLocation to = std::min(until.value_or(end), end);
    bool toEnd = to == end;
    if (toEnd)
        to = NE::CLocation(end.measure);
    NE::CPickupBeatsOptions::Values pickup = song.GetPickupBeatsOptions().Get();
    bool start = false;

    CSongForm form(song, "Practice Setup");
    const std::vector<CMarkPlace> marks = FindRehearsalMarks(song);
    form.Place("From", from);
    AddMarks(form, marks, from);
    form.Place("To the beginning of", to);
    AddMarks(form, marks, to);
    form.Check("To the end of the song", toEnd);
    form.OnChange([&, shown = to]() mutable {
        if (std::exchange(shown, to) != to) { // who types a place means it
            toEnd = false;
            form.Changed();
        }
    });
    form.Gap();
    const auto number = [&](const char* label, int& value, const CIntSetting& setting,
                            const char* unit) {
        form.Number(label, value, { double(setting.least), double(setting.greatest), unit });
    };
    number("Times", loop.times, Setting::RepeatCount, "");
    const CNumberRange percent{ CPlayer::SlowestPercent, CPlayer::FastestPercent, "%" };
    form.Number("Tempo", loop.firstPercent, percent);
    form.Beside().Number("to", loop.lastPercent, percent);
    form.Note([&] { return ListPercents(loop); });
    form.Gap();
    number("Wait before the first", loop.pauseBefore, Setting::InitialPause, "s");
    number("Wait between loops", loop.pauseBetween, Setting::PauseBetweenLoops, "s");
    form.Number("Count in", pickup.practiceCountInMeasures, { 0, 99, "measures" });
    form.Require([&] { return toEnd || from < to; }, "The loop must end after its beginning.");
    form.EndButton("Start practice", start, CForm::MainButton);
    if (!form.Ask())
        return;
    loop.SetRange(song, from, toEnd ? std::nullopt : std::optional(to));
    view.practice = loop;
    Setting::RepeatCount.Set(loop.times);
    Setting::InitialPause.Set(loop.pauseBefore);
    Setting::PauseBetweenLoops.Set(loop.pauseBetween);
    Setting::StartTempoPercent.Set(loop.firstPercent);
    Setting::StartEndPercent.Set(loop.lastPercent);
    view.InvalidateScore(); // which marks the loop lies between
    if (pickup != song.GetPickupBeatsOptions().Get())
        view.Edit("Practice Setup", [&](CUndoManager* undo) {
            song.GetPickupBeatsOptions().SetOptions(undo, pickup);
        });
    if (start)
        Player().Practise(view);
}

// From one mark to the next one. Without a mark it begins or ends with the song.
static void LoopAtMark(CBVView& view, bool next)
{
    std::vector<NE::CLocation> marks;
    for (const CMarkPlace& mark : FindRehearsalMarks(*view.GetSong()))
        marks.push_back(mark.place);
    const NE::CLocation former = view.practice.GetFrom(*view.GetSong());
    auto begin = next ? std::upper_bound(marks.begin(), marks.end(), former)
                      : std::lower_bound(marks.begin(), marks.end(), former);
    auto end = next && begin != marks.end() ? begin + 1 : begin;
    const bool fromMark = next ? begin != marks.end() : begin != marks.begin();
    const NE::CLocation from = !fromMark ? NE::CLocation() : next ? *begin : *(begin - 1);
    view.practice.SetRange(*view.GetSong(), from,
                           end != marks.end() ? std::optional(*end) : std::nullopt);
    view.InvalidateScore();
    view.GoToLocation(from);
}

// -- Counting in, page turns, colours ---------------------------------------------------------

static void AskForPickup(CBVView& view)
{
    NE::CSong& song = *view.GetSong();
    NE::CPickupBeatsOptions::Values pickup = song.GetPickupBeatsOptions().Get();
    bool recordingOnly = !pickup.forPlaybackToo;
    CSongForm form(song, "Pickup Beats");
    form.Number("Count", pickup.countInMeasures,
                { 0, 99, "full measures before the starting measure" });
    form.Check("Play pickup only for recording, not playback", recordingOnly);
    form.Check("Play the pickup beats even if the metronome is silent thereafter",
               pickup.evenWithoutMetronome);
    form.Edit([&](CUndoManager* undo) {
        pickup.forPlaybackToo = !recordingOnly;
        song.GetPickupBeatsOptions().SetOptions(undo, pickup);
        KeepAsDefault(undo, SongDefault::PickupBeats, song);
    });
}

static void AskForPageTurn(CBVView& view)
{
    constexpr double Quarter = 480;
    NE::CSong& song = *view.GetSong();
    const int before = song.GetPageTurnAnticipation();
    double quarters = (before ? before : Setting::ProposedPageTurnAnticipation.Get()) / Quarter;
    CSongForm form(song, "Page Turn Anticipation");
    form.Number("Turn the page early by", quarters, { 0, 16, "quarter notes", 2 });
    if (before == 0) // what the field shows is a proposal
        form.Note([] { return "So far it turns when the music gets there."; });
    if (!form.Ask())
        return;
    const int ticks = int(quarters * Quarter);
    if (ticks == before)
        return KeepAsDefault(nullptr, SongDefault::PageTurns, song);
    view.Edit("Page Turn Anticipation", [&](CUndoManager* undo) {
        song.SetPageTurnAnticipation(undo, ticks);
        KeepAsDefault(undo, SongDefault::PageTurns, song);
    });
}

// Colours are 0x00BBGGRR; what does not light up is black, and there is no line without a colour.
struct CHighlightSample
{
    int note, lyric, chordName;
    std::optional<int> line;
};

// Four notes with their words, of which the second one sounds.
static void DrawSample(QPainter& painter, const QRect& rect, const CHighlightSample& lit)
{
    constexpr int Space = 7, Step = 56, Sounding = 1;
    const char* const words[] = { "Sing", "a", "new", "song" };
    const auto colour = [](int bgr) {
        return QColor(bgr & 0xFF, bgr >> 8 & 0xFF, bgr >> 16 & 0xFF);
    };
    const int left = rect.center().x() - 2 * Step, top = rect.center().y() - 2 * Space;
    const auto write = [&](int x, int y, const char* text, int bgr) {
        painter.setPen(colour(bgr));
        painter.drawText(QRect(x - Step / 2, y, Step, 3 * Space), Qt::AlignCenter, text);
    };
    for (int line = 0; line < 5; ++line)
        painter.fillRect(left, top + line * Space, 4 * Step, 1, Qt::black);
    painter.setRenderHint(QPainter::Antialiasing);
    for (int i = 0; i < 4; ++i) {
        const bool sounds = i == Sounding;
        const int x = left + Step / 2 + i * Step;
        const QPointF head(x, top + (8 - i) * Space / 2.0 + 0.5);
        painter.setPen(colour(sounds ? lit.note : 0));
        painter.setBrush(painter.pen().color());
        painter.drawEllipse(head, 4.5, 3);
        painter.drawLine(head + QPointF(4.5, 0), head + QPointF(4.5, -3.5 * Space));
        write(x, top + 5 * Space, words[i], sounds ? lit.lyric : 0);
        if (sounds)
            write(x, top - 4 * Space, "Dm", lit.chordName);
        if (sounds && lit.line)
            painter.fillRect(x - 12, top - Space, 2, 6 * Space, colour(*lit.line));
    }
}

static void AskForHighlighting(CBVView& view)
{
    bool notes = Setting::HighlightActiveNotes, cursor = Setting::ShowVerticalCursor,
         lyrics = Setting::HighlightLyrics, chordNames = Setting::HighlightChordNames;
    int noteColour = Setting::PlaybackNoteColor, cursorColour = Setting::PlaybackCursorColor,
        lyricColour = Setting::PlaybackLyricsColor;
    double lead = Setting::TickLyricsAnticipation / 480.0;
    CForm form("Playback Highlighting");
    form.Check("Light up notes as they sound", notes);
    form.Colour("Colour of notes", noteColour).EnabledIf([&] { return notes; });
    form.Check("Show a line where the music is", cursor);
    form.Colour("Colour of the line", cursorColour).EnabledIf([&] { return cursor; });
    form.Check("Light up lyrics", lyrics);
    form.Check("Light up chord names", chordNames);
    form.Colour("Colour of words", lyricColour).EnabledIf([&] { return lyrics || chordNames; });
    form.Number("Lyrics light up early by", lead, { 0, 16, "quarter notes", 2 }).EnabledIf([&] {
        return lyrics;
    });
    form.Picture(100, [&](QPainter& painter, const QRect& rect) {
        DrawSample(painter, rect,
                   { notes ? noteColour : 0, lyrics ? lyricColour : 0, chordNames ? lyricColour : 0,
                     cursor ? std::optional(cursorColour) : std::nullopt });
    });
    if (!form.Ask())
        return;
    Setting::HighlightActiveNotes.Set(notes);
    Setting::ShowVerticalCursor.Set(cursor);
    Setting::HighlightLyrics.Set(lyrics);
    Setting::HighlightChordNames.Set(chordNames);
    Setting::PlaybackNoteColor.Set(noteColour);
    Setting::PlaybackCursorColor.Set(cursorColour);
    Setting::PlaybackLyricsColor.Set(lyricColour);
    Setting::TickLyricsAnticipation.Set(int(lead * 480));
    ApplyPlaybackColours();
    view.InvalidateScore();
}

static const CCommands commands = {
    { .name = "PracticeSetup",
      .text = "Prac&tice setup...",
      .letters = "qpra",
      .status = "Choose what to repeat, how often and how fast",
      .run = SetUpPractice },
    { .name = "StartPractice",
      .text = "Start pra&ctice",
      .keys = "Ctrl+Space",
      .status = "Repeat what the practice setup says; Space ends it",
      .run = [](CBVView& view) { Player().Practise(view); } },
    { .name = "StartPractice", .keys = "Alt+Space" }, // many desktops keep it for themselves
    { .name = "PracticeLoopAtPreviousMark",
      .text = "Set practice loop at pre&vious rehearsal mark",
      .letters = "qppr",
      .status = "Practise from the rehearsal mark before",
      .run = [](CBVView& view) { LoopAtMark(view, false); } },
    { .name = "PracticeLoopAtNextMark",
      .text = "Set practice loop at ne&xt rehearsal mark",
      .letters = "qpnr",
      .status = "Practise from the next rehearsal mark",
      .run = [](CBVView& view) { LoopAtMark(view, true); } },
    { .name = "AnticipatePageTurns",
      .text = "&Anticipate page turns...",
      .status = "Let pages turn before their last note",
      .run = AskForPageTurn },
    { .name = "PickupBeats",
      .text = "Pic&kup beats...",
      .status = "Choose how many measures are counted in",
      .run = AskForPickup },
    { .name = "PlaybackHighlighting",
      .text = "Playback &highlighting options...",
      .status = "Choose what lights up while the song plays",
      .run = AskForHighlighting },
};
