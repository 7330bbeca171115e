#pragma once
#include "engine/model/Song.h"
#include "engine/model/parts/HideTypesOfObjects.h"
#include "engine/model/parts/SongFont.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasureSlice.h"
#include "tools/EditTextCtl.h"
#include "tools/frame/Tool.h"

#include <QPointer>

namespace NE {
class CEngrave;
class CMIText;
}

// A text that does not exist yet. It is added to the song once something has been typed.
struct CNewText
{
    NE::CTrack* track = nullptr;
    NE::CLocation location = {};
    CPoint point = {}; // on the page, where the user clicked
    NE::CFontDescription font = {};
    bool hasOwnFont = false; // otherwise it has the default font of its kind

    // Copies the typed text and its font into the mark, and returns the mark.
    template <class Mark>
    Mark* PutInto(CUndoManager* undo, Mark* mark) const
    {
        mark->SetText(undo, text);
        if (hasOwnFont)
            mark->SetFontIndex(undo, mark->GetSong()->GetFonts().FindOrAddTextFont(font));
        return mark;
    }
    std::string text = {};
};

// The base of tools whose signs are texts. In add mode a click begins a new text; in select mode a
// click on a selected text opens it. Both are typed right on the page (EditTextCtl.h). A derived
// tool says which mark it creates and where; fonts, arrow keys and the end of typing are handled
// here.
//
//     class CRehearsalMarkTool : public CTextTool
//     {
//         CRehearsalMarkTool() : CTextTool({ ... }, { .kind = &NE::CRehearsalMark::Class })
//         NE::CEngrave* CreateTextObject(CUndoManager* undo, const CNewText& made) override;
//         CPoint GetBaseline(const CNewText& made) const override;
//     };
class CTextTool : public CTool
{
public:
    struct Kind
    {
        const CRuntimeClass* object;
        int fontRole;
        const char* fontTitle; // of the dialog; empty where no font can be chosen
        bool severalLines = false;
        bool isCentred = false; // on its note
        int frame = 0;
        bool NE::CHideTypesOfObjects::*hidden = nullptr; // the part's flag that hides such texts
    };
    CTextTool(CToolDescription description, const Kind& kind)
        : CTool(std::move(description)), m_kind(kind)
    {
    }

    bool Add(const CPlace& place) override;
    bool OnClickSelected(NE::CNotation& object, QPoint inWindow) override;
    bool OnKeyDown(const CKeyMessage& message) override;
    void DeleteSelection() override;
    void Deactivate() override { FinishTyping(); }

    // Returns the view in which a text is being typed, even if another window has become active.
    CBVView* GetView() const override;

    // ---- Typing ---------------------------------------------------------------------------------
    bool IsTyping() const override { return m_editor; }
    void FinishTyping() override;
    NE::CNotation* StoreTyped() override;
    void EndTextEntry(); // finishes the typing; if there is none, clears the selection
    CEditTextCtl* GetEditor() const { return m_editor; }

    // ---- The look of what is selected, or just being typed --------------------------------------
    using FontChange = std::function<void(NE::CFontDescription&)>;
    void ChangeFonts(const std::string& name, const FontChange& change, unsigned step = 0);
    int GetFontState(const std::function<bool(const NE::CFontDescription&)>& isSo) const;
    void ChangeFontOfSelected();
    bool HasFontDialog() const { return *m_kind.fontTitle; }
    bool HasTexts() const { return IsTyping() || !GetTexts().empty(); }
    // Aligns the top or bottom edges of the selected texts with that of the first.
    void AlignEdges(bool top);
    bool CanAlign() const;

protected:
    // Creates the mark in the song, inside an edit. Returns made.PutInto(undo, mark).
    virtual NE::CEngrave* CreateTextObject(CUndoManager* undo, const CNewText& made) = 0;
    // Returns where the text's first line will stand on the page: its left end, or its middle.
    virtual CPoint GetBaseline(const CNewText& made) const = 0;
    virtual CPoint GetBaseline(const NE::CNotation& object) const;
    // Returns which point of the text stands at the baseline point: see CEditTextCtl::Look.
    // `object` is null for a new text.
    virtual double GetAnchor(const NE::CNotation* object = nullptr) const
    {
        return m_kind.isCentred ? CEditTextCtl::Middle : 0;
    }
    // Returns the hint that the status bar shows during typing.
    virtual std::string GetHint() const;
    // Returns an existing text that a click at this place should open, such as the syllable of the
    // clicked note; or null.
    virtual NE::CNotation* FindTextObjectAt(const CPlace& place) const { return nullptr; }
    // Handles keys that have a special meaning during typing. Returns true if the key was handled.
    virtual bool OnTypedKey(const CKeyMessage& message) { return false; }
    // Whether the object is still selected when the typing has ended.
    virtual bool StaysSelected() const { return false; }

    // Returns the notation object that shows the track's mark at the location, or null.
    template <class Mark>
    NE::CNotation* FindShown(const NE::CTrack& track, const NE::CLocation& location) const
    {
        const NE::CTrackMeasureSlice* slice = track.GetSliceAtLocation(location);
        const Mark* mark = slice ? slice->FindMark<Mark>() : nullptr;
        return mark ? FindNotationOf(*mark, *GetView()->GetScore()) : nullptr;
    }
    // Returns where a new mark of the layer will stand: in line with the layer's other marks in
    // that staff, or else just outside all that the staff shows. Pass a null track for marks that
    // apply to all staves; they stand at the highest staff. Above that staff, the place is raised
    // until `text` (a rectangle relative to its baseline) is clear of the music.
    CPoint GetPlaceInLayer(const NE::CLocation& location, const NE::CTrack* track, int layer,
                           const CRect& text = {}) const;
    int GetFontIndex(const NE::CFontDescription& font) const; // as the drawing context takes it
    int GetAscent(const NE::CFontDescription& font) const;

    // If a text of this kind is under the point, selects it, switches to select mode and returns
    // true.
    bool SelectPresent(CBVView& view, CPoint point);
    // Returns the line of the text under the point, from 0.
    int GetLineAt(const NE::CNotation& object, QPoint inWindow) const;
    void Type(NE::CNotation& object, int line = 0);
    void TypeNew(const CNewText& made, int line = 0);
    // Lets a dialog change the text that is being typed, or else the selected text.
    using Ask = std::function<std::optional<std::string>(const std::string& text,
                                                         const NE::CFontDescription& font)>;
    void EditInDialog(const std::string& name, const Ask& ask);
    // Adds the text and selects it. Returns null if the song refused it or does not show it.
    NE::CNotation* AddToSong(const CNewText& made);
    std::vector<NE::CNotation*> GetTexts() const; // the selected texts of this tool's kind
    std::vector<NE::CNotation*> GetTextsToAlign() const;
    // Moves the selected texts by one pixel for each press of an arrow key.
    bool NudgeSelected(const CKeyMessage& message);

    NE::CNotationPtr m_typed; // empty: the text is new
    CNewText m_new;

private:
    void Open(const std::string& text, int line);
    bool OnKeyWhileTyping(const CKeyMessage& message);
    std::optional<CEditTextCtl::Look> GetLook();
    void StoreNew(const std::string& text);
    void StoreChange(NE::CNotation& object, const std::string& text);

    const Kind m_kind;
    QPointer<CEditTextCtl> m_editor;
};
