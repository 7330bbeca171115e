#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Conductor.h"
#include "engine/model/Track.h"
#include "engine/model/TrackList.h"

#include <cstdlib>

// Lyrics of a track as they belong to its notes, and as a text.

namespace NE {
namespace {

CTrackMeasureSlice* NextRealSlice(const CTrack& track, const CTrackMeasureSlice* slice)
{
    CTrackMeasureSlice* next = slice ? track.GetNextSlice(slice) : track.GetFirstSlice();
    while (next && !next->GetPosition().IsRealPosition())
        next = track.GetNextSlice(next);
    return next;
}

}

// Imported syllables often lie a little beside their notes. One without a note goes to its
// neighbour, if a note begins there that has no syllable of its own.
void CTrack::MoveLyricsToNearbyAttacks(CUndoManager* undo, int tolerance)
{
    const CConductor& conductor = *GetConductor();
    CTrackMeasureSlice* single = nullptr; // the slice before: it has a lyric or an attack, not both
    for (CTrackMeasureSlice* slice = NextRealSlice(*this, nullptr); slice;
         slice = NextRealSlice(*this, slice)) {
        auto* lyric = slice->FindMark<CEngraveLyric>();
        const bool attack = slice->HasNoteInVoice(AnyVoice, true);
        if (attack == (lyric != nullptr)) {
            single = nullptr;
            continue;
        }
        auto* lyricBefore = single ? single->FindMark<CEngraveLyric>() : nullptr;
        if (single && attack == (lyricBefore != nullptr)) {
            const int distance =
                conductor.GetTicksBetween(single->GetLocation(), slice->GetLocation());
            if (distance <= tolerance) {
                (lyric ? lyric : lyricBefore)->SetParent(undo, lyric ? single : slice);
                single = nullptr;
                continue;
            }
        }
        single = slice;
    }
}

// ---- As a text ----------------------------------------------------------------------------------
namespace {

// Slashes stand for the ends of lines, backslashes for those of verses.
std::string ExportSyllable(const std::string& syllable)
{
    if (syllable.empty())
        return "<> ";
    if (syllable.back() == '\\')
        return {};
    if (syllable.front() == '\\')
        return '\n' + syllable + ' ';
    if (syllable.back() == '/')
        return syllable + "\n\n";
    if (syllable.front() == '/')
        return "\n\n" + syllable + ' ';
    return syllable + ' ';
}

}

std::string CTrack::ExportLyricsText(const CLocation& from, const CLocation& to) const
{
    std::string text;
    const int lastVerse = GetMaxLyricVerseIndex(from, to);
    for (int verse = 0; verse <= lastVerse; ++verse) {
        text += (verse ? "\r\n" : "") + ("Verse>> " + std::to_string(verse + 1)) + ": ";
        for (const CTrackMeasureSlice* slice = GetSliceAtOrAfter(from);
             slice && slice->GetLocation() < to; slice = GetNextSlice(slice)) {
            if (!slice->HasNoteInVoices(true, true, false, true))
                continue;
            const auto* lyric = slice->FindMark<CEngraveLyric>();
            text += ExportSyllable(lyric ? lyric->GetVerseText(verse) : std::string());
        }
    }
    return text;
}

// ---- Whose lyrics are they? ---------------------------------------------------------------------
namespace {

constexpr int FullScore = 720;
constexpr int LeftOverNote = 120;

struct Place
{
    CLocation location;
    int tick;
    int attacks;
};

template <class Choose>
std::vector<Place> CollectPlaces(const CTrack& track, Choose choose)
{
    std::vector<Place> places;
    for (const auto* slice = track.GetFirstSlice(); slice; slice = track.GetNextSlice(slice)) {
        if (choose(*slice))
            places.push_back({ slice->GetLocation(),
                               track.GetConductor()->LocationToTicks(slice->GetLocation()),
                               slice->CountNotes().attacks });
    }
    return places;
}

// High when each syllable has a note, best a single one, and no note is left over.
int ScoreLyricMatch(const std::vector<Place>& lyrics, const CTrack& notes, int tolerance)
{
    const std::vector<Place> attacks = CollectPlaces(notes, [](const CTrackMeasureSlice& slice) {
        return slice.GetPosition().IsRealPosition() && slice.HasNoteInVoice(AnyVoice, true);
    });
    int score = 0;
    auto lyric = lyrics.begin();
    auto attack = attacks.begin();
    while (lyric != lyrics.end()) {
        const int lead = attack == attacks.end() ? 0 : lyric->tick - attack->tick;
        if (attack != attacks.end() &&
            (lyric->location == attack->location || std::abs(lead) <= tolerance)) {
            score += FullScore / attack->attacks;
            ++lyric;
            ++attack;
        } else {
            score -= FullScore;
            if (lead > 0)
                ++attack;
            else
                ++lyric;
        }
    }
    return score - LeftOverNote * static_cast<int>(attacks.end() - attack);
}

}

CTrack* CTrack::FindBestLyricMatch(int tolerance)
{
    const std::vector<Place> lyrics = CollectPlaces(*this, [](const CTrackMeasureSlice& slice) {
        return slice.FindMark<CEngraveLyric>() != nullptr;
    });
    CTrack* best = this;
    std::optional<int> bestScore;
    for (CTrack* track : *m_list) {
        if (track->IsConductor())
            continue;
        const int score = ScoreLyricMatch(lyrics, *track, tolerance);
        if (!bestScore || score > *bestScore) {
            bestScore = score;
            best = track;
        }
    }
    return best;
}

}
