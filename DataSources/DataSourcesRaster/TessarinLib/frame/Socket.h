#pragma once
#include <netinet/in.h>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// A blocking TCP connection over IPv4, or a server that accepts connections. Failing calls throw their message as char*, which is valid
// until the thread's next failure; numbers in it are socket errors (61: connection refused, 48: address in use).
class TESSARIN_API CSocket {
public:
    enum sock_type : int32_t { server = 0, client = 1 };
    CSocket(sock_type role, const char* host, int port);  // null host: a server listens on all addresses, a client uses localhost
    CSocket(SOCKET accepted, const sockaddr* address);
    ~CSocket();
    CSocket(const CSocket&) = delete;
    CSocket& operator=(const CSocket&) = delete;

    void setQueueLength(int length) { queueLength = length; }  // stored, but not used: the backlog is always 5
    void Listen();
    CSocket* Accept();  // the caller deletes it
    void Connect();
    int Send(const unsigned char* data, int length);  // sends all bytes
    int Receive(unsigned char* buffer, int length, int single);  // single > 0: the bytes of one read; otherwise exactly length bytes
    int dataReady(int32_t seconds, int32_t milliseconds);  // 1 if data can be read, 0 after the timeout

    char* getHostName() const;  // always "Unavailable"; the caller frees this string and that of getHostAddressString with free()
    char* getHostAddressString() const;
    sockaddr_in* getSockAddr() { return &address; }
    void setSendBufSize(int size);
    int getSendBufSize() const { return sendBufferSize; }
    static void wait_msec(int milliseconds) { Sleep(uint32_t(milliseconds)); }

private:
    void setOptions();

    SOCKET socket;
    int32_t queueLength = 1024;
    sock_type role;
    sockaddr_in address{};
    int32_t sendBufferSize = 0;
};

}
