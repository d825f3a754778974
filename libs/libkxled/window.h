#pragma once

#include "libs/libkxled/effect.h"

#include <QMainWindow>
#include <QTimer>

class KXRegistry;

namespace led {

class LEDPanel;

// Plays effects on a matrix of LEDs, each for half a minute. Space pauses, + and - change the number of LEDs, Left and
// Right the effect, Up and Down start it again, and I tells of it on the standard output.
// It shows itself, and deletes itself when it is closed.
class LEDWindow : public QMainWindow {
public:
    explicit LEDWindow(KXRegistry* store);  // keeps its size and place; may be null, else it outlives the window

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void closeEvent(QCloseEvent* event) override;

private:
    void createMenus();
    void resizeFramebuffer(int leds);
    void changeEffect(int steps);
    void drawFrame();
    void printStatus() const;

    KXRegistry* const store_;
    LEDPanel* const panel_;
    int leds_ = 32;                          // a side
    std::unique_ptr<LEDFramebuffer> frame_;  // null, like the effect, while the window is too small for it
    std::unique_ptr<WledEffect> effect_;
    int effect_index_ = 0;
    QTimer frame_timer_, effect_timer_;
    bool paused_ = false;
};

}  // namespace led
