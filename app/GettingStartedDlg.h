#pragma once

// Welcomes the user at the start and offers the tutorial, until he asks not to be asked again.
void ShowGettingStarted();
