// Draws the music font as pictures to look at, with the program's own drawing context:
//
//     font-specimen FOLDER       signs-100.png and signs-400.png: every sign on a staff, with its
//                                box, code and name; music-100.png and music-400.png: how signs,
//                                stems, lines and curves fit together
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/parts/GlobalFontArray.h"
#include "platform/graphics/Picture.h"
#include "res/font/Tessivo.h"

#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

using NE::CNotateDC;

namespace {

constexpr int MusicSize = 100;
constexpr COLORREF BoxColor = RGB(255, 236, 205), PenColor = RGB(60, 160, 60);

void Label(CDC& dc, int x, int y, const std::string& text)
{
    CSelected<CFont> font(dc, CFont({ .height = -11, .face = "Arial" }));
    dc.SetBkMode(TRANSPARENT);
    dc.TextOut(x, y, text);
}

// Each cell is a staff with a sign's baseline on the middle line, or in the space under it when
// the sign stands there.
void DrawSigns(int zoom, const std::string& path)
{
    std::vector<int> codes;
    for (int code = 0; code < 256; ++code)
        if (tessivoGlyphs[code].name)
            codes.push_back(code);

    CPicture picture(1, 1);
    const int space = CNotateDC(picture.DC(), MusicSize, zoom).StaffSpacePx;
    const int width = std::max(180, 7 * space), height = 11 * space + 16, columns = 8;
    const int rows = (static_cast<int>(codes.size()) + columns - 1) / columns;
    CPicture sheet(columns * width, rows * height);
    CDC& device = sheet.DC();

    for (std::size_t i = 0; i < codes.size(); ++i) {
        const int left = static_cast<int>(i) % columns * width;
        const int top = static_cast<int>(i) / columns * height;
        const TessivoGlyph& glyph = tessivoGlyphs[codes[i]];
        {
            CSavedDC saved(device);
            device.SetViewportOrg({ left + space, top + 4 * space });
            CNotateDC dc(device, MusicSize, zoom);
            const int x = 64, y = 128;
            dc.SetDrawMode(CNotateDC::Logical);
            device.FillRect(dc.GetGlyphRect(x, y, codes[i]), BoxColor);
            dc.DrawStaffLines(0, 5 * 64, 5, 0, 0, CNotateDC::Greyed);
            dc.SetDrawMode(CNotateDC::Pixels);
            const int pen = dc.ToPixelsX(x + glyph.advance * 64 / tessivoShape.space);
            device.FillRect({ pen, dc.ToPixelsY(y - 32), pen + 1, dc.ToPixelsY(y + 32) }, PenColor);
            dc.DrawGlyph(x, y, codes[i]);
        }
        Label(device, left + 2, top + height - 14, std::to_string(codes[i]) + " " + glyph.name);
    }
    if (!sheet.Save(path))
        std::fprintf(stderr, "font-specimen: cannot write %s\n", path.c_str());
}

// ---- Music --------------------------------------------------------------------------------------

// Writes signs from left to right on one staff.
class Staff
{
public:
    Staff(CDC& device, int zoom, int yInSpaces)
        : m_saved(device), m_space(CNotateDC(device, MusicSize, zoom).StaffSpacePx)
    {
        device.SetViewportOrg({ m_space, yInSpaces * m_space });
        m_dc.emplace(device, MusicSize, zoom);
        m_dc->DrawStaffLines(0, Length, 5);
    }

    static constexpr int Length = 64 * 96;
    CNotateDC& DC() { return *m_dc; }
    int X() const { return m_x; }
    void Advance(int width) { m_x += width; }

    // What draws at x 0 is drawn at the current place.
    template <class Draw>
    void Here(const CRect& covered, Draw draw)
    {
        CSavedDC saved(*m_dc->DC);
        CPoint origin = m_dc->DC->GetViewportOrg();
        m_dc->DC->SetViewportOrg({ origin.x + m_dc->ToPixelsX(m_x), origin.y });
        draw();
        m_x += covered.right + 48;
    }

    void Clef(NE::ClefCode clef, bool cue = false)
    {
        Here(m_dc->GetClefRect(clef, 5, cue), [&] { m_dc->DrawClef(clef, 5, cue); });
    }

    void Key(const NE::CKeyDef& key, const NE::CKeyDef& old, NE::ClefCode clef)
    {
        Here(m_dc->GetKeySignatureRect(key, old, clef), [&] {
            CDrawModeGuardFor mode(*m_dc);
            m_dc->DrawKeySignature(key, old, clef);
        });
    }

    void Meter(const NE::CMeterDef& meter)
    {
        Here(m_dc->Measure([&](CNotateDC& dc) { dc.DrawMeter(meter, 5); }),
             [&] { m_dc->DrawMeter(meter, 5); });
    }

    void Rest(int valueClass, int dots = 0)
    {
        const int step = 3;
        Here(m_dc->GetRestRect(valueClass, step, dots),
             [&] { m_dc->DrawRest(valueClass, step, dots); });
    }

    struct Note
    {
        int step = 4;
        bool up = true;
        int flags = 0;
        int head = 71;
        bool cue = false;
        int accidental = NE::AccidentalNone;
        int dots = 0;
        char letter = 0;
        bool slash = false;
    };

    void Write(const Note& note)
    {
        const int half = m_dc->NoteHeadRightHalf;
        if (note.accidental != NE::AccidentalNone) {
            m_dc->SetDrawMode(CNotateDC::PixelsWithMusicFont);
            m_dc->DrawAccidental(note.accidental, false, note.step, note.up, m_x);
            m_x += m_dc->GetAccidentalRect(note.accidental, false, note.step, 0).right +
                   m_dc->AccidentalGap;
        }
        m_x += half;
        const int x = m_dc->ToPixelsX(m_x), length = (note.cue ? 140 : 224) + 48 * note.flags;
        const int end = note.step * 32 + (note.up ? -length : length);
        for (int step = -2; step >= note.step; step -= 2)
            m_dc->DrawLedgerLine(step, note.cue, x, note.up, false);
        for (int step = 10; step <= note.step; step += 2)
            m_dc->DrawLedgerLine(step, note.cue, x, note.up, false);
        if (note.head != 69 && note.head != 68)
            m_dc->DrawStem(note.up, note.cue, note.slash, note.flags, x, note.step, end);
        if (note.flags)
            m_dc->DrawFlags(note.flags, note.up, note.cue, x, end);
        m_dc->DrawNoteHead(note.head, note.cue, note.step, x, note.up, note.up, note.letter);
        if (note.dots)
            m_dc->DrawDots(note.dots, note.step, m_x + half + 20, note.step % 2 ? 0 : -32);
        m_x += half + 50 + 44 * note.dots + (note.flags ? 50 : 0) +
               (note.head == 68 || note.head == 69 ? 60 : 0);
    }

private:
    class CDrawModeGuardFor
    {
    public:
        explicit CDrawModeGuardFor(CNotateDC& dc) : m_dc(dc), m_old(dc.SetDrawMode(1)) {}
        ~CDrawModeGuardFor() { m_dc.SetDrawMode(m_old); }

    private:
        CNotateDC& m_dc;
        int m_old;
    };

    CSavedDC m_saved;
    int m_space;
    std::optional<CNotateDC> m_dc;
    int m_x = 32;
};

void DrawMusic(int zoom, const std::string& path)
{
    CPicture probe(1, 1);
    const int space = CNotateDC(probe.DC(), MusicSize, zoom).StaffSpacePx;
    CPicture sheet(99 * space, 86 * space);
    CDC& device = sheet.DC();
    const NE::CKeyDef noKey, sharps(7, NE::AccidentalSharp), flats(7, NE::AccidentalFlat);

    {
        Staff staff(device, zoom, 6);
        staff.Clef(NE::ClefTreble);
        staff.Key(sharps, noKey, NE::ClefTreble);
        staff.Meter(NE::CMeterDef(12, 8));
        for (int flags = 0; flags <= 4; ++flags)
            staff.Write({ .step = 6, .flags = flags });
        for (int flags = 0; flags <= 4; ++flags)
            staff.Write({ .step = 1, .up = false, .flags = flags });
        staff.Write({ .step = 5, .head = 70 });
        staff.Write({ .step = 2, .up = false, .head = 70 });
        staff.Write({ .step = 4, .head = 69 });
        staff.Write({ .step = 4, .head = 68 });
        staff.Write({ .step = -4, .up = false });
        staff.Write({ .step = 12 });
    }
    {
        Staff staff(device, zoom, 18);
        staff.Clef(NE::ClefBass);
        staff.Key(flats, noKey, NE::ClefBass);
        for (int code : { 1, 2, 3, 4, 5, 9, 10, 11, 12, 13 })
            staff.Write({ .step = 4 + code % 2, .accidental = code, .dots = code % 3 });
        for (int value : { -3, -2, -1, 0, 1, 2, 3, 4, 5 })
            staff.Rest(value, value == 0 || value == 1);
    }
    {
        Staff staff(device, zoom, 30);
        staff.Clef(NE::ClefAlto);
        for (int head = 219; head <= 228; ++head)
            staff.Write({ .step = 5, .head = head });
        for (int head = 219; head <= 228; ++head)
            staff.Write({ .step = 2, .up = false, .head = head });
        for (int i = 0; i < 7; ++i)
            staff.Write({ .step = 4 - i % 2,
                          .up = i % 2 == 0,
                          .head = i < 3 ? 229 : 230,
                          .letter = static_cast<char>('A' + i) });
        for (int flags = 0; flags <= 2; ++flags) {
            staff.Write({ .step = 4, .up = true, .flags = flags, .cue = true, .slash = flags < 2 });
            staff.Write(
                { .step = 3, .up = false, .flags = flags, .cue = true, .slash = flags < 2 });
        }
    }
    {
        Staff staff(device, zoom, 42);
        staff.Clef(NE::ClefTreble8Down);
        CNotateDC& dc = staff.DC();
        for (bool up : { true, false }) {
            for (int width : { 130, 200, 360, 640 }) {
                const int x = staff.X() + dc.NoteHeadWidth;
                const int step = up ? 5 : 3;
                staff.Write({ .step = step, .up = up });
                staff.Advance(width - dc.NoteHeadWidth - 50);
                staff.Write({ .step = step, .up = up });
                dc.DrawTie(x + 12, x + width - dc.NoteHeadWidth - 12, step,
                           up ? 24 + width / 20 : -24 - width / 20, up ? 12 : -76);
            }
        }
        for (int rise : { 0, 96, -96 }) {
            const int x = staff.X();
            dc.DrawSlur({ x, -64 }, { x + 130, -64 - 110 + rise / 3 },
                        { x + 390, -64 - 110 + rise * 2 / 3 }, { x + 520, -64 + rise });
            staff.Advance(560);
        }
    }
    {
        Staff staff(device, zoom, 54);
        CNotateDC& dc = staff.DC();
        staff.Advance(64);
        dc.DrawTrill(staff.X(), -64, NE::AccidentalNone, 500, true, false);
        dc.DrawTrill(staff.X() + 600, -64, NE::AccidentalFlat, 500, true, false);
        dc.DrawTrill(staff.X() + 1200, -64, NE::AccidentalSharp, 0, false, false);
        dc.DrawOrnamentSign(staff.X() + 1400, -64, 4, NE::AccidentalSharp, NE::AccidentalNone);
        dc.DrawOrnamentSign(staff.X() + 1600, -64, 6, NE::AccidentalNone, NE::AccidentalNone);
        dc.DrawOrnamentSign(staff.X() + 1800, -64, 7, NE::AccidentalNone, NE::AccidentalFlat);
        dc.DrawArpeggio(staff.X(), 0, 256, false);
        dc.DrawArpeggio(staff.X() + 100, -32, 320, true);
        dc.DrawWavyLine(staff.X() + 200, 200, staff.X() + 600, 60);
        dc.DrawTupletNumber({ .from = { staff.X() + 800, -40 }, .to = { staff.X() + 1100, -60 } });
        for (int kind = 0; kind <= 10; ++kind) {
            dc.DrawArticulation(kind, CNotateDC::NoArticulation, true,
                                staff.X() + 2100 + 190 * kind, -110);
            dc.DrawArticulation(kind, CNotateDC::NoArticulation, false,
                                staff.X() + 2100 + 190 * kind, 300);
        }
        int x = dc.ToPixelsX(staff.X());
        for (const char* mark :
             { "ppp", "pp", "p", "mp", "mf", "f", "ff", "fff", "sp", "sf", "sfz", "fz", "fp" }) {
            dc.DrawMusicText(x, dc.ToPixelsY(530), mark);
            x += dc.ToPixelsX(dc.GetMusicTextExtent(mark).cx + 100);
        }
    }
    {
        Staff staff(device, zoom, 68);
        CNotateDC& dc = staff.DC();
        int x = dc.ToPixelsX(300);
        for (int type = 0; type <= 6; ++type) {
            dc.DrawBarline({ .type = type, .x = x, .top = 0, .bottom = dc.StaffHeightPx },
                           CNotateDC::CurrentColor);
            x += dc.ToPixelsX(150);
        }
        for (bool toLeft : { false, true }) {
            dc.DrawBarline(
                { .type = toLeft ? CNotateDC::ThinThickBarline : CNotateDC::ThickThinBarline,
                  .x = x + dc.ToPixelsX(200),
                  .top = 0,
                  .bottom = dc.StaffHeightPx,
                  .leftDots = toLeft,
                  .rightDots = !toLeft,
                  .dotYs = { 128 },
                  .toLeft = toLeft },
                CNotateDC::CurrentColor);
            x += dc.ToPixelsX(400);
        }
        dc.DrawBeam({ .from = { x, dc.ToPixelsY(20) },
                      .to = { x + 20 * space, 0 },
                      .xa = x,
                      .xb = x + 8 * space });
        staff.Here({}, [&] { dc.DrawBrace(-300, dc.StaffHeight); });
        staff.Advance(80);
        staff.Here({}, [&] { dc.DrawBracket(-200, dc.StaffHeight); });
    }
    {
        Staff staff(device, zoom, 80);
        CNotateDC& dc = staff.DC();
        const int font =
            NE::CGlobalFontArray::FindOrAdd({ .face = "Times New Roman", .size = 120 });
        int x = 0;
        for (const char* text : { "Allegro \\213 = 120", "\\212 = \\211", "\\214 = \\215 = \\216",
                                  "C\\0767", "B\\079m7", "F\\1087", "G\\107", "A\\1117", "D\\110",
                                  "\\037 D.S. al \\038", "\\097 \\098 \\099 \\116 \\117 \\078" }) {
            dc.DrawMixedText(text, x, -96, font, MusicSize);
            x += dc.GetMixedTextRect(text, font, MusicSize).right + 200;
        }
    }
    if (!sheet.Save(path))
        std::fprintf(stderr, "font-specimen: cannot write %s\n", path.c_str());
}

} // namespace

int main(int argc, char** argv)
{
    if (argc != 2) {
        std::fprintf(stderr, "usage: font-specimen FOLDER\n");
        return 2;
    }
    const std::string folder = std::string(argv[1]) + "/";
    std::filesystem::create_directories(folder);
    for (int percent : { 100, 400 }) {
        DrawSigns(percent * 64 / 100, folder + "signs-" + std::to_string(percent) + ".png");
        DrawMusic(percent * 64 / 100, folder + "music-" + std::to_string(percent) + ".png");
    }
}
