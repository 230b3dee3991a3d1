/*
 * Wraps a blocking IPv4 TCP socket in the role of a client or a server. A server is bound by its
 * constructor, then needs Listen before Accept, which returns a new socket for each connection; a
 * client calls Connect before it transfers data. Listen, Accept and Connect refuse the wrong role.
 * Failures are thrown as char* messages, so callers have to catch that type.
 */
#include "frame/Socket.h"
#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>

inline namespace tessarin {

namespace {

constexpr int backlog = 5;

// The text outlives an object whose construction failed.
template <class... Args> [[noreturn]] void fail(const char* format, Args... args) {
    // One buffer per thread: the next failure on the thread overwrites the text, and the catcher
    // must not free it. Longer messages are cut to 255 characters.
    thread_local char message[256];
    std::snprintf(message, sizeof message, format, args...);
    throw static_cast<char*>(message);
}

// Takes off the offset of Windows socket codes, so that 10061 is reported as 61.
int errorNumber() { return WSAGetLastError() - 10000; }

bool resolve(const char* host, in_addr& address) {
    addrinfo hints{}, *found = nullptr;
    hints.ai_family = AF_INET;
    hints.ai_socktype = SOCK_STREAM;
    if (getaddrinfo(host, nullptr, &hints, &found) != 0) return false;
    // The cast holds because the hints admit only AF_INET results. The first address found is
    // used.
    address = reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr;
    freeaddrinfo(found);
    return true;
}

void waitFor(SOCKET socket, int16_t events) {
    pollfd state{socket, events, 0};
    // Waits without a time limit, and starts again if a signal interrupts it.
    while (poll(&state, 1, -1) < 0) {
        if (errno != EINTR) fail("%d", errorNumber());
    }
}

}

CSocket::CSocket(sock_type role, const char* host, int port)
    : socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, IPPROTO_TCP)), role(role) {
    if (socket < 0) fail("Socket level exception: %d", errorNumber());
    try {
        address.sin_family = AF_INET;
        address.sin_port = htons(uint16_t(port));
        if (host && !resolve(host, address.sin_addr)) fail("Unable to resolve address %s", host);
        if (!host && role == client) resolve("localhost", address.sin_addr);
        setOptions();  // before binding: otherwise a restarted server waits a minute for its port
        if (role == server && bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
            fail("Unable to bind %d", errorNumber());
    } catch (...) {
        // The destructor does not run for an object whose constructor throws, so the descriptor is
        // closed here.
        closesocket(socket);
        throw;
    }
}

// Takes over the accepted descriptor. With the client role it can transfer data, while Listen and
// Accept refuse it.
CSocket::CSocket(SOCKET accepted, const sockaddr* peer) : socket(accepted), role(client) {
    std::memcpy(&address, peer, sizeof address);
    setOptions();
}

CSocket::~CSocket() {
    setOptions();
    shutdown(socket, SHUT_RDWR);
    closesocket(socket);
}

void CSocket::setOptions() {
    // Closing waits up to one second for unsent data.
    const linger lingering{1, 1};
    const int on = 1;
    setsockopt(socket, SOL_SOCKET, SO_LINGER, &lingering, sizeof lingering);
    setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
}

void CSocket::Listen() {
    if (role == client) fail("Cannot listen on client");
    if (listen(socket, backlog) != 0) fail("%d", errorNumber());
}

CSocket* CSocket::Accept() {
    if (role == client) fail("Cannot accept on client");
    sockaddr_in peer{};
    socklen_t length = sizeof peer;
    SOCKET accepted;
    while ((accepted = accept4(socket, reinterpret_cast<sockaddr*>(&peer), &length, SOCK_CLOEXEC)) < 0) {
        // A signal, or a peer that gave up before being accepted, does not end the wait.
        if (errno != EINTR && errno != ECONNABORTED) fail("%d", errorNumber());
    }
    // The caller owns the new socket and has to delete it.
    return new CSocket(accepted, reinterpret_cast<const sockaddr*>(&peer));
}

void CSocket::Connect() {
    if (role == server) fail("Cannot connect on server");
    if (connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) fail("%d", errorNumber());
}

int CSocket::Send(const unsigned char* data, int length) {
    int sent = 0;
    while (sent < length) {
        waitFor(socket, POLLOUT);
        // Without MSG_NOSIGNAL, writing to a connection closed by the peer would raise SIGPIPE,
        // which ends the process by default.
        const ssize_t part = send(socket, data + sent, size_t(length - sent), MSG_NOSIGNAL);
        if (part < 0 && errno != EINTR) fail("%d", errorNumber());
        // An interrupted call counts as 0 bytes. With length 10 and parts of 4, -1 and 6, sent
        // goes 4, 4, 10.
        sent += int(std::max<ssize_t>(part, 0));
    }
    return sent;
}

int CSocket::Receive(unsigned char* buffer, int length, int single) {
    int received = 0;
    while (received < length) {
        const ssize_t part = recv(socket, buffer + received, size_t(length - received), 0);
        // The peer has closed the connection. This throws even after some bytes have arrived, so
        // their number is lost to the caller.
        if (part == 0) fail("Receive empty");
        if (part < 0 && errno != EINTR) fail("%d", errorNumber());
        received += int(std::max<ssize_t>(part, 0));
        // With a positive single, the first bytes to arrive suffice; otherwise the loop goes on
        // until length is reached.
        if (single > 0 && received > 0) break;
    }
    return received;
}

int CSocket::dataReady(int32_t seconds, int32_t milliseconds) {
    pollfd state{socket, POLLIN, 0};
    // Computed in 64 bits: 3,000,000 seconds give 3,000,000,000 ms, which is cut to INT32_MAX.
    // Negative times become 0, as poll would take them as no limit.
    const int64_t time = std::clamp<int64_t>(int64_t(seconds) * 1000 + milliseconds, 0, INT32_MAX);
    const int ready = poll(&state, 1, int(time));
    if (ready < 0 && errno != EINTR) fail("%d", errorNumber());
    // An interrupted wait returns 0, just like a timeout.
    return std::max(ready, 0);
}

char* CSocket::getHostName() const {
    auto* name = static_cast<char*>(std::calloc(256, 1));
    return name ? std::strcpy(name, "Unavailable") : nullptr;
}

char* CSocket::getHostAddressString() const {
    // Allocated with calloc, so the caller has to release it with free; null if memory runs out.
    auto* text = static_cast<char*>(std::calloc(64, 1));
    if (text) inet_ntop(AF_INET, &address.sin_addr, text, 64);
    return text;
}

void CSocket::setSendBufSize(int size) {
    setsockopt(socket, SOL_SOCKET, SO_SNDBUF, &size, sizeof size);
    // Holds the requested size, which may differ from what the system sets.
    sendBufferSize = size;
}

}
