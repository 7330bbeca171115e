#include "engine/notation/Chord.h"
#include "tools/Tool.h"

// The rest tool: rests are selected, and given to the note before them by deleting them.

namespace {

class CRestTool : public CTool
{
public:
    CRestTool()
        : CTool({ .place = 2,
                  .name = "&Rest",
                  .command = "Rests",
                  .palette = 1709,
                  .picks = { &NE::CRest::Class },
                  .menu = { "CollapseRests", "-", "DeleteSelection" } })
    {
    }
};

const CToolEntry entry([] { return std::make_unique<CRestTool>(); });

const CPalette palette(1709, { "CollapseRests" });

}
