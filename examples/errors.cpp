// How a program starts the library and hears of what goes wrong.
#include <vorel/VoMessage.h>
#include <vorel/VoStatusHandler.h>
#include <vorel/VoUniverse.h>

#include <cstdio>

static void print(int number, const char* text) {
    std::printf("%d: %s\n", number, text);
}

int main() {
    if (VoUniverse::initialize() != kSuccess) return 1;
    VoStatusHandler::installHandler(print);

    // There is no message of that number: the call fails, and the error comes to `print`.
    const VoStatusCode status = VoMessage::sendMessage(1000, nullptr);
    std::printf("status %d\n", status);
    return status == kFailure ? 0 : 1;
}
