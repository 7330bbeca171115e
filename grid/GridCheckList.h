#pragma once
#include <QComboBox>

#include <string>
#include <vector>

// A drop-down list that is nothing but its list: when that closes, `activated` tells that the choice is made,
// also by Esc, which leaves it as it was.
class CGridChoiceList : public QComboBox
{
public:
    using QComboBox::QComboBox;
    void hidePopup() override;
};

// A drop-down list in which any number of choices can be ticked. It stays open until a key or a click
// elsewhere closes it; the first text names the whole.
class CGridCheckList : public CGridChoiceList
{
public:
    CGridCheckList(QWidget* parent, const std::vector<std::string>& texts);

    // The ticked places added up: 1 for the first, 2, 4 and so on. "": none.
    std::string GetTicks() const;
    void SetTicks(const std::string& ticks);

protected:
    bool eventFilter(QObject* object, QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void Turn(const QModelIndex& index);

    QString m_caption;
};
