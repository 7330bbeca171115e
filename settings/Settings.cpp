#include "settings/Settings.h"

#include "Undo/src/UndoManager.h"
#include "platform/core/StoredSettings.h"

#include <QLocale>
#include <QScopedValueRollback>

#include <cstdint>

static CStoredSettings& Stored()
{
    static CStoredSettings settings;
    return settings;
}

// ---- What edits of songs choose -----------------------------------------------------------------

namespace {

using SettingName = std::pair<std::string, std::string>; // section and key

struct CChoice
{
    SettingName name;
    std::optional<std::string> text; // none: the setting is not stored
    bool isUndone = false;
};

// All of this run, in order. The last one of a setting that is not undone is stored.
std::vector<CChoice> choices;
std::vector<SettingName>* chosen = nullptr; // while StoreChoice runs: what has been set

const CChoice* FindLast(const SettingName& name)
{
    const auto last = std::find_if(choices.rbegin(), choices.rend(), [&](const CChoice& choice) {
        return choice.name == name && !choice.isUndone;
    });
    return last == choices.rend() ? nullptr : &*last;
}

// What was stored without an edit is a choice, too.
void AddStored(const SettingName& name)
{
    const auto text = Stored().Find(name.first, name.second);
    const CChoice* last = FindLast(name);
    if (!last || last->text != text)
        choices.push_back({ name, text });
}

void NoteChoice(const char* section, const std::string& key)
{
    if (!chosen)
        return;
    AddStored({ section, key });
    chosen->emplace_back(section, key);
}

class CChoicesStep : public CUndoData
{
public:
    CChoicesStep(std::size_t first, std::size_t end) : m_first(first), m_end(end) {}

    void Apply(CUndoObj&) override
    {
        for (std::size_t i = m_first; i < m_end; ++i) {
            const auto [section, key] = choices[i].name;
            AddStored({ section, key });
            choices[i].isUndone = !choices[i].isUndone;
            if (const auto& text = FindLast({ section, key })->text)
                Stored().SetText(section, key, *text);
            else
                Stored().Remove(section, key);
        }
    }

private:
    std::size_t m_first, m_end; // in `choices`
};

}

void StoreChoice(CUndoManager* undo, CUndoObj& song, const std::function<void()>& store)
{
    std::vector<SettingName> names;
    {
        const QScopedValueRollback choosing(chosen, &names);
        store();
    }
    if (!undo || !undo->HasChanges())
        return;
    const std::size_t first = choices.size();
    for (const auto& [section, key] : names)
        choices.push_back({ { section, key }, Stored().Find(section, key) });
    song.RecordStep(undo, std::make_unique<CChoicesStep>(first, choices.size()));
}

// -------------------------------------------------------------------------------------------------

int CIntSetting::Get() const { return Clamp(Stored().GetInt(section, key, absent)); }

void CIntSetting::Set(int value) const
{
    NoteChoice(section, key);
    if (value != Get())
        Store(value);
}

void CIntSetting::Store(int value) const { Stored().SetInt(section, key, Clamp(value)); }

bool CIntSetting::IsStored() const { return Stored().Find(section, key).has_value(); }

bool CBoolSetting::Get() const { return Stored().GetInt(section, key, absent) != 0; }

void CBoolSetting::Set(bool on) const
{
    NoteChoice(section, key);
    if (on != Get())
        Stored().SetInt(section, key, on);
}

std::string CTextSetting::Get() const { return Stored().GetText(section, key, absent); }

void CTextSetting::Set(const std::string& value) const
{
    if (value != Get())
        Store(value);
}

void CTextSetting::Store(const std::string& value) const
{
    NoteChoice(section, key);
    Stored().SetText(section, key, value);
}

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
    const CIniFile::Values values = { { UnitsKey, std::to_string(page.inches) },
                                      { "DevModePaperSize", std::to_string(page.paperSize) },
                                      { "PortraitOrientation", std::to_string(page.portrait) },
                                      { "LeftMargin", std::to_string(page.left) },
                                      { "RightMargin", std::to_string(page.right) },
                                      { "TopMargin", std::to_string(page.top) },
                                      { "BottomMargin", std::to_string(page.bottom) },
                                      { "FirstPageTopMargin", std::to_string(page.firstPageTop) },
                                      { "Gutter", std::to_string(page.gutter) },
                                      { "OddNumberPagesOnLeft",
                                        std::to_string(page.oddPagesOnLeft) } };
    for (const auto& [key, value] : values)
        NoteChoice(PageSection, key);
    Stored().SetTexts(PageSection, values);
}
