#pragma once
#include <QComboBox>
#include <QElapsedTimer>
#include <QWheelEvent>

#include <string>
#include <vector>

// The drop-down list of an open cell, as wide as its longest entry. Tab chooses and goes on, and typing
// finds an entry by its name. Unless a text can be typed beside it, the list opens at once, and `activated`
// tells when it has closed, also by Esc, which leaves the choice as it was.
class CGridDropDown : public QComboBox
{
public:
    CGridDropDown(QWidget* parent, const std::vector<std::string>& choices, bool isEditable);

    void showPopup() override;
    void hidePopup() override;

protected:
    bool eventFilter(QObject* object, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void inputMethodEvent(QInputMethodEvent* event) override;
    void wheelEvent(QWheelEvent* event) override { event->ignore(); } // it scrolls the table

private:
    void Search(const QString& letters);
    int FindEntry(const QString& text, int from) const;

    QString m_typed;
    QElapsedTimer m_sinceTyped;
};

// A drop-down list in which any number of choices can be ticked. It stays open until a key or a click
// elsewhere closes it.
class CGridCheckListComboLBox : public CGridDropDown
{
public:
    CGridCheckListComboLBox(QWidget* parent, const QString& caption,
                            const std::vector<std::string>& choices, bool isReadOnly);

    // Returns the ticks as a bit mask in decimal: 1 for the first choice, then 2, 4 and so on.
    // Empty if none is ticked.
    QString GetTicks() const;
    void SetTicks(const QString& ticks);

protected:
    bool eventFilter(QObject* object, QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    bool IsTicked(int place) const
    {
        return itemData(place, Qt::CheckStateRole).toInt() == Qt::Checked;
    }
    void Tick(int place, bool tick)
    {
        setItemData(place, tick ? Qt::Checked : Qt::Unchecked, Qt::CheckStateRole);
    }
    void Turn(const QModelIndex& index);

    const QString m_caption;
    const bool m_isReadOnly;
};
