#pragma once
#include "tools/frame/Palette.h"
#include <QAction>
#include <QToolBar>

#include <string>

class CMainWindow;

// The bar beside the score with the buttons of one palette: pictures with the letters that can be
// typed instead of them. Palettes that lead to others show rows with names. It keeps its width, since
// the music is laid out beside it.
class CPaletteBar : public QToolBar
{
public:
    explicit CPaletteBar(CMainWindow& frame);

    void ShowPalette(Palette palette, const std::string& name, bool asRows);
    void UpdateButtons(); // updates them from their commands
    // Marks the buttons whose letters begin with these.
    void MarkTypedLetters(const std::string& typed);

private:
    void Build();
    QWidget* MakeHead();
    QWidget* MakeButtons();

    CMainWindow& m_frame;
    Palette m_palette = Palette::None;
    std::string m_name;
    bool m_asRows = false;
    QAction* m_content = nullptr;
    QList<QAction*> m_actions;
};
