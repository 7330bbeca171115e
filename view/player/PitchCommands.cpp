#include "view/player/PitchCommands.h"

#include "engine/model/values/Utility.h"
#include "platform/core/Messages.h"
#include "platform/ui/Command.h"
#include "platform/ui/Form.h"
#include "settings/Settings.h"
#include "view/Program.h"
#include "view/player/Player.h"

#include <QApplication>

struct CPitchCommand
{
    int pitch;
    const char* command;
};
static constexpr CPitchCommand PitchCommands[] = {
    { 61, "DecreaseVolume" },
    { 62, "ResetVolume" },
    { 63, "IncreaseVolume" },
    { 66, "StartOrEndPlayback" },
    { 68, "MoveToStart" },
    { 70, "FastForward" },
    { 73, "DecreaseTempo" },
    { 74, "ResetTempo" },
    { 75, "IncreaseTempo" },
    { 78, "StartPractice" },
    { 80, "PracticeLoopAtPreviousMark" },
    { 82, "PracticeLoopAtNextMark" },
};

static void RunPitchCommand(int pitch)
{
    CMainWindow* frame = GetProgram()->GetMainWindow();
    if (!frame || QApplication::activeModalWidget())
        return;
    for (const CPitchCommand& row : PitchCommands) {
        if (row.pitch == pitch)
            frame->SendCommand(row.command);
    }
}

void ApplyPitchCommands(NE::CMidiSystem& midi)
{
    midi.SetKeyCommands(
        { Setting::EnablePitchToCommand, Setting::PitchToCommandTriggerKey, RunPitchCommand });
}

static std::string ListCommands()
{
    std::string text = "Hold that key down, and press:\n";
    for (const CPitchCommand& row : PitchCommands)
        text +=
            '\n' + NE::FormatPitchName(row.pitch) + "   " + FindCommand(row.command)->GetTitle();
    return text;
}

static void SetUpPitchToCommand()
{
    bool enabled = Setting::EnablePitchToCommand;
    int trigger = Setting::PitchToCommandTriggerKey;
    CForm form("Pitch-to-Command");
    form.Check("Give commands from the keys of the instrument", enabled);
    CForm::Texts keys;
    for (int pitch = 0; pitch < 128; ++pitch)
        keys.push_back(NE::FormatPitchName(pitch, true));
    form.DropDown("Key to hold down", trigger, keys)
        .EnabledIf([&] { return enabled; })
        .Tip("Or press that key on the instrument now");
    form.Note(ListCommands);

    // Meanwhile keys are no commands: the one that is pressed is chosen.
    NE::CMidiSystem& midi = GetProgram()->GetPlayer().GetMidi();
    midi.SetKeyCommands({});
    const WindowHandle window = RegisterWindow([&](unsigned, std::intptr_t pitch, std::intptr_t) {
        trigger = int(pitch);
        form.Changed();
        return std::intptr_t{ 0 };
    });
    midi.SetInput([window](std::uint32_t message) {
        constexpr std::uint32_t NoteOn = 0x90;
        if ((message & 0xF0) == NoteOn && (message >> 16 & 0x7F))
            PostMessage(window, 0, message >> 8 & 0x7F);
    });
    const bool answered = form.Ask();
    midi.SetInput({});
    UnregisterWindow(window);
    if (answered) {
        Setting::EnablePitchToCommand.Set(enabled);
        Setting::PitchToCommandTriggerKey.Set(trigger);
    }
    ApplyPitchCommands(midi);
}

static const CCommands commands = {
    { .name = "EnablePitchToCommand",
      .text = "Enable &pitch-to-command",
      .letters = "qpc",
      .status = "Let keys of the instrument start and stop the music, or change its tempo",
      .run =
          [] {
              Setting::EnablePitchToCommand.Set(!Setting::EnablePitchToCommand);
              ApplyPitchCommands(GetProgram()->GetPlayer().GetMidi());
          },
      .enabled = NotWhilePlaying,
      .checked = [] { return int(Setting::EnablePitchToCommand); } },
    { .name = "SetUpPitchToCommand",
      .text = "Set up pitch-to-c&ommand...",
      .status = "Choose the key that turns other keys into commands",
      .run = SetUpPitchToCommand,
      .enabled = NotWhilePlaying },
};
