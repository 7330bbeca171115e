#include "settings/SongDefaults.h"

#include "engine/model/Song.h"
#include "settings/Settings.h"

using NE::CSong;
using NE::CStaffArrangement;

struct CSongDefaultRow
{
    SongDefault what;
    bool onlyImported;
    void (*apply)(CSong& song, CStaffArrangement& part);
    void (*keep)(const CSong& song, const CStaffArrangement& part);
};

// clang-format off
static constexpr CSongDefaultRow rows[] = {
    { SongDefault::PageTurns, false,
      [](CSong& song, CStaffArrangement&) { song.SetPageTurnAnticipation(nullptr, Setting::DefaultPageTurnAnticipation); },
      [](const CSong& song, const CStaffArrangement&) { Setting::DefaultPageTurnAnticipation.Set(song.GetPageTurnAnticipation()); } },
    { SongDefault::Spacing, false,
      [](CSong&, CStaffArrangement& part) { part.SetHorizontalSpacing(nullptr, Setting::StretchPercentage); },
      [](const CSong&, const CStaffArrangement& part) { Setting::StretchPercentage.Set(part.GetHorizontalSpacing()); } },
    { SongDefault::StaffDistances, false,
      [](CSong&, CStaffArrangement& part) {
          part.SetStaffSizes(nullptr, { std::int16_t(Setting::MinVertSpacingBetweenStaves),
                                        std::int16_t(Setting::MaxVertSpacingBetweenStaves) });
      },
      [](const CSong&, const CStaffArrangement& part) {
          Setting::MinVertSpacingBetweenStaves.Set(part.GetStaffSizes().staff);
          Setting::MaxVertSpacingBetweenStaves.Set(part.GetStaffSizes().system);
      } },
    { SongDefault::CollapsedRests, true,
      [](CSong& song, CStaffArrangement&) { song.SetCollapseMultiMeasureRests(nullptr, Setting::CollapseMultipleMeasureRests); },
      [](const CSong& song, const CStaffArrangement&) { Setting::CollapseMultipleMeasureRests.Set(song.CollapsesMultiMeasureRests()); } },
    { SongDefault::EmptyStaves, true,
      [](CSong& song, CStaffArrangement&) { song.SetHideEmptyStaves(nullptr, Setting::HideEmptyStaves); },
      [](const CSong& song, const CStaffArrangement&) { Setting::HideEmptyStaves.Set(song.HidesEmptyStaves()); } },
    { SongDefault::MeasureNumbers, true,
      [](CSong& song, CStaffArrangement&) {
          song.SetMeasureNumbering(nullptr, Setting::DoesEveryNthMeasureNumbering, Setting::EveryNthMeasureNumbering);
      },
      [](const CSong& song, const CStaffArrangement&) {
          Setting::DoesEveryNthMeasureNumbering.Set(song.GetMeasureNumbering().mode);
          Setting::EveryNthMeasureNumbering.Set(song.GetMeasureNumbering().interval);
      } },
    { SongDefault::InstrumentNames, true,
      [](CSong&, CStaffArrangement& part) {
          part.SetInstrumentNameDisplay(nullptr, Setting::HideInstrumentNames);
          part.SetInstrumentNameOptions(
              nullptr, { Setting::ShowInstNameWindowFirstSystem, Setting::ShowInstNameWindowSecondSystem,
                         Setting::ShowInstNamePrintFirstSystem, Setting::ShowInstNamePrintSecondSystem });
      },
      [](const CSong&, const CStaffArrangement& part) {
          const NE::CInstrumentNames& names = part.GetInstrumentNames();
          Setting::HideInstrumentNames.Set(names.mode);
          Setting::ShowInstNameWindowFirstSystem.Set(names.options[0]);
          Setting::ShowInstNameWindowSecondSystem.Set(names.options[1]);
          Setting::ShowInstNamePrintFirstSystem.Set(names.options[2]);
          Setting::ShowInstNamePrintSecondSystem.Set(names.options[3]);
      } },
};
// clang-format on

void ApplyDefaults(CSong& song, bool isImported)
{
    for (const CSongDefaultRow& row : rows) {
        if (isImported || !row.onlyImported)
            row.apply(song, *song.GetCurrentStaffArrangement());
    }
}

void KeepAsDefault(SongDefault what, const CSong& song)
{
    for (const CSongDefaultRow& row : rows) {
        if (row.what == what)
            row.keep(song, *song.GetCurrentStaffArrangement());
    }
}
