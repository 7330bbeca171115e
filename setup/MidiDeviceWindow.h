#pragma once
#include <QMainWindow>

class CMidiDeviceDiagram;
class QMenu;

namespace NE {
class CMidiDevice;
class CMidiDeviceConfig;
}

// The whole MIDI set-up in a window of its own: configurations, ports and instruments as a diagram, with
// all that can be done to them in the menus. Each change works at once; what plays then stops.
class CMidiDeviceConfigFrameWnd : public QMainWindow
{
public:
    // The one that is open comes to the front.
    static void Open();

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    CMidiDeviceConfigFrameWnd();
    enum Needs { Nothing, Port, Device };
    void AddItem(QMenu& menu, const char* text, Needs needs,
                 void (CMidiDeviceConfigFrameWnd::*work)());
    QMenu& AddMenu(const char* text);
    void PopUp(const QPoint& screen);
    // Runs the work while nothing plays, and lets the change take effect.
    void Change(const std::function<void()>& work);
    NE::CMidiDevice* GetDevice() const; // the selected one

    void ChooseConfig();
    void NewConfig();
    void CopyConfig();
    void RenameConfig();
    void DeleteConfig();
    void ToggleAutoSelect();
    void BackUp();
    void Restore();
    void CopyReport();
    void ToggleExternal();
    void NewDevice();
    void EditDevice();
    void EditBanks();
    void ShowDrums();
    void ConnectToPort();
    void Disconnect();
    void Move(bool up); // among the devices of its port
    void MoveUp() { Move(true); }
    void MoveDown() { Move(false); }
    void PlayByDefault();
    void Test();
    void CopyDevice();
    void DeleteDevice();

    CMidiDeviceDiagram* m_diagram;
    std::vector<QMenu*> m_menus;
};
