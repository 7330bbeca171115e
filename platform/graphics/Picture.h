#pragma once
#include "platform/graphics/DC.h"

#include <string>

// Things to draw on that need no window: a picture in memory, and a PDF file.
//
//     CPicture picture(800, 600);               CPdf pdf("score.pdf", { 2100, 2970 });
//     Draw(picture.DC());                       Draw(pdf.DC()); pdf.NewPage(); Draw(pdf.DC());
//     picture.Save("page.png");                 pdf.Close();

class CPicture
{
public:
    CPicture(int width, int height, int dpi = 96); // white
    ~CPicture();

    CDC& DC() { return *m_dc; }
    int Width() const;
    int Height() const;
    COLORREF Pixel(int x, int y) const;
    bool operator==(const CPicture& other) const; // the same pixels
    // The form is taken from the name's ending, such as ".png". False when it cannot be written.
    bool Save(const std::string& path) const;

private:
    struct Image;
    std::unique_ptr<Image> m_image;
    std::unique_ptr<CDC> m_dc;
};

class CPdf
{
public:
    // The size of the paper in tenths of a millimetre. Without margins: (0, 0) is its corner.
    CPdf(const std::string& path, CSize paper, const std::string& title = {}, int dpi = 600);
    ~CPdf();

    CDC& DC() { return *m_dc; }
    void NewPage();
    bool Close(); // finishes the file; false when it could not be written whole

private:
    struct Writer;
    std::unique_ptr<Writer> m_writer;
    std::unique_ptr<CDC> m_dc;
};
