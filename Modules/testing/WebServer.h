#pragma once
#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

inline namespace tessarin {

namespace testing_support {

// A web server on a free port of this machine. It records all requests, including their headers.
class WebServer {
public:
    using Answer = std::function<std::string(const std::string& request)>;  // returns the body, or all from "HTTP/1.1" on; empty: 404
    explicit WebServer(Answer answer = {});
    ~WebServer();
    WebServer(const WebServer&) = delete;
    WebServer& operator=(const WebServer&) = delete;
    std::string Host() const { return "127.0.0.1:" + std::to_string(port); }
    std::string Address() const { return "http://" + Host(); }
    std::vector<std::string> Requests() const;
private:
    void serve(int client);
    Answer answer;
    int handle = -1, port = 0;
    mutable std::mutex mutex;
    std::vector<std::string> requests;
    std::atomic<bool> isStopping = false;
    std::thread worker;
};

}

}
