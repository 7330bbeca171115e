#include "engine/transcribe/ImportMidi.h"

#include "engine/model/Conductor.h"
#include "engine/model/Error.h"
#include "engine/model/EventChordName.h"
#include "engine/model/EventInstrumentSoundChange.h"
#include "engine/model/EventKeySig.h"
#include "engine/model/EventLyric.h"
#include "engine/model/EventMarker.h"
#include "engine/model/EventNote.h"
#include "engine/model/EventPassThrough.h"
#include "engine/model/EventStream.h"
#include "engine/model/EventTempo.h"
#include "engine/model/Song.h"
#include "engine/model/Track.h"
#include "engine/model/TrackList.h"
#include "engine/model/Utility.h"
#include "engine/playback/RecordingContext.h"
#include "engine/transcribe/MidiFile.h"
#include "platform/core/Encoding.h"

#include <algorithm>
#include <array>
#include <memory>
#include <set>

namespace NE {

namespace {

constexpr int Sharps = 1;
constexpr int Flats = 4;
constexpr int DrumChannel = 9;

// More than any piece of music has, and few enough that a file of some bytes cannot take all memory:
// each track has a place for each measure.
constexpr std::int64_t MostMeasures = 32000;
constexpr std::int64_t MostTrackMeasures = 20000000;

// The suffixes of chord types 0 to 34 as keyboards write them into their files.
constexpr const char* ChordSuffixes[] = {
    "",      "6",       "Maj7",  "Maj7(#11)", "9",     "Maj7(9)", "6(9)",  "aug",      "m",
    "m6",    "m7",      "m7b5",  "m9",        "m7(9)", "m7(11)",  "mMaj7", "mMaj7(9)", "dim",
    "dim7",  "7",       "7sus4", "7b5",       "7(9)",  "7(#11)",  "7(13)", "7(b9)",    "7(b13)",
    "7(#9)", "Maj7aug", "7aug",  "1+8",       "1+5",   "sus4",    "1+2+5", "(N.C.)",
};
constexpr int NoChord = 34;

std::string GetXFChordText(int root, int type)
{
    static constexpr const char* accidentals[] = { "bbb", "bb", "b", "", "#", "x", "###" };
    if (type == NoChord)
        return ChordSuffixes[NoChord];
    const int accidental = root >> 4;
    std::string text(1, " CDEFGAB"[root % 8]);
    if (accidental < 7)
        text += accidentals[accidental];
    return text + ChordSuffixes[type < NoChord ? type : 0];
}

// The text between the n-th colon and the next; empty when there are fewer.
std::string GetColonField(const std::string& text, int n)
{
    std::size_t start = 0;
    for (; n > 0; --n) {
        const std::size_t colon = text.find(':', start);
        if (colon == std::string::npos)
            return {};
        start = colon + 1;
    }
    return text.substr(start, text.find(':', start) - start);
}

std::string TrimmedRight(const std::string& text)
{
    return text.substr(0, text.find_last_not_of(" \t\r\n") + 1);
}

bool BeginsWith(const std::string& text, const char* start) { return text.rfind(start, 0) == 0; }

class CImportMidiFile : public CMidiFile
{
public:
    CImportMidiFile(const std::vector<std::uint8_t>& file, CSong& song, bool karaoke);

    void Import();
    void SetUpInstrument(CTrack& track, CMidiDeviceConfig* configuration) const;
    bool IsKaraoke() const { return m_karaoke; }

protected:
    int ReadByte() override;
    void OnHeader(int format, int trackCount, int ticksPerQuarter) override;
    void OnHeaderSMPTE(int format, int trackCount, int framesPerSecond, int ticksPerFrame) override;
    void OnTrackStart() override;
    void OnChannelMessage(int status, int data1, int data2) override;
    void OnSysEx(const Data& message) override;
    void OnSequencerSpecific(const Data& data, bool& handled, bool& conductor) override;
    void OnText(int type, const std::string& bytes) override;
    void OnTimeSignature(int numerator, int denominatorPower, int, int) override;
    void OnTempo(int microsecondsPerQuarter) override;
    void OnKeySignature(int accidentals, bool minor) override;
    void OnOtherMetaEvent(int type, const Data& data, bool conductor) override;

private:
    struct Text
    {
        int tick;
        std::string text;
    };
    // One track of the song while it is filled.
    struct Part
    {
        CTrack* track = nullptr;
        std::unique_ptr<CRecordingContext> context;
        int namingProgram = 0;   // names a track that the file leaves nameless
        std::vector<Text> texts; // that may be words to sing or remarks
    };

    Part& AddPart(int channel);
    Part& PartOfChannel(int channel);
    void SetFormat(int format);
    void NameTrack(const std::string& name);
    void AddLyricOrHeader(int type, const std::string& text);
    void KeepMetaEvent(CTrack& track, int type, Data data);
    void EndMeasuresAt(int tick);
    void AppendMeasures(std::int64_t count, bool finalBarline);
    void SortOutTexts(Part& part);
    void FinishPart(Part& part);
    void MoveTextsToSong(CTrack& track);
    void NoteProgram(int channel, int program);

    const std::vector<std::uint8_t>& m_file;
    std::size_t m_position = 0;
    CSong& m_song;
    CConductor& m_conductor;
    bool m_karaoke;

    bool m_oneTrackPerChannel = false; // format 0
    std::vector<std::unique_ptr<Part>> m_parts;
    std::array<Part*, 16> m_channels = {}; // of the present track, or of the whole file
    std::array<int, 16> m_programs;        // the first of each channel, -1: none
    Part* m_current = nullptr;             // null: what comes goes to the conductor
    Part* m_lyrics = nullptr;              // format 0 only
    bool m_hasKey = false;

    CMeterDef m_meter = CommonTime;
    std::int64_t m_measuredUpTo = 0;
    std::int64_t m_measureCount = 0;
};

CImportMidiFile::CImportMidiFile(const std::vector<std::uint8_t>& file, CSong& song, bool karaoke)
    : m_file(file), m_song(song), m_conductor(*song.GetConductor()), m_karaoke(karaoke)
{
    m_conductor.ResetEvents(nullptr, false, true, true);
    m_programs.fill(-1);
}

void CImportMidiFile::Import()
{
    ReadHeader();
    while (ReadTrack()) {
    }
    for (auto& part : m_parts)
        FinishPart(*part);
}

int CImportMidiFile::ReadByte() { return m_position < m_file.size() ? m_file[m_position++] : -1; }

void CImportMidiFile::SetFormat(int format)
{
    m_oneTrackPerChannel = format == 0;
    if (m_oneTrackPerChannel) {
        m_lyrics = &AddPart(InstrumentSettings::AutomaticChannel);
        m_lyrics->track->SetName(nullptr, "Lyrics");
        m_lyrics->track->SetShortName(nullptr, "Lyrics");
    }
}

void CImportMidiFile::OnHeader(int format, int, int) { SetFormat(format); }

// Time code tells real time, not beats: its ticks are taken as 480 to the quarter note.
void CImportMidiFile::OnHeaderSMPTE(int format, int, int, int) { SetFormat(format); }

void CImportMidiFile::OnTrackStart()
{
    if (m_oneTrackPerChannel)
        return;
    m_current = &AddPart(InstrumentSettings::AutomaticChannel);
    m_channels = {};
}

CImportMidiFile::Part& CImportMidiFile::AddPart(int channel)
{
    auto part = std::make_unique<Part>();
    part->track =
        m_song.GetTracks().AddTrack(nullptr, true, m_song.GetTracks().GetLastTrack(), false);
    if (!part->track)
        ThrowNotationException();
    part->track->SetName(nullptr, {});
    part->track->SetMidiChannel(nullptr, channel);
    part->context = std::make_unique<CRecordingContext>(part->track);
    m_parts.push_back(std::move(part));
    return *m_parts.back();
}

// The track for what the file's present track, or in format 0 the whole file, plays on a channel. The
// first channel takes the track that is there; each further one gets its own, or it would sound with
// the first one's instrument.
CImportMidiFile::Part& CImportMidiFile::PartOfChannel(int channel)
{
    Part*& part = m_channels[static_cast<std::size_t>(channel)];
    if (part)
        return *part;
    if (!m_oneTrackPerChannel && m_current &&
        m_current->track->GetMidiChannel() == InstrumentSettings::AutomaticChannel) {
        part = m_current;
        part->track->SetMidiChannel(nullptr, channel);
        return *part;
    }
    const std::string name = m_current && !m_oneTrackPerChannel ? m_current->track->GetName() : "";
    part = &AddPart(channel);
    part->track->SetName(nullptr, name);
    return *part;
}

void CImportMidiFile::OnChannelMessage(int status, int data1, int data2)
{
    const int channel = status & 0x0F;
    m_current = &PartOfChannel(channel);
    if (status >> 4 == 0xC)
        NoteProgram(channel, data1);
    m_current->context->AddShortMessage(GetCurrentTime(), status, data1, data2);
}

// A program is a good name for every track that plays on its channel.
void CImportMidiFile::NoteProgram(int channel, int program)
{
    int& first = m_programs[static_cast<std::size_t>(channel)];
    if (first < 0)
        first = program;
    if (m_current->namingProgram == 0)
        m_current->namingProgram = program;
    for (auto& part : m_parts) {
        if (part->track->GetMidiChannel() == channel)
            part->namingProgram = program;
    }
}

void CImportMidiFile::OnSysEx(const Data& message)
{
    if (!m_current)
        m_current = &PartOfChannel(0);
    m_current->context->AddSysEx(GetCurrentTime(), message);
}

void CImportMidiFile::OnText(int type, const std::string& bytes)
{
    const std::string text = FromBytes(bytes);
    switch (type) {
    case 2: m_song.SetText(nullptr, SongText::Copyright, text); break;
    case 3:
    case 4: NameTrack(TrimmedRight(text)); break;
    case 6: new CEventMarker(nullptr, m_conductor.GetEventStream(), GetCurrentTime(), text); break;
    default: AddLyricOrHeader(type, text); break;
    }
}

// Of several names the shortest is the one that fits before a staff.
void CImportMidiFile::NameTrack(const std::string& name)
{
    if (!m_current || name.empty())
        return;
    const std::string& present = m_current->track->GetName();
    if (TrimmedRight(present).empty() || CharacterCount(name) < CharacterCount(present))
        m_current->track->SetName(nullptr, name);
}

void CImportMidiFile::AddLyricOrHeader(int type, const std::string& text)
{
    const bool atStart = GetCurrentTime() == 0;
    const bool header = atStart && BeginsWith(text, "XFhd");
    if (header || (atStart && BeginsWith(text, "XFln"))) {
        const int first = header ? CSong::HeaderText1 : CSong::LyricsHeaderText1;
        m_song.importedTexts[static_cast<std::size_t>(first)] = GetColonField(text, header ? 3 : 2);
        m_song.importedTexts[static_cast<std::size_t>(first) + 1] =
            GetColonField(text, header ? 4 : 6);
        const std::string bytes = ToBytes(text);
        CTrack& track = m_current ? *m_current->track : m_conductor;
        KeepMetaEvent(track, type, Data(bytes.begin(), bytes.end()));
        return;
    }
    if (atStart && text == "@KMIDI KARAOKE FILE")
        m_karaoke = true;
    if (m_karaoke && BeginsWith(text, "@"))
        return;
    Part* part = m_lyrics ? m_lyrics : m_current;
    if (!part)
        return;
    constexpr int plainText = 1;
    if (type == plainText && !m_karaoke)
        part->texts.push_back({ GetCurrentTime(), text });
    else
        part->context->AddLyric(GetCurrentTime(), text);
}

// Older karaoke files have their words as plain texts, without a mark; other programs write remarks
// and numbers of their own that way. Words come in numbers, and most of them differ. Remarks are kept
// for when the file is written again.
void CImportMidiFile::SortOutTexts(Part& part)
{
    constexpr std::size_t fewestWords = 12;
    std::set<std::string> different;
    for (const Text& text : part.texts)
        different.insert(text.text);
    const bool words = part.texts.size() >= fewestWords && different.size() * 3 > part.texts.size();
    for (Text& text : part.texts) {
        if (words)
            part.context->AddLyric(text.tick, text.text);
        else if (text.tick == 0 && !part.track->ContainsNotes())
            part.context->AddLyric(text.tick, text.text); // about the piece: see MoveTextsToSong
        else {
            const std::string bytes = ToBytes(text.text);
            new CEventPassThrough(nullptr, part.track->GetEventStream(), text.tick, 1,
                                  Data(bytes.begin(), bytes.end()));
        }
    }
}

void CImportMidiFile::OnSequencerSpecific(const Data& data, bool& handled, bool& conductor)
{
    static constexpr std::uint8_t keptOnConductor[] = { 0, 0, 0, 0x6A };
    static constexpr std::uint8_t xfChord[] = { 0x43, 0x7B, 0x01 };
    if (data.size() >= 4 && std::equal(keptOnConductor, keptOnConductor + 4, data.begin())) {
        handled = conductor = true;
    } else if (data.size() == 7 && std::equal(xfChord, xfChord + 3, data.begin())) {
        handled = true;
        new CEventChordName(nullptr, m_conductor.GetEventStream(), GetCurrentTime(),
                            GetXFChordText(data[3], data[4]));
    }
}

void CImportMidiFile::OnOtherMetaEvent(int type, const Data& data, bool conductor)
{
    KeepMetaEvent(conductor || !m_current ? m_conductor : *m_current->track, type, data);
}

void CImportMidiFile::KeepMetaEvent(CTrack& track, int type, Data data)
{
    new CEventPassThrough(nullptr, track.GetEventStream(), GetCurrentTime(), type, std::move(data));
}

void CImportMidiFile::OnTempo(int microsecondsPerQuarter)
{
    if (microsecondsPerQuarter > 0)
        new CEventTempo(nullptr, m_conductor.GetEventStream(), GetCurrentTime(),
                        microsecondsPerQuarter);
}

void CImportMidiFile::OnKeySignature(int accidentals, bool minor)
{
    if (accidentals < -7 || accidentals > 7)
        return;
    const CKeyDef key(std::abs(accidentals), accidentals > 0 ? Sharps : Flats);
    new CEventKeySig(nullptr, m_conductor.GetEventStream(), GetCurrentTime(), key);
    if (!m_hasKey)
        m_song.importedKey = { std::abs(accidentals), accidentals > 0 ? Sharps : Flats, !minor };
    m_hasKey = true;
}

void CImportMidiFile::OnTimeSignature(int numerator, int denominatorPower, int, int)
{
    // Beats shorter than a 128th and measures longer than a position can tell are no music.
    if (numerator < 1 || denominatorPower > 7)
        return;
    CMeterDef meter(numerator, 1 << denominatorPower);
    if (numerator * 1920 >> denominatorPower >= 30000)
        meter = CommonTime;
    EndMeasuresAt(GetCurrentTime());
    m_meter = meter;
}

// Whole measures in the present meter up to the tick: a change inside a measure takes effect at its
// start.
void CImportMidiFile::EndMeasuresAt(int tick)
{
    const std::int64_t count = (tick - m_measuredUpTo) / m_meter.GetMeasureLength();
    if (count > 0)
        AppendMeasures(count, false);
}

void CImportMidiFile::AppendMeasures(std::int64_t count, bool finalBarline)
{
    m_measureCount += count;
    if (m_measureCount > MostMeasures ||
        m_measureCount * static_cast<std::int64_t>(m_parts.size()) > MostTrackMeasures)
        RaiseMidiFileError(919, "This MIDI file is too long to be written as music");
    m_measuredUpTo += count * m_meter.GetMeasureLength();
    m_conductor.AppendMeasuresRaw(nullptr, m_meter, m_meter.GetBeamGroupingMeter(),
                                  static_cast<int>(m_measureCount), finalBarline);
}

void CImportMidiFile::FinishPart(Part& part)
{
    CTrack& track = *part.track;
    CEventStream& stream = *track.GetEventStream();
    stream.DeleteUnpairedNotes(nullptr);
    SortOutTexts(part);
    if (!stream.IsEmpty())
        MoveTextsToSong(track);
    if (stream.IsEmpty()) {
        m_song.GetTracks().DeleteTrack(nullptr, &track);
        part.track = nullptr;
        return;
    }

    // In files that never end a word, the hyphens between the syllables would be wrong everywhere.
    if (part.context->LyricsAreSyllables()) {
        for (auto* lyric = stream.GetFirstOf<CEventLyric>(); lyric;) {
            auto* next = lyric->GetNextOf<CEventLyric>();
            const std::string& text = lyric->GetText();
            if (text.size() > 1 && text.back() == '-') {
                new CEventLyric(nullptr, &stream, lyric->GetTick(),
                                text.substr(0, text.size() - 1));
                lyric->Delete(nullptr);
            }
            lyric = next;
        }
    }

    const std::int64_t last = stream.GetLast()->GetTick();
    if (last > m_measuredUpTo)
        AppendMeasures((last - m_measuredUpTo - 1) / m_meter.GetMeasureLength() + 1, true);

    if (TrimmedRight(track.GetName()).empty()) {
        const ProgramNames names = track.GetMidiChannel() == DrumChannel
                                       ? ProgramNames{ "Drums", "Drums" }
                                       : GetGMProgramNames(part.namingProgram);
        track.SetName(nullptr, names.longName);
        track.SetShortName(nullptr, names.shortName);
    } else {
        track.SetShortName(nullptr, track.GetName());
    }
}

// Texts at the very start are what the file says about itself, not words to sing: they are kept with
// the song instead of under a staff. So is the name of a track that has no notes.
void CImportMidiFile::MoveTextsToSong(CTrack& track)
{
    CEventStream& stream = *track.GetEventStream();
    std::string text = m_song.GetText(SongText::OtherInformation);
    const auto append = [&](const std::string& line) {
        if (!line.empty())
            text += (text.empty() ? "" : "\n") + line;
    };
    const bool hasNotes = track.ContainsNotes();
    if (!hasNotes)
        append(TrimmedRight(track.GetName()));
    std::vector<CEventLyric*> lyrics;
    for (auto* lyric = stream.GetFirstOf<CEventLyric>(); lyric;
         lyric = lyric->GetNextOf<CEventLyric>())
        lyrics.push_back(lyric);
    if (!lyrics.empty() && lyrics.back()->GetTick() < (hasNotes ? 1 : CSlice::Whole)) {
        for (CEventLyric* lyric : lyrics) {
            std::string line = lyric->GetText();
            if (!line.empty() && (line.back() == '-' || line.back() == '/' || line.back() == '\\'))
                line.pop_back();
            append(line);
            lyric->Delete(nullptr);
        }
    }
    m_song.SetText(nullptr, SongText::OtherInformation, text);
}

// Banks and programs become sound changes; the first of them is the track's own sound. Many files
// choose the programs of all channels in their first track.
void CImportMidiFile::SetUpInstrument(CTrack& track, CMidiDeviceConfig* configuration) const
{
    const CEventInstrumentSoundChange* first =
        track.GetEventStream()->ConvertProgramChangesToSoundChanges(nullptr);
    if (configuration)
        track.AssignDefaultMidiDevice(configuration, false);
    if (first)
        track.SetMidiProgram(nullptr, nullptr, first->GetBank(), first->GetProgram(), true);
    else if (const int channel = track.GetMidiChannel(); channel < 16 && m_programs[channel] >= 0)
        track.SetMidiProgram(nullptr, nullptr, track.GetBank(), m_programs[channel], false);
    track.InitPercussionFromChannel(nullptr);
}

}

bool ImportMidiFile(const std::vector<std::uint8_t>& file, CSong& song,
                    CMidiDeviceConfig* configuration, bool& karaoke)
{
    try {
        song.GetTracks().DeleteAllTracks(nullptr, true);
        CImportMidiFile import(file, song, karaoke);
        import.Import();
        karaoke = import.IsKaraoke();
        for (CTrack* track : song.GetTracks())
            import.SetUpInstrument(*track, configuration);
        song.GetConductor()->EnsureInitialTempo(nullptr);
        return true;
    } catch (const CNotationException&) {
        return false;
    }
}

}
