#pragma once
#include "platform/core/Archive.h"

#include <unordered_set>

namespace NE {

// Every part of a song has one place. A check after loading adds each part as it comes to it; one
// that comes twice, since two chains share it or a chain bites its tail, shows that the file is
// damaged.
class CLoadedParts
{
public:
    void Add(const CObject* part, bool sound = true)
    {
        if (!sound || !m_parts.insert(part).second)
            throw CArchiveException(CArchiveException::BadData, "a measure's content is broken");
    }

private:
    std::unordered_set<const CObject*> m_parts;
};
}
