#pragma once
#include <utility>

inline namespace tessarin {

// Marks a call as under way for the length of a scope, so that what leads back to the same question can end there: objects may contain
// themselves. Each kind of call has a question type of its own.
template <class Question> class OngoingCall {
public:
    explicit OngoingCall(Question question) : question(std::move(question)) {}
    ~OngoingCall() { innermost = outer; }
    OngoingCall(const OngoingCall&) = delete;
    OngoingCall& operator=(const OngoingCall&) = delete;

    bool isRepeated() const {
        const OngoingCall* call = outer;
        while (call && !(call->question == question)) call = call->outer;
        return call;
    }

private:
    static inline thread_local const OngoingCall* innermost = nullptr;
    const OngoingCall* const outer = std::exchange(innermost, this);
    const Question question;
};

}
