// bench_BigSong [pages | edits | files | FILE.mid]: how long the program takes over a very big
// song, and how much memory is in use after each step. Counts processor time, so that other
// programs disturb little. With FILE.mid it only writes that song, to open it in the program.
#include "bench/SyntheticSong.h"
#include "engine/engrave/EngraveSong.h"
#include "engine/layout/Page.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/SongFile.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackList.h"
#include "engine/model/values/Error.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"
#include "platform/graphics/Picture.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fstream>

#include <malloc.h>
#include <unistd.h>

using namespace NE;

namespace {

double Seconds()
{
    timespec time;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

long Megabytes()
{
    long all = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> all >> resident;
    return resident * sysconf(_SC_PAGESIZE) >> 20;
}

template <class Function>
void Measure(const char* what, Function function)
{
    const double start = Seconds();
    function();
    std::printf("%-44s %8.3f s %6ld MB\n", what, Seconds() - start, Megabytes());
    std::fflush(stdout);
}

class CBench
{
public:
    void Run(const std::string& what)
    {
        OpenMidiFile();
        if (what != "files")
            Engrave("all measures engraved");
        if (what.empty() || what == "pages")
            ShowPages();
        if (what.empty() || what == "edits")
            Edit();
        m_score.reset();
        if (what.empty() || what == "files")
            SaveAndLoad();
    }

private:
    void Edit()
    {
        Edit("a note added in the middle", [&](CUndoManager* undo) {
            CTrack* track = m_song->GetTracks().GetLastTrack();
            track->AddNote(
                undo, { .start = CLocation(CBigSong::Measures / 2), .duration = 480, .pitch = 72 });
        });
        Edit("a measure inserted at the front", [&](CUndoManager* undo) {
            m_song->GetConductor()->InsertMeasures(
                undo, { .meter = CommonTime, .grouping = CommonTime, .index = 0, .count = 1 });
        });
        Edit("3/4 in the whole song", [&](CUndoManager* undo) {
            m_song->GetConductor()->ChangeMeter(undo, 0, CBigSong::Measures - 1, CMeterDef(3, 4));
        });
    }

    void OpenMidiFile()
    {
        std::vector<std::uint8_t> file;
        Measure("the MIDI file made", [&] { file = CBigSong::Write(); });
        Measure("read and transcribed", [&] { m_song = CBigSong::Open(file, &m_undo); });
    }

    void Engrave(const char* what)
    {
        if (!m_score)
            m_score = std::make_unique<CScore>(*m_song);
        Measure(what, [&] {
            EngraveSong(*m_score, m_score->GetMeasuringDC());
            m_song->ClearEngravingMarks();
        });
    }

    void ShowPages()
    {
        Measure("first page laid out", [&] { m_score->StartLayout({ .pageView = true }); });
        double longest = 0;
        Measure("all pages laid out", [&] {
            for (bool more = true; more;) {
                const double start = Seconds();
                more = m_score->ContinueLayout(1);
                longest = std::max(longest, Seconds() - start);
            }
        });
        std::printf("%-44s %8.3f s, %d pages\n", "longest idle step", longest,
                    m_score->GetPageCount());
        m_song->GetConductor()->ClearLayoutDirtyFlags();

        CPicture picture(1600, 1200);
        CNotateDC dc(picture.DC(), m_score->GetMusicFontSize(), 64);
        Measure("a page painted", [&] { DrawObjectAndDescendents(*m_score->GetPage(0), dc); });
    }

    template <class Function>
    void Edit(const char* name, Function function)
    {
        Measure(name, [&] {
            m_song->BeginTransaction(name);
            function(m_song->GetUndoManager());
            m_song->CommitTransaction();
        });
        Show();
        Measure("  its undo", [&] { m_undo.Undo(); });
        Show();
    }

    void Show()
    {
        Engrave("  engraved");
        Measure("  first page laid out", [&] { m_score->StartLayout({ .pageView = true }); });
        m_song->GetConductor()->ClearLayoutDirtyFlags();
    }

    void SaveAndLoad()
    {
        std::vector<std::uint8_t> bytes;
        Measure("song file written", [&] { bytes = SongToBytes(*m_song); });
        m_undo.ClearHistory();
        Measure("song closed", [&] { m_song.reset(); });
        malloc_trim(0);
        std::string error;
        Measure("song file read",
                [&] { m_song = LoadFromMemory(bytes.data(), bytes.size(), {}, &m_undo, error); });
        std::printf("%-44s %8.1f MB %s\n", "size of the file",
                    static_cast<double>(bytes.size()) / 1e6, error.c_str());
    }

    CUndoManager m_undo;
    SongPtr m_song;
    std::unique_ptr<CScore> m_score;
};
}

int main(int argc, char** argv)
{
    try {
        if (argc > 1 && std::strchr(argv[1], '.')) {
            const std::vector<std::uint8_t> file = CBigSong::Write();
            std::ofstream(argv[1], std::ios::binary)
                .write(reinterpret_cast<const char*>(file.data()),
                       static_cast<std::streamsize>(file.size()));
            return 0;
        }
        CBench().Run(argc > 1 ? argv[1] : "");
        return 0;
    } catch (const std::exception& reason) {
        std::fprintf(stderr, "%s\n", reason.what());
    }
    return 1;
}
