// print-pages FILE OUT.pdf [-t]: a MIDI file or a song ("*.qsf") as printed pages, without the user
// interface. -t tells how long each step took. For developers.
#include "engine/engrave/EngraveSong.h"
#include "engine/layout/NewSongPages.h"
#include "engine/layout/Page.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/SongFile.h"
#include "engine/model/parts/PaperSize.h"
#include "engine/model/values/Error.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"
#include "engine/transcribe/FinishImport.h"
#include "engine/transcribe/ImportMidi.h"
#include "engine/transcribe/Transcribe.h"
#include "platform/core/File.h"
#include "platform/graphics/Picture.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <utility>

using namespace NE;

namespace {

class CStopwatch
{
public:
    void Lap(const char* step)
    {
        const auto now = std::chrono::steady_clock::now();
        const std::chrono::duration<double, std::milli> time = now - std::exchange(m_start, now);
        if (shows)
            std::fprintf(stderr, "%-12s %7.1f ms\n", step, time.count());
    }
    bool shows = false;

private:
    std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};

// As the program does it in its idle time.
double LayOutInSteps(CScore& score)
{
    using Clock = std::chrono::steady_clock;
    double longest = 0;
    for (bool more = true; more;) {
        const auto start = Clock::now();
        more = score.ContinueLayout(5);
        const std::chrono::duration<double, std::milli> time = Clock::now() - start;
        longest = std::max(longest, time.count());
    }
    return longest;
}

SongPtr ReadMidiFile(const char* source, CStopwatch& watch)
{
    auto song = std::make_unique<CSong>(CSongHost(), nullptr);
    song->SetPathName(source, true);
    bool karaoke = false;
    if (!ImportMidiFile(ReadFile(source), *song, nullptr, karaoke))
        throw CNotationException();
    watch.Lap("read");
    CRhythmStyleOptions options("Standard");
    options.splitVoices = true;
    if (!TranscribeSong(*song, options))
        throw CNotationException();
    watch.Lap("transcribed");
    FinishImport(*song);
    AddDefaultPageTexts(*song);
    return song;
}

bool PrintPages(const std::string& source, const char* target, CStopwatch& watch)
{
    std::string error;
    const SongPtr read = source.ends_with(".qsf") ? LoadFromFile(source, {}, nullptr, error)
                                                  : ReadMidiFile(source.c_str(), watch);
    if (!read) {
        std::fprintf(stderr, "%s\n", error.c_str());
        return false;
    }
    CSong& song = *read;

    CScore score(song);
    EngraveSong(score, score.GetMeasuringDC());
    song.ClearEngravingMarks();
    watch.Lap("engraved");
    score.StartLayout({ .pageView = true });
    watch.Lap("first page");
    const double longest = LayOutInSteps(score);
    watch.Lap("other pages");
    if (watch.shows)
        std::fprintf(stderr, "(longest step %.1f ms)\n", longest);

    CPdf pdf(target, GetSheetSize(*song.GetCurrentStaffArrangement()), song.GetDisplayTitle());
    {
        CNotateDC dc(pdf.DC(), score.GetMusicFontSize(), 64);
        for (auto& page : score.GetPages()) {
            if (page->GetIndex() > 0)
                pdf.NewPage();
            DrawObjectAndDescendents(*page, dc);
        }
    }
    const bool written = pdf.Close();
    watch.Lap("printed");
    return written;
}
}

int main(int argc, char** argv)
{
    if (argc < 3) {
        std::fprintf(stderr, "print-pages FILE OUT.pdf [-t]\n");
        return 2;
    }
    CStopwatch watch;
    watch.shows = argc > 3 && !std::strcmp(argv[3], "-t");
    try {
        if (PrintPages(argv[1], argv[2], watch))
            return 0;
        std::fprintf(stderr, "%s was not written\n", argv[2]);
    } catch (const CNotationException& refusal) {
        std::fprintf(stderr, "%s\n", refusal.what());
    }
    return 1;
}
