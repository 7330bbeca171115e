#pragma once
#include "engine/notation/marks/SpanningObject.h"
#include "tools/frame/Tool.h"

// The base of the tools for signs that run from one place to another: slurs, hairpins, octave
// lines, pedal marks, lines. In add mode a mouse press creates a sign, which ends where the button
// is released. Its ends are moved by their handles, or by whole measures with E or S and the
// arrows.
//
// A derived tool says how one is made, and which handle is its end. Marks that come in kinds also say
// how a kind is read and set: commands made by ToolChoice then change what is selected, or in add mode
// what comes next. The menu ends with the commands that move ends and delete.
class CSpanningObjectTool : public CTool
{
public:
    struct CTexts
    {
        const char* add;             // "Add Hairpin": names the edit
        const char* moved;           // "Cresc": in "Move Cresc End to Next Measure"
        const char* noun;            // "crescendo": in "Extend end of crescendo to next measure"
        const char* changeKind = ""; // names the edit
        const char* hint = "";       // "Octave": in what is said when one would edit it
    };
    CSpanningObjectTool(const CTexts& texts, CToolDescription description);

    void Activate() override;
    bool Add(const CPlace& place) override;
    void EditSelection() override;
    bool OnKeyDown(const CKeyMessage& message) override;

    void MoveByMeasure(bool end, bool backwards);
    const CTexts& GetTexts() const { return m_texts; }

    void Choose(int kind);
    int GetState(int kind) const;

protected:
    // Creates the sign, inside the edit. Refuses if none can be added there.
    virtual NE::CEngraveSpanningObject* Make(CUndoManager* undo, const CPlace& place) = 0;
    static constexpr int NotDrawn = -1; // new ones have their length already
    virtual int GetEndHandle() const { return 1; }
    virtual int GetKind(const NE::CSpanningObject& object) const { return 0; }
    virtual void SetKind(CUndoManager* undo, NE::CSpanningObject& object, int kind) {}

    // Those that the tool edits, in the order in which they were selected.
    std::vector<NE::CSpanningObject*> GetSelected() const;
    template <class T, class Work>
    void EditEach(const std::string& name, const Work& work, std::uintptr_t subject = 0) const
    {
        const auto edit = [&](CUndoManager* undo) {
            for (T* object : GetSelection().Collect<T>())
                work(undo, *object);
        };
        Edit(name, edit, subject);
    }

    int m_kind = 0; // for new ones

private:
    const CTexts m_texts;
};
