#pragma once
#include "Undo/src/UndoableList.h"
#include "engine/engrave/marks/Engrave.h"

#include <cstdint>
#include <string>

namespace NE {

// A header or footer of the song: title, page number, or any text with fields such as "<page>" and
// "<songtitle>". Pages show it at a distance from their edges. Each setter has pages laid out anew.
class CEngravePageText : public CEngrave
{
    OBJECT_CLASS(CEngravePageText)

public:
    enum Justification : std::uint16_t { AtLeft, AtRight, Centred, AtOffset };

    explicit CEngravePageText(CUndoManager* undo = nullptr) : CEngrave(undo) {}
    // The song takes the text; it appears at the top left of every page.
    CEngravePageText(CUndoManager* undo, CSong* song);
    CEngravePageText(CUndoManager* undo, CSong* song, const CEngravePageText& source);

    CSong* GetSong() const { return m_song; }
    const std::string& GetText() const { return m_text; }
    void SetText(CUndoManager* undo, const std::string& text);
    int GetFontIndex() const { return m_fontIndex; }
    void SetFontIndex(CUndoManager* undo, int index);

    // Offsets count from these two edges of the printable area.
    bool IsFromTop() const { return m_fromTop; }
    bool IsFromLeft() const { return m_fromLeft; }
    int GetXOffset() const { return m_xOffset; }
    int GetYOffset() const { return m_yOffset; }
    void SetPlacement(CUndoManager* undo, bool fromTop, bool fromLeft, int x, int y);
    int GetJustification() const { return m_justification; }
    void SetJustification(CUndoManager* undo, int justification);

    bool IsOnFirstPage() const { return m_onFirstPage; }
    bool IsOnLeftPages() const { return m_onLeftPages; } // except the first page
    bool IsOnRightPages() const { return m_onRightPages; }
    void SetPageSelection(CUndoManager* undo, bool first, bool left, bool right);

    // Three values that are saved and loaded, but not used. No command sets them.
    void SetOptions(CUndoManager* undo, int first, int second);
    void SetThirdOption(CUndoManager* undo, int value);

    void Delete(CUndoManager* undo, bool removeFromOwner = true) override;
    CTrackMeasure* GetTrackMeasure() const override { return nullptr; }
    void Serialize(CArchive& archive) override;
    void OnUndoStateChange(UndoneTo) override;

private:
    void PrepareLayoutChange(CUndoManager* undo);

    CSong* m_song = nullptr;
    std::string m_text;
    std::int16_t m_fontIndex = 0;
    std::int32_t m_xOffset = 0;
    std::int32_t m_yOffset = 0;
    std::uint8_t m_fromTop = 1;
    std::uint8_t m_fromLeft = 1;
    std::uint8_t m_onFirstPage = 1;
    std::uint8_t m_onLeftPages = 1;
    std::uint8_t m_onRightPages = 1;
    std::uint16_t m_justification = AtOffset;
    std::uint8_t m_firstOption = 1;
    std::uint8_t m_secondOption = 1;
    std::uint8_t m_thirdOption = 0;

    UNDO_STATE(CEngravePageText, CEngrave, m_text, m_fontIndex, m_xOffset, m_yOffset, m_fromTop,
               m_fromLeft, m_onFirstPage, m_onLeftPages, m_onRightPages, m_justification,
               m_firstOption, m_secondOption, m_thirdOption)
};

// The page texts of a song.
class CEngravePageTextList : public CUndoableList<CEngravePageText>
{
    OBJECT_CLASS(CEngravePageTextList)

public:
    explicit CEngravePageTextList(CSong* song = nullptr) : m_song(song) {}

    CSong* GetSong() const { return m_song; }
    void Serialize(CArchive& archive) override;
    void OnUndoableDelete(CUndoManager* undo) override;

private:
    CSong* m_song;
};
}
