#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveBarline.h"
#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/engrave/marks/EngraveDynamicMark.h"
#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveMordent.h"
#include "engine/engrave/marks/EngraveNoteHead.h"
#include "engine/engrave/marks/EngravePageText.h"
#include "engine/engrave/marks/EngravePedal.h"
#include "engine/engrave/marks/EngraveShape.h"
#include "engine/engrave/marks/EngraveSlur.h"
#include "engine/engrave/marks/EngraveTie.h"
#include "engine/engrave/marks/EngraveTrill.h"
#include "engine/engrave/marks/EngraveTurn.h"
#include "engine/engrave/marks/EngraveUpbeat.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "platform/core/Archive.h"

#include <memory>

#include <gtest/gtest.h>

using namespace NE;

namespace {

// The object as a file of that version gives it back.
template <class T>
std::unique_ptr<T> ThroughFile(const T& object, int version = 513)
{
    CArchive out;
    out.SetVersion(version);
    out.WriteObject(&object);
    const auto bytes = out.Take();
    CArchive in(bytes.data(), bytes.size());
    T* read = nullptr;
    in.Ref(read);
    EXPECT_EQ(in.BytesLeft(), 0u) << T::Class.name << ' ' << version;
    return std::unique_ptr<T>(read);
}

std::vector<std::uint8_t> Record(const CObject& object)
{
    CArchive out;
    out.WriteObject(&object);
    return out.Take();
}

// Fields that need no song around them.
TEST(EngraveRecords, KeepEveryField)
{
    CEngraveDynamicMark dynamic;
    dynamic.SetType(nullptr, 9);
    dynamic.SetPlacement(nullptr, 3);
    dynamic.SetOffsets(nullptr, -20, 300);
    CEngraveTurn turn;
    turn.SetOrnamentType(nullptr, CEngraveOrnament::TurnAfterNote);
    turn.SetAccidentals(nullptr, 1, 4, false);
    CEngraveMordent mordent;
    mordent.SetOrnamentType(nullptr, CEngraveOrnament::MordentDown);
    mordent.SetAccidentals(nullptr, 1, 4, false);
    CEngraveBeamGroup beam;
    beam.SetKind(nullptr, CEngraveBeamGroup::TakeAway);
    beam.SetChords(nullptr, { nullptr, 2, CSlice(480), 1 }, { nullptr, 2, CSlice(720), 1 });
    CEngraveFreeText text;
    text.SetPosition(nullptr, CSlice(480));
    text.SetSymbol(nullptr, 7);
    text.SetOffsets(nullptr, -40000, 5);
    text.SetFrameMargin(nullptr, 12);
    CEngraveNoteHead head;
    head.SetSpellingChoice(nullptr, 4);
    head.SetFingerPosition(nullptr, { 2, 1 });
    head.SetShape(nullptr, 3);
    CEngraveLyric lyric;
    lyric.SetText(nullptr, "la\nlе"); // the last letter is Cyrillic
    CEngraveUpbeat upbeat;
    for (const CObject* object : std::initializer_list<const CObject*>{
             &dynamic, &turn, &mordent, &beam, &text, &head, &lyric, &upbeat })
        EXPECT_EQ(Record(*ThroughFile(*object)), Record(*object)) << object->GetRuntimeClass().name;
    EXPECT_EQ(ThroughFile(text)->GetText(), "\\007");
    EXPECT_EQ(ThroughFile(turn)->GetAccidentalOptions()->lower, 4);
}

TEST(EngraveRecords, NoteHeadsOfOldFiles)
{
    CEngraveNoteHead head;
    head.SetSpellingChoice(nullptr, 4);
    head.SetFingerPosition(nullptr, { 2, 1 });
    head.SetShape(nullptr, 3);
    for (int version : { 444, 445, 446, 455, 456, 480, 481, 513 }) {
        const auto read = ThroughFile(head, version);
        EXPECT_EQ(read->GetSpellingChoice()->choice, 4) << version;
        EXPECT_EQ(read->GetFingerPosition()->second, 1) << version;
        EXPECT_EQ(read->GetShape(), version < 456 ? CEngraveNoteHead::NoShape : 3) << version;
    }
}

TEST(EngraveRecords, TiesOfOldFiles)
{
    CEngraveTie tie;
    tie.SetTieDirection(nullptr, 60, CEngraveTie::Direction::Up);
    tie.SetTieDirection(nullptr, 127, CEngraveTie::Direction::Down);
    for (int version : { 446, 447 }) {
        const auto read = ThroughFile(tie, version);
        EXPECT_EQ(read->GetTieDirection(60), CEngraveTie::Direction::Up) << version;
        EXPECT_EQ(read->GetTieDirection(127), CEngraveTie::Direction::Down) << version;
        EXPECT_FALSE(read->GetTieDirection(61)) << version;
    }
}

TEST(EngraveRecords, ArticulationsWereRenumbered)
{
    CEngraveArticulation marks;
    marks.AddKind(nullptr, 9, 0);
    marks.AddKind(nullptr, 10, 0);
    for (int version : { 476, 477 }) {
        const auto read = ThroughFile(marks, version);
        EXPECT_EQ(read->GetFirstKind(), 10) << version;
        EXPECT_EQ(read->GetSecondKind(), 9) << version;
    }
}

TEST(EngraveRecords, OldFilesLackWhatCameLater)
{
    CEngraveBarline barline;
    barline.SetBarlineStyle(nullptr, CEngraveBarline::End);
    barline.SetSystemBreakFlag(nullptr, true);
    barline.SetSecondFlag(nullptr, 1);
    EXPECT_EQ(ThroughFile(barline, 420)->GetBarlineStyle(), CEngraveBarline::End);
    EXPECT_FALSE(ThroughFile(barline, 420)->GetSystemBreakFlag());
    EXPECT_TRUE(ThroughFile(barline, 421)->GetSystemBreakFlag());
    EXPECT_EQ(ThroughFile(barline, 421)->GetSecondFlag(), 1);

    CEngraveFreeText text;
    text.SetPosition(nullptr, CSlice(0));
    text.SetSymbol(nullptr, 7);
    EXPECT_FALSE(ThroughFile(text, 465)->IsSymbol());
    EXPECT_TRUE(ThroughFile(text, 466)->IsSymbol());

    CEngraveLyric lyric;
    lyric.SetText(nullptr, "x\ny\r\nz");
    EXPECT_EQ(ThroughFile(lyric, 477)->GetText(), "x\r\ny\r\nz");
    EXPECT_EQ(ThroughFile(lyric, 478)->GetText(), "x\ny\r\nz");
}

TEST(EngraveRecords, PageTextsOfOldFiles)
{
    CEngravePageText text;
    text.SetPlacement(nullptr, true, false, 10, 20);
    text.SetOptions(nullptr, 1, 1);
    text.SetThirdOption(nullptr, 1);
    struct
    {
        int version;
        bool onFirstPage;
        int y;
    } cases[] = {
        { 419, true, -750 }, { 430, true, -750 }, { 441, false, -250 }, { 442, true, 20 }
    };
    for (auto& c : cases) {
        text.SetPageSelection(nullptr, c.onFirstPage, true, true);
        const auto read = ThroughFile(text, c.version);
        EXPECT_EQ(read->GetYOffset(), c.y) << c.version;
        EXPECT_EQ(read->GetJustification(), CEngravePageText::AtOffset) << c.version;
    }
}

TEST(EngraveRecords, SlursFollowTheirNotes)
{
    CEngraveSlur slur;
    slur.SetEndpointAnchor(nullptr, true, { 30, -50 });
    slur.SetEndpointAnchor(nullptr, false, { -30, -60 });
    slur.UpdateRelativeHeights(nullptr, 100, {});
    const auto now = ThroughFile(slur);
    EXPECT_EQ(now->GetEndpointAnchor(true).offset, 30);
    now->UpdateAbsoluteHeights(140, {});
    EXPECT_EQ(now->GetStartHeight(), 40);
    EXPECT_EQ(now->GetEndpointAnchor(true).height, -10);
}

TEST(EngraveRecords, DamagedTypesBecomeSoundOnes)
{
    CEngraveMordent mordent;
    mordent.SetOrnamentType(nullptr, 999);
    EXPECT_EQ(ThroughFile(mordent)->GetOrnamentType(), CEngraveOrnament::MordentUp);
    CTrackMeasureZone zone;
    zone.SetTupletKind(nullptr, 7);
    EXPECT_FALSE(ThroughFile(zone)->IsTuplet());
}

TEST(SongFonts, OldFilesNameRolesOneByOne)
{
    struct
    {
        int version;
        std::array<int, 5> sizes; // of roles 0, 1, 3, 14 and 18; 0 is unset
    } cases[] = {
        { 408, { 100, 0, 130, 0, 0 } },
        { 410, { 100, 110, 130, 0, 0 } },
        { 450, { 100, 110, 130, 240, 0 } },
        { 483, { 100, 110, 130, 240, 0 } },
    };
    for (auto& c : cases) {
        CSongFontManager fonts;
        CSongFontManager::LegacyRoles roles{ 0, {} };
        for (int role = 0; role < FontRoleCount; ++role)
            roles.roles[role] =
                fonts.FindOrAddFont({ .face = "Arial", .size = 100 + 10 * role, .weight = 400 });
        fonts.SetLegacyRoles(roles);
        const auto read = ThroughFile(fonts, c.version);
        ASSERT_TRUE(read->GetLegacyRoles());
        const auto size = [&](int role) {
            return read->GetFontDescription(read->GetLegacyRoles()->roles[role]).size;
        };
        EXPECT_EQ((std::array{ size(0), size(1), size(3), size(14), size(18) }), c.sizes)
            << c.version;
        read->OnUndoableDelete(nullptr);
        fonts.OnUndoableDelete(nullptr);
    }
}
}
