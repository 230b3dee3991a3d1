#pragma once
#include <csignal>
#include <cstdio>
#include <functional>
#include <stdexcept>
#include <string>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

inline namespace tessarin {

namespace testing_support {

// Runs a function in another process and exchanges signals with it. Start it before the test opens anything.
class OtherProcess {
public:
    explicit OtherProcess(const std::function<void(OtherProcess&)>& work) {
        int toChild[2], toParent[2];
        if (pipe(toChild) != 0 || pipe(toParent) != 0) throw std::runtime_error("pipe");
        process = fork();
        in = process ? toParent[0] : toChild[0];
        out = process ? toChild[1] : toParent[1];
        close(process ? toChild[0] : toChild[1]);
        close(process ? toParent[1] : toParent[0]);
        if (process) return;
        try {  // an exception that escapes would make this process run the tests that follow, too
            work(*this);
        } catch (const std::exception& error) { ADD_FAILURE() << error.what(); }
        std::fflush(nullptr);
        _exit(testing::Test::HasFailure());
    }
    ~OtherProcess() {
        if (process > 0) end();
        close(in);
        close(out);
    }
    OtherProcess(const OtherProcess&) = delete;
    OtherProcess& operator=(const OtherProcess&) = delete;
    void tell() { EXPECT_EQ(write(out, "x", 1), 1); }
    void await() { char signal; EXPECT_EQ(read(in, &signal, 1), 1); }
    void endNow() { kill(process, SIGKILL); end(); }
    int end() {
        int status = -1;
        waitpid(std::exchange(process, 0), &status, 0);
        return status;
    }
private:
    pid_t process;
    int in, out;
};

// Runs the current test again in a new process that may open only `maxFiles` files from its start on. Returns false in that process.
inline bool runsWithFewFiles(rlim_t maxFiles) {
    const rlimit newLimit{maxFiles, maxFiles};
    rlimit limit;
    getrlimit(RLIMIT_NOFILE, &limit);
    if (limit.rlim_cur <= maxFiles) return false;
    const auto* const test = testing::UnitTest::GetInstance()->current_test_info();
    const std::string filter = std::string("--gtest_filter=") + test->test_suite_name() + "." + test->name();
    OtherProcess child([&](OtherProcess&) {
        setrlimit(RLIMIT_NOFILE, &newLimit);
        execl("/proc/self/exe", "", filter.c_str(), nullptr);
        ADD_FAILURE();
    });
    EXPECT_EQ(child.end(), 0);
    return true;
}

}

}
