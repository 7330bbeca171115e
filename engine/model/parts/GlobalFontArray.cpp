#include "engine/model/parts/GlobalFontArray.h"

#include "engine/model/values/Error.h"

#include <algorithm>
#include <deque>
#include <mutex>

namespace NE {
namespace {

struct Fonts
{
    std::mutex mutex;
    std::deque<CFontDescription> entries;
};

Fonts& GetFonts()
{
    static Fonts fonts;
    return fonts;
}
}

int CGlobalFontArray::FindOrAdd(const CFontDescription& description)
{
    Fonts& fonts = GetFonts();
    std::lock_guard lock(fonts.mutex);
    const auto found = std::find(fonts.entries.begin(), fonts.entries.end(), description);
    const int index = static_cast<int>(found - fonts.entries.begin());
    if (found == fonts.entries.end())
        fonts.entries.push_back(description);
    return index;
}

CFontDescription CGlobalFontArray::GetDescription(int index)
{
    Fonts& fonts = GetFonts();
    std::lock_guard lock(fonts.mutex);
    ENGINE_ASSERT(index >= 0 && index < static_cast<int>(fonts.entries.size()), "Font");
    return fonts.entries[index];
}

CFont CGlobalFontArray::GetFont(int index, int musicFontSize)
{
    return CFont(GetDescription(index).GetLogFont(musicFontSize));
}
}
