/*
 * Tests HttpRequest and the reading of connection files without outside servers. serveOnce runs a
 * small HTTP server on the loopback address in a thread, lets a callback send one request to its
 * port, and returns the first line of that request, so a test can check both the reply and the
 * encoded URL. The connection test writes its files into a temporary folder.
 */
#include <gmock/gmock.h>
#include <arpa/inet.h>
#include <fstream>
#include <sys/socket.h>
#include <functional>
#include <thread>
#include <unistd.h>
#include "Modules/testing/testing.h"
#include "com/factory.h"
#include "com/variant.h"
#include "halvex/text.h"
#include "objects/json/json.h"
#include "objects/property/propertySet.h"
#include "objects/server/server.h"

inline namespace tessarin {

namespace {

// Responds to one request with a body, and returns the request's first line.
std::string serveOnce(const std::string& body, const std::function<void(int port)>& ask) {
    // The port in the address is left at 0, so the system picks a free one and parallel test runs
    // do not collide. getsockname then tells which one it is.
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    EXPECT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), length), 0);
    // Listens before the thread starts, so a connection made before accept runs waits in the queue
    // and is not refused.
    EXPECT_EQ(listen(listener, 1), 0);
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    std::string request(4096, 0);
    std::thread server([&] {
        const int client = accept(listener, nullptr, nullptr);
        // recv returns -1 on error, which would become a huge size; the maximum with 0 gives an
        // empty request. A single recv is enough, as only the first line is used.
        request.resize(size_t(std::max<ssize_t>(recv(client, request.data(), request.size(), 0), 0)));
        const std::string answer = "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n"
                                   + body;
        // MSG_NOSIGNAL keeps a client that has already hung up from ending the test process with
        // SIGPIPE.
        EXPECT_EQ(send(client, answer.data(), answer.size(), MSG_NOSIGNAL), ssize_t(answer.size()));
        close(client);
    });
    // The callback has to connect to the port: otherwise accept, and with it join, would wait
    // forever.
    ask(ntohs(address.sin_port));
    // The thread writes to request, which may be read only after this.
    server.join();
    close(listener);
    return request.substr(0, request.find('\r'));
}

TEST(Http, FetchesJson) {
    ComPtr<IHttpRequest> http;
    ComPtr<IPropertySet> parameters;
    ASSERT_EQ(HxCreateInstance(CLSID_HttpRequest, http), S_OK);
    ASSERT_EQ(HxCreateInstance(CLSID_PropertySet, parameters), S_OK);
    parameters->SetProperty(L"f"_bstr, Variant(L"json"));
    parameters->SetProperty(L"where"_bstr, Variant(L"a b&c"));
    // Serves the body to one request and checks the status. On failure the answer stays null, and
    // so the name stays empty.
    const auto request = [&](const std::string& body, HRESULT expected) {
        return serveOnce(body, [&](int port) {
            ComPtr<IJSONObject> answer;
            EXPECT_EQ(http->Request(BString(String().Format(L"http://127.0.0.1:%d/rest", port)), parameters.get(), &answer), expected);
            BString name;
            if (answer) answer->GetString(L"name"_bstr, &name, nullptr);
            EXPECT_EQ(name, SUCCEEDED(expected) ? L"café" : L"");
        });
    };
    EXPECT_EQ(request(R"({"name": "café"})", S_OK), "GET /rest?f=json&where=a%20b%26c HTTP/1.1");
    // The transfer succeeds here, but the body is not JSON.
    request("<html>", E_FAIL);
    ComPtr<IJSONObject> answer;
    EXPECT_EQ(http->Request(L"file:///etc/hostname"_bstr, nullptr, &answer), E_INVALIDARG);
}

TEST(Connections, AreReadFromTheirFile) {
    const testing_support::TemporaryFolder folder;
    // The temporary stream is destroyed at the end of the statement, which writes and closes the
    // file before it is read.
    std::ofstream(folder / "good.ywh") << R"({"url": "https://host", "port": 443})";
    std::ofstream(folder / "bad.ywh") << "{";
    ComPtr<IServerConnectionManager> manager;
    ASSERT_EQ(HxCreateInstance(CLSID_ServerConnectionManager, manager), S_OK);
    ComPtr<IPropertySet> properties;
    const auto read = [&](const char* name) {
        return manager->ReadConnectionFile(BString(String816((folder / name).native())), &properties);
    };
    EXPECT_EQ(read("none.ywh"), DATASET_E_MISSING);
    EXPECT_EQ(read("bad.ywh"), E_FAIL);
    ASSERT_EQ(read("good.ywh"), S_OK);
    Variant port;
    properties->GetProperty(L"port"_bstr, port.Out());
    EXPECT_EQ(int32_t(port), 443);
}

}

}
