#pragma once

namespace mailer::tokens {

// Exists while a driver works. Meanwhile there is a file in the data folder; see WatchDrivers.
class DriverAtWork {
public:
    DriverAtWork() { Begin(); }
    DriverAtWork(const DriverAtWork&) = delete;
    ~DriverAtWork() { End(); }

    // Lets the driver wait for the user, perhaps until the computer is switched off.
    class Pause {
    public:
        Pause() { End(); }
        Pause(const Pause&) = delete;
        ~Pause() { Begin(); }
    };

private:
    static void Begin();
    static void End();
};

}
