#pragma once

#include "host/online/server.h"
#include "tests/files.h"

#include <thread>

// A server on the loopback address that runs on a thread of its own.
class TestServer {
public:
    explicit TestServer(const std::filesystem::path& folder, u16 port = 0, f64 requestsPerSecond = 1e9)
        : mServer(host::online::Server::Start({.folder = folder,
                                               .address = "127.0.0.1",
                                               .port = port,
                                               .maxClientsPerAddress = 1024,
                                               .requestsPerSecond = requestsPerSecond},
                                              [](const std::string& problem) { puts(problem.c_str()); })),
          mPort(mServer->GetPort()),
          mThread([this](std::stop_token stop) {
              while (!stop.stop_requested())
                  mServer->Serve(std::chrono::milliseconds(10));
          }) {}

    u16 GetPort() const { return mPort; }
    std::string GetAddress() const { return "127.0.0.1:" + std::to_string(mPort); }

private:
    std::unique_ptr<host::online::Server> mServer;
    u16 mPort;
    std::jthread mThread;
};
