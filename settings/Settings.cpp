#include "settings/Settings.h"

#include "platform/core/StoredSettings.h"

#include <QLocale>

#include <cstdint>

static CStoredSettings& Stored()
{
    static CStoredSettings settings;
    return settings;
}

int CIntSetting::Get() const { return Clamp(Stored().GetInt(section, key, absent)); }

void CIntSetting::Set(int value) const
{
    if (value != Get())
        Store(value);
}

void CIntSetting::Store(int value) const { Stored().SetInt(section, key, Clamp(value)); }

bool CIntSetting::IsStored() const { return Stored().Find(section, key).has_value(); }

bool CBoolSetting::Get() const { return Stored().GetInt(section, key, absent) != 0; }

void CBoolSetting::Set(bool on) const
{
    if (on != Get())
        Stored().SetInt(section, key, on);
}

std::string CTextSetting::Get() const { return Stored().GetText(section, key, absent); }

void CTextSetting::Set(const std::string& value) const
{
    if (value != Get())
        Store(value);
}

void CTextSetting::Store(const std::string& value) const { Stored().SetText(section, key, value); }

bool CTextSetting::IsStored() const { return Stored().Find(section, key).has_value(); }

static const char PageSection[] = "PageSetupOptions";
static const char UnitsKey[] = "100th1000thInchesElseMillimeters";

bool UsesInches()
{
    const bool regional = QLocale::system().measurementSystem() == QLocale::ImperialUSSystem;
    return Stored().GetInt(PageSection, UnitsKey, regional);
}

bool IsFirstPageTopChosen() { return Stored().Find(PageSection, "FirstPageTopMargin").has_value(); }

void StoreFirstSettings()
{
    const CIntSetting& lowMemory = Setting::LowMemoryPercentage2;
    if (!lowMemory.IsStored() || lowMemory == 0)
        lowMemory.Store(lowMemory.absent);
    if (!Stored().Find(PageSection, UnitsKey))
        Stored().SetInt(PageSection, UnitsKey, UsesInches());
    // Passages and MIDI files had one setting between them.
    if (!Setting::RemoveRestsSmallerThan.IsStored())
        Setting::RemoveRestsSmallerThan.Store(Setting::MinRestNotRemoved);
}

CPageSetupOptions GetPageSetupOptions()
{
    auto get = [](const char* key, int absent) {
        return Stored().GetInt(PageSection, key, absent);
    };
    auto getMargin = [&](const char* key, int absent) {
        const int length = get(key, absent);
        return length >= 0 && length <= std::numeric_limits<std::int16_t>::max() ? length : absent;
    };
    CPageSetupOptions page;
    page.inches = UsesInches();
    int margin = page.inches ? 500 : 1250;
    int topMargin = page.inches ? 500 : 2000;
    page.paperSize = get("DevModePaperSize", page.inches ? 1 : 9);
    page.portrait = get("PortraitOrientation", 1);
    page.left = getMargin("LeftMargin", margin);
    page.right = getMargin("RightMargin", margin);
    page.top = getMargin("TopMargin", topMargin);
    page.bottom = getMargin("BottomMargin", margin);
    page.firstPageTop = getMargin("FirstPageTopMargin", topMargin);
    page.gutter = getMargin("Gutter", 0);
    page.oddPagesOnLeft = get("OddNumberPagesOnLeft", 1);
    return page;
}

void SetPageSetupOptions(const CPageSetupOptions& page)
{
    Stored().SetTexts(PageSection,
                      { { UnitsKey, std::to_string(page.inches) },
                        { "DevModePaperSize", std::to_string(page.paperSize) },
                        { "PortraitOrientation", std::to_string(page.portrait) },
                        { "LeftMargin", std::to_string(page.left) },
                        { "RightMargin", std::to_string(page.right) },
                        { "TopMargin", std::to_string(page.top) },
                        { "BottomMargin", std::to_string(page.bottom) },
                        { "FirstPageTopMargin", std::to_string(page.firstPageTop) },
                        { "Gutter", std::to_string(page.gutter) },
                        { "OddNumberPagesOnLeft", std::to_string(page.oddPagesOnLeft) } });
}
