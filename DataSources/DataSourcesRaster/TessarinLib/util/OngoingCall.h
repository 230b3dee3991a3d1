#pragma once
#include <set>

inline namespace tessarin {

// Marks a call as in progress for the duration of a scope, so that recursion into the same call can be detected and ended: objects may
// contain themselves. Question identifies the call; each kind of call has a type of its own.
template <class Question> class OngoingCall {
public:
    explicit OngoingCall(const Question& question) : question(question), isFirst(underWay().insert(question).second) {}
    ~OngoingCall() { if (isFirst) underWay().erase(question); }
    OngoingCall(const OngoingCall&) = delete;
    OngoingCall& operator=(const OngoingCall&) = delete;

    bool isRepeated() const { return !isFirst; }

private:
    static std::set<Question>& underWay() {  // thousands of elements for deeply nested objects
        static thread_local std::set<Question> questions;
        return questions;
    }
    const Question question;
    const bool isFirst;
};

}
