/*
 * Serves HTTP on the loopback address from one background thread, which takes one connection at a
 * time. A request is recorded under the mutex before the answer function is called, and that call
 * runs without the lock. The destructor sets a flag, joins the thread and only then closes the
 * listening socket, which the thread uses until its end.
 */
#include "Modules/testing/WebServer.h"
#include <algorithm>
#include <cstdio>
#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

inline namespace tessarin {

namespace testing_support {

WebServer::WebServer(Answer newAnswer) : answer(std::move(newAnswer)), handle(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    // The port is still 0 here, so the system picks a free one, which getsockname reports below.
    bind(handle, reinterpret_cast<sockaddr*>(&address), size);
    listen(handle, 10);
    getsockname(handle, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
    worker = std::thread([this] {
        while (!isStopping) {
            pollfd listener{handle, POLLIN, 0};
            // The wait of 20 ms bounds how long an idle thread takes to notice isStopping.
            if (poll(&listener, 1, 20) > 0) serve(accept(handle, nullptr, nullptr));
        }
    });
}

WebServer::~WebServer() {
    isStopping = true;
    worker.join();
    close(handle);
}

std::vector<std::string> WebServer::Requests() const {
    const std::lock_guard guard(mutex);
    return requests;
}

void WebServer::serve(int client) {
    const timeval timeout{1, 0};
    setsockopt(client, SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout);
    std::string request;
    char buffer[4096];
    // Reads until the blank line after the headers, the end of the connection or a second without
    // data.
    for (ssize_t count; request.find("\r\n\r\n") == std::string::npos && (count = recv(client, buffer, sizeof buffer, 0)) > 0;)
        request.append(buffer, size_t(count));
    {
        const std::lock_guard guard(mutex);
        requests.push_back(request);
    }
    std::string body = answer ? answer(request) : std::string(), status = body.empty() ? "404 Not Found" : "200 OK";
    size_t first = 0, last = 0;
    const size_t range = request.find("Range: bytes="), total = body.size();
    if (range != std::string::npos && std::sscanf(request.c_str() + range, "Range: bytes=%zu-%zu", &first, &last) == 2 && first < total) {
        // For "bytes=2-99" and a body of 10 bytes, last becomes 9 and 8 bytes are sent.
        last = std::min(last, total - 1);
        body = body.substr(first, last - first + 1);
        status = "206 Partial Content\r\nAccept-Ranges: bytes\r\nContent-Range: bytes " + std::to_string(first) + "-" + std::to_string(last) + "/"
                 + std::to_string(total);
    }
    const std::string head = "HTTP/1.1 " + status + "\r\nContent-Length: " + std::to_string(body.size()) + "\r\nConnection: close\r\n\r\n";
    // HEAD gets the length of the body without the body itself.
    const std::string text = body.starts_with("HTTP/") ? body : request.starts_with("HEAD") ? head : head + body;
    send(client, text.data(), text.size(), MSG_NOSIGNAL);
    close(client);
}

}

}
