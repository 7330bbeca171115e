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

// A text that does not exist yet: it comes into the song when something has been typed.
struct CNewText
{
    NE::CTrack* track = nullptr;
    NE::CLocation location = {};
    CPoint point = {}; // on the page, where the user clicked
    NE::CFontDescription font = {};
    bool hasOwnFont = false; // else it has that of its kind

    // What was typed goes into the mark that shows it.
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

// The base of tools whose signs are texts. In add mode a click begins a new text, in select mode a
// click on a selected one opens it, and both are typed right on the page (EditTextCtl.h). A tool says
// what it makes and where; fonts, arrow keys and the end of typing are the same for all.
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
        bool NE::CHideTypesOfObjects::*hidden = nullptr; // the part's flag for them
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

    CBVView*
    GetView() const override; // where one types, also when another window comes to the front

    // ---- Typing ---------------------------------------------------------------------------------
    bool IsTyping() const override { return m_editor; }
    void FinishTyping() override;
    void EndTextEntry(); // what is typed, or the work on what is selected
    CEditTextCtl* GetEditor() const { return m_editor; }

    // ---- The look of what is selected, or just being typed --------------------------------------
    using FontChange = std::function<void(NE::CFontDescription&)>;
    void ChangeFonts(const std::string& name, const FontChange& change, unsigned step = 0);
    int GetFontState(const std::function<bool(const NE::CFontDescription&)>& isSo) const;
    void ChangeFontOfSelected();
    bool HasFontDialog() const { return *m_kind.fontTitle; }
    bool HasTexts() const { return IsTyping() || !GetTexts().empty(); }
    // Alike edges for all that is selected: that of the first.
    void AlignEdges(bool top);
    bool CanAlign() const;

protected:
    // Into the song, inside an edit: returns made.PutInto(undo, mark).
    virtual NE::CEngrave* CreateTextObject(CUndoManager* undo, const CNewText& made) = 0;
    // Where its first line will stand on the page: the left end, or the middle.
    virtual CPoint GetBaseline(const CNewText& made) const = 0;
    virtual CPoint GetBaseline(const NE::CNotation& object) const;
    // Which end of it stands there: see CEditTextCtl::Look. Null: the text is new.
    virtual double GetAnchor(const NE::CNotation* object = nullptr) const
    {
        return m_kind.isCentred ? CEditTextCtl::Middle : 0;
    }
    // In the status bar, while one types.
    virtual std::string GetHint() const;
    // The text that a click beside it means too, as the syllable of the note. Null: there is none.
    virtual NE::CNotation* FindTextObjectAt(const CPlace& place) const { return nullptr; }
    // Of the keys that are typed into a text, those with a meaning of their own.
    virtual bool OnTypedKey(const CKeyMessage& message) { return false; }
    // Whether the object is still selected when the typing has ended.
    virtual bool StaysSelected() const { return false; }

    // What shows the mark of a track there. Null without one.
    template <class Mark>
    NE::CNotation* FindShown(const NE::CTrack& track, const NE::CLocation& location) const
    {
        const NE::CTrackMeasureSlice* slice = track.FindSlice(location);
        const Mark* mark = slice ? slice->FindMark<Mark>() : nullptr;
        return mark ? FindNotationOf(*mark, *GetView()->GetScore()) : nullptr;
    }
    // Where marks of a layer stand: on the line of the others in that staff, or else next to all that
    // the staff shows. Those of all staves stand at the highest one: then the track is null.
    // Above the highest staff it is as high as the text needs, which covers that much from its line.
    CPoint GetPlaceInLayer(const NE::CLocation& location, const NE::CTrack* track, int layer,
                           const CRect& text = {}) const;
    int GetFontIndex(const NE::CFontDescription& font) const; // as the drawing context takes it
    int GetAscent(const NE::CFontDescription& font) const;

    // A text of this kind that stands under the point already.
    bool SelectPresent(CBVView& view, CPoint point);
    int GetLineAt(const NE::CNotation& object, QPoint inWindow) const; // of a text, from 0
    void Type(NE::CNotation& object, int line = 0);
    void TypeNew(const CNewText& made, int line = 0);
    // A dialog changes what is typed, or the selected text.
    using Ask = std::function<std::optional<std::string>(const std::string& text,
                                                         const NE::CFontDescription& font)>;
    void EditInDialog(const std::string& name, const Ask& ask);
    // What was typed stands in the song, and typing goes on. Null when nothing was typed yet.
    NE::CNotation* StoreTyped();
    // Selects it, too. Null when the song refused it, or does not show it.
    NE::CNotation* AddToSong(const CNewText& made);
    std::vector<NE::CNotation*> GetTexts() const; // selected, of this kind
    std::vector<NE::CNotation*> GetTextsToAlign() const;
    // One pixel for each press of an arrow.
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
