#pragma once

#include "host/online/server.h"
#include "tests/files.h"

#include <thread>

// A server on the loopback address that runs on a thread of its own.
class TestServer {
public:
    explicit TestServer(const std::filesystem::path& folder, u16 port = 0, f64 requestsPerSecond = 1e9)
        : TestServer({.folder = folder,
                      .port = port,
                      .maxConnectionsPerAddress = 4000,
                      .requestsPerSecond = requestsPerSecond,
                      .bytesPerSecond = 1e9}) {}
    explicit TestServer(host::online::ServerOptions options)
        : mServer(Start(std::move(options))),
          mPort(mServer->GetPort()),
          mThread([this](std::stop_token stop) {
              while (!stop.stop_requested())
                  mServer->Serve(std::chrono::milliseconds(10));
          }) {}

    u16 GetPort() const { return mPort; }
    // Returns for how long the server's thread has kept a processor busy.
    f64 GetProcessorSeconds() {
        clockid_t clock = 0;
        timespec time = {};
        pthread_getcpuclockid(mThread.native_handle(), &clock);
        clock_gettime(clock, &time);
        return static_cast<f64>(time.tv_sec) + static_cast<f64>(time.tv_nsec) * 1e-9;
    }
    std::string GetAddress() const { return "127.0.0.1:" + std::to_string(mPort); }

private:
    static std::unique_ptr<host::online::Server> Start(host::online::ServerOptions options) {
        options.address = "127.0.0.1";
        return host::online::Server::Start(options,
                                           [](const std::string& problem) { puts(problem.c_str()); });
    }

    std::unique_ptr<host::online::Server> mServer;
    u16 mPort;
    std::jthread mThread;
};
