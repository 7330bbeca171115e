#pragma once
#include "view/CommandPicture.h"

#include <QPainter>
#include <QWidget>

// A widget that shows a picture of view/CommandPicture.h, in the current colours.
class CPictureLabel : public QWidget
{
public:
    explicit CPictureLabel(const QSize& size, const std::string& drawing = {})
    {
        setFixedSize(size);
        setAttribute(Qt::WA_TransparentForMouseEvents);
        SetPicture(drawing);
    }
    void SetPicture(const std::string& drawing)
    {
        m_icon = MakeCommandPicture(drawing);
        update();
    }

private:
    void paintEvent(QPaintEvent*) override
    {
        QPainter painter(this);
        m_icon.paint(&painter, rect());
    }

    QIcon m_icon;
};
