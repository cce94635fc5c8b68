#include "game/gameplaymode/survey.h"

#include "engine/audio/kzaudiomanager.h"
#include "engine/core/kzgamemanager.h"
#include "engine/ui/kzuimanagerscaleform.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <fstream>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// An Open Sound Control message: the address "/1/push1", the type tag ",f", and 1.0 in big-endian order.
constexpr u8 cOscMessage[20] = {'/', '1', '/', 'p', 'u', 's', 'h',  '1',  0, 0,
                                0,   0,   ',', 'f', 0,   0,   0x3F, 0x80, 0, 0};

// The survey goes on without the device, so failures are ignored.
void SendOscMessage() {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<u16>(gpCommandLineArgs->GetInt(KZOption::Osc, 1)));
    if (inet_pton(AF_INET, gpCommandLineArgs->GetParameter(KZOption::Osc, 0).GetUtf8Ptr(),
                  &address.sin_addr) != 1)
        return;
    const int handle = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (handle < 0)
        return;
    sendto(handle, cOscMessage, sizeof cOscMessage, 0, reinterpret_cast<const sockaddr*>(&address),
           sizeof address);
    close(handle);
}

} // namespace

void BeginSurvey() {
    if (gpCommandLineArgs->IsSpecified(KZOption::Osc))
        gpAudioManager->Mute(true);
    SendOscMessage();
    std::ofstream("trailer_time.txt") << KZFormat("%f", gpGameManager->GetGameTime()).GetView();
    gpUIManager->LoadScene("ZelSurvey", "FullScreen");
}
