#include "settings/Settings.h"

#include "platform/core/Settings.h"

#include <QLocale>

static CSettings& Stored()
{
    static CSettings settings;
    return settings;
}

int CIntSetting::Get() const { return Clamp(Stored().GetInt(section, key, absent)); }

void CIntSetting::Set(int value) const
{
    if (value != Get())
        Stored().SetInt(section, key, Clamp(value));
}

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
        Stored().SetText(section, key, value);
}

static const char PageSection[] = "PageSetupOptions";
static const char UnitsKey[] = "100th1000thInchesElseMillimeters";

bool UsesInches()
{
    bool regional = QLocale::system().measurementSystem() != QLocale::MetricSystem;
    return Stored().GetInt(PageSection, UnitsKey, regional);
}

CPageSetupOptions GetPageSetupOptions()
{
    auto get = [](const char* key, int absent) {
        return Stored().GetInt(PageSection, key, absent);
    };
    CPageSetupOptions page;
    page.inches = UsesInches();
    int margin = page.inches ? 500 : 1250;
    int topMargin = page.inches ? 500 : 2000;
    page.paperSize = get("DevModePaperSize", page.inches ? 1 : 9);
    page.portrait = get("PortraitOrientation", 1);
    page.left = get("LeftMargin", margin);
    page.right = get("RightMargin", margin);
    page.top = get("TopMargin", topMargin);
    page.bottom = get("BottomMargin", margin);
    page.firstPageTop = get("FirstPageTopMargin", topMargin);
    page.gutter = get("Gutter", 0);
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
