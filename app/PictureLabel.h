#pragma once
#include "view/CommandPicture.h"

#include <QPainter>
#include <QWidget>

// A picture of view/CommandPicture.h that stands for itself, in the colours of the moment.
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
