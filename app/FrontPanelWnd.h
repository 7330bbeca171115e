#pragma once
#include <QScrollArea>

class QGridLayout;

// The start page: what the window shows while no song is open. It opens songs, and leads to help and to
// music on the web.
class CFrontPanelWnd : public QScrollArea
{
public:
    explicit CFrontPanelWnd(QWidget* parent);
    // Builds the page anew, with today's recent files.
    void LoadPage();

private:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void FitPage();

    QWidget* m_page = nullptr;
    QGridLayout* m_layout;
};
