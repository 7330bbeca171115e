#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Conductor.h"
#include "engine/model/Track.h"
#include "engine/model/TrackList.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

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

std::vector<Place> CollectLyrics(const CTrack& track)
{
    return CollectPlaces(track, [](const CTrackMeasureSlice& slice) {
        return slice.FindMark<CEngraveLyric>() != nullptr;
    });
}

struct LyricMatch
{
    int score = 0;
    std::vector<std::optional<CLocation>> notes; // of each lyric the note that it is sung on
    int sung = 0;
};

// From there on, the attack that is nearest to the lyric: a quick note before its own may be near too.
std::size_t FindNearestAttack(const std::vector<Place>& attacks, std::size_t from, int tick)
{
    while (from + 1 < attacks.size() &&
           std::abs(attacks[from + 1].tick - tick) < std::abs(attacks[from].tick - tick))
        ++from;
    return from;
}

// The score is high when each syllable has a note, best a single one, and no note is left over.
LyricMatch MatchLyrics(const std::vector<Place>& lyrics, const CTrack& notes, int tolerance)
{
    const std::vector<Place> attacks = CollectPlaces(notes, [](const CTrackMeasureSlice& slice) {
        return slice.GetPosition().IsRealPosition() && slice.HasNoteInVoice(AnyVoice, true);
    });
    LyricMatch match;
    std::size_t nextFree = 0;
    auto lyric = lyrics.begin();
    auto attack = attacks.begin();
    while (lyric != lyrics.end()) {
        const int lead = attack == attacks.end() ? 0 : lyric->tick - attack->tick;
        if (attack != attacks.end() &&
            (lyric->location == attack->location || std::abs(lead) <= tolerance)) {
            match.score += FullScore / attack->attacks;
            const auto first = static_cast<std::size_t>(attack - attacks.begin());
            const std::size_t own =
                FindNearestAttack(attacks, std::max(first, nextFree), lyric->tick);
            match.notes.push_back(own < attacks.size() ? attacks[own].location : lyric->location);
            nextFree = own + 1;
            ++match.sung;
            ++lyric;
            ++attack;
        } else {
            match.score -= FullScore;
            if (lead > 0) {
                ++attack;
            } else {
                match.notes.push_back({});
                ++lyric;
            }
        }
    }
    match.score -= LeftOverNote * static_cast<int>(attacks.end() - attack);
    return match;
}

// One of the verses there has the same words.
bool SingsTheSame(const CTrack& singer, const CTrack& words, const std::vector<Place>& lyrics,
                  const LyricMatch& match)
{
    int same = 0;
    for (std::size_t i = 0; i < lyrics.size(); ++i) {
        const auto* slice = match.notes[i] ? singer.GetSliceAtOrAfter(*match.notes[i]) : nullptr;
        const auto* present = slice ? slice->FindMark<CEngraveLyric>() : nullptr;
        const auto* lyric = words.GetSliceAtOrAfter(lyrics[i].location)->FindMark<CEngraveLyric>();
        for (int verse = 0; present && verse < present->GetVerseCount(); ++verse) {
            if (present->GetVerseText(verse) == lyric->GetVerseText(0)) {
                ++same;
                break;
            }
        }
    }
    return same * 10 > match.sung * 9;
}

}

CTrack* CTrack::FindBestLyricMatch(int tolerance)
{
    const std::vector<Place> lyrics = CollectLyrics(*this);
    CTrack* best = this;
    std::optional<int> bestScore;
    for (CTrack* track : *m_list) {
        if (track->IsConductor())
            continue;
        const int score = MatchLyrics(lyrics, *track, tolerance).score;
        if (!bestScore || score > *bestScore) {
            bestScore = score;
            best = track;
        }
    }
    return best;
}

bool CTrack::GiveLyricsToSinger(CUndoManager* undo, int tolerance)
{
    const std::vector<Place> lyrics = CollectLyrics(*this);
    CTrack* singer = nullptr;
    LyricMatch best;
    bool sung = false;
    for (CTrack* track : *m_list) {
        if (track->IsConductor() || track == this)
            continue;
        LyricMatch match = MatchLyrics(lyrics, *track, tolerance);
        if (match.sung * 2 < static_cast<int>(lyrics.size()) ||
            (singer && match.score <= best.score))
            continue;
        // Voices that move together each have the words once; one that sings them has them already.
        if (SingsTheSame(*track, *this, lyrics, match)) {
            sung = true;
            continue;
        }
        singer = track;
        best = std::move(match);
    }
    if (!singer)
        return sung;

    CLocation end = lyrics.back().location;
    ++end.measure;
    const int firstVerse = singer->GetMaxLyricVerseIndex(lyrics.front().location, end) + 1;
    for (std::size_t i = 0; i < lyrics.size(); ++i) {
        const auto* lyric = GetSliceAtLocation(lyrics[i].location)->FindMark<CEngraveLyric>();
        CTrackMeasureSlice* slice =
            singer->GetSliceAtLocation(best.notes[i].value_or(lyrics[i].location), undo, true);
        for (int verse = 0; verse < lyric->GetVerseCount(); ++verse)
            slice->MakeMark<CEngraveLyric>(undo)->CopyVerse(undo, lyric->GetText(), verse,
                                                            firstVerse + verse);
    }
    return true;
}

}
