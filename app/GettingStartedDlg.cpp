#include "app/GettingStartedDlg.h"

#include "app/BVApp.h"
#include "app/Help.h"
#include "platform/ui/MessageBox.h"
#include "settings/Settings.h"

#include <QDialog>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

namespace {

class CGettingStartedDlg : public QDialog
{
public:
    enum Answer { Later = Rejected, Tutorial, Never };

    CGettingStartedDlg() : QDialog(DefaultDialogParent())
    {
        constexpr int Margin = 18, BetweenButtons = 8;
        setWindowTitle("Welcome to Brevanto Solvio");
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(Margin, Margin, Margin, Margin);
        layout->setSpacing(BetweenButtons);
        auto* advice = new QLabel("It is recommended that you follow at least the first few "
                                  "minutes of the Solvio tutorial.");
        advice->setWordWrap(true);
        layout->addWidget(advice);
        layout->addSpacing(BetweenButtons);
        AddButton("Show tutorial", Tutorial);
        AddButton("Skip tutorial, but ask me again later", Later);
        AddButton("Skip tutorial, and please do not ask me again", Never);
    }

private:
    void AddButton(const char* text, Answer answer)
    {
        auto* button = new QPushButton(text);
        connect(button, &QPushButton::clicked, this, [this, answer] { done(answer); });
        layout()->addWidget(button);
    }
};

}

void ShowGettingStarted()
{
    if (!Setting::DisplayFirstTip)
        return;
    const int answer = CGettingStartedDlg().exec();
    if (answer == CGettingStartedDlg::Tutorial)
        GetApp()->ShowHelpTopic("tutorial");
    else if (answer == CGettingStartedDlg::Never)
        Setting::DisplayFirstTip.Set(false);
}
