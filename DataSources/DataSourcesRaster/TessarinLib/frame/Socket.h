#pragma once
#include <netinet/in.h>
#include "frame/api.h"
#include "platform.h"

inline namespace tessarin {

// A blocking TCP connection over IPv4, or the server that accepts such. What fails throws its message as char*, which lives until the
// thread's next failure; numbers in it are socket errors (61: refused, 48: address in use).
class TESSARIN_API CSocket {
public:
    enum sock_type : int32_t { server = 0, client = 1 };
    CSocket(sock_type role, const char* host, int port);  // without a host: a server listens everywhere, a client takes localhost
    CSocket(SOCKET accepted, const sockaddr* address);
    ~CSocket();
    CSocket(const CSocket&) = delete;
    CSocket& operator=(const CSocket&) = delete;

    void setQueueLength(int length) { queueLength = length; }  // is only kept: Listen queues five
    void Listen();
    CSocket* Accept();  // the caller deletes it
    void Connect();
    int Send(const unsigned char* data, int length);  // all of it
    int Receive(unsigned char* buffer, int length, int single);  // single above 0: what one read gives; else exactly length bytes
    int dataReady(int32_t seconds, int32_t milliseconds);  // 1 when there is something to read, 0 when the time has passed

    char* getHostName() const;  // "Unavailable"; both texts are freed by the caller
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
