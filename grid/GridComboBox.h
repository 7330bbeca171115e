#pragma once
#include "grid/GridControl.h"

// A cell that holds one of the choices of its style, or any other text too. Its arrow opens the list.
class CGridComboBox : public CGridControl
{
public:
    explicit CGridComboBox(bool takesAnyText = false) : m_takesAnyText(takesAnyText) {}

    void Draw(QPainter& painter, const CGridCell& cell) const override;
    QSize CalcSize(const CGridCell& cell) const override;
    std::vector<QRect> GetButtons(const CGridCell& cell) const override;

    bool CanOpen(bool isReadOnly) const override { return !isReadOnly; }
    QWidget* CreateEditor(QWidget* parent, const CGridCell& cell,
                          std::function<void()> finish) override;
    QString GetCurrentText(QWidget& editor) const override;
    void SetCurrentText(QWidget& editor, const QString& text) const override;
    void OnOpenedByClick(QWidget& editor, const QPoint& point, bool onButton) const override;
    std::optional<std::string> ConvertControlText(const CGridStyle& style,
                                                  const std::string& text) const override;

private:
    const bool m_takesAnyText;
};

// A cell that shows its first choice as a caption. Any of the others can be ticked in its list, which
// also opens in a read-only cell, to show the ticks.
class CGridCheckListComboBox : public CGridComboBox
{
public:
    std::string GetControlText(const CGridStyle& style) const override;

    bool CanOpen(bool) const override { return true; }
    QWidget* CreateEditor(QWidget* parent, const CGridCell& cell,
                          std::function<void()> finish) override;
    QString GetCurrentText(QWidget& editor) const override;
    void SetCurrentText(QWidget& editor, const QString& text) const override;
    std::optional<std::string> ConvertControlText(const CGridStyle&,
                                                  const std::string& text) const override
    {
        return text;
    }
};
