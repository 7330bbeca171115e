#pragma once
#include "platform/ui/Frame.h"

// The window of one song inside the main frame. It does not let a running print job be cut off
// unasked.
class CChildFrame : public CMDIChildWnd
{
public:
    bool OnClose() override;
    void OnDestroy() override;
};
