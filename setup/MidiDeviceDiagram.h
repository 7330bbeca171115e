#pragma once
#include "engine/playback/devices/MidiDeviceConfig.h"
#include "platform/core/Messages.h"

#include <QWidget>

#include <map>

// The current configuration as a picture: each port that is used, the instruments behind it, and then
// those without a port. Sixteen lamps beside an instrument are its channels: a click allows or forbids one,
// and they light up while notes go out. A red one shows notes that come in.
//
// A row can be selected with the mouse and the arrow keys.
class CMidiDeviceDiagram : public QWidget
{
public:
    CMidiDeviceDiagram();
    ~CMidiDeviceDiagram() override;

    void Refresh(); // after any change
    // What is selected; null: nothing of that kind. A port has no connection.
    NE::CWindowsMidiPort* GetPort() const;
    NE::CMidiDeviceConnection* GetConnection() const;

    std::function<void()> onOpen;              // Enter, or a double click
    std::function<void(const QPoint&)> onMenu; // on the screen
    std::function<void(NE::CMidiDeviceConnection&, int channel)> onChannel;

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    struct Row
    {
        NE::CWindowsMidiPort* port;
        NE::CMidiDeviceConnection* connection; // null: the row of the port itself
        QRect rect;
    };
    struct Columns
    {
        int in, out, kind, name, recording, channels, end;
    };
    Columns MeasureColumns() const;
    std::vector<Row> FindRows() const;
    const Row* FindSelected(const std::vector<Row>& rows) const;
    void Select(const Row& row);
    QRect GetLamp(const Row& row, int channel) const;
    void PaintRow(QPainter& painter, const Row& row) const;
    void OnNote(MidiHandle port, std::uint32_t message);

    const void* m_selected = nullptr; // port or connection; may have gone since
    WindowHandle m_notes;
    std::map<std::pair<MidiHandle, int>, int> m_sounding; // by port and channel
};
