#include "settings/PictureColours.h"

#include <QColor>

#include <algorithm>

template <class Filter>
static QImage Filtered(const QImage& picture, Filter filter)
{
    QImage result = picture.convertToFormat(QImage::Format_ARGB32);
    for (int y = 0; y < result.height(); ++y) {
        QRgb* row = reinterpret_cast<QRgb*>(result.scanLine(y));
        for (int x = 0; x < result.width(); ++x) {
            const QRgb colour = filter(row[x]);
            row[x] = qRgba(qRed(colour), qGreen(colour), qBlue(colour), qAlpha(row[x]));
        }
    }
    return result;
}

QImage MakeGrey(const QImage& picture)
{
    return Filtered(picture, [](QRgb colour) {
        const int grey = (3 * qRed(colour) + 6 * qGreen(colour) + qBlue(colour)) / 10;
        return qRgb(grey, grey, grey);
    });
}

QImage MakeLighter(const QImage& picture, float step)
{
    return Filtered(picture, [step](QRgb colour) {
        float hue, saturation, lightness;
        QColor(colour).getHslF(&hue, &saturation, &lightness);
        return QColor::fromHslF(hue, saturation, std::clamp(lightness + step, 0.0F, 1.0F)).rgb();
    });
}
