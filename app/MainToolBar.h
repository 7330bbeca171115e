#pragma once
#include <QToolBar>

#include <vector>

class CMainFrame;
class CPictureLabel;
class QLabel;
class QSlider;
class QSpinBox;
class QToolButton;
struct CBoolSetting;

// The bar above the score: playback at the left, editing at the right. Its groups are lists of
// command names. In a narrow window whole groups are hidden, the least needed first.
class CMainToolBar : public QToolBar
{
    // findChild tells it from other bars by that.
    Q_OBJECT

public:
    explicit CMainToolBar(CMainFrame& frame);
    // Shown if the user wants it, over a score and the start page; not over pages of text or the web.
    void ShowForView();
    void ShowPlayback(); // tempo and volume as they are now
    void ShowWhatFits(); // hides the groups that do not fit or are switched off

protected:
    void changeEvent(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    struct Group
    {
        QList<QAction*> actions;
        int givesWay; // order of hiding, the lowest first; 0: never hidden
        const CBoolSetting* isWanted;
    };
    int LengthOf(const QSize& size) const; // along the bar, which may stand upright at a side
    int LengthOf(const Group& group) const;
    QList<QWidget*> MakeTempo();
    QList<QWidget*> MakeVolume();

    CMainFrame& m_frame;
    std::vector<Group> m_groups;
    CPictureLabel* m_beatPicture;
    QLabel* m_beats;
    QSpinBox* m_percent;
    QSlider* m_volume;
    QToolButton* m_playButton = nullptr;
    int m_beatTicks = 0;
};
