#pragma once
#include <set>

inline namespace tessarin {

// Marks a call as under way for the length of a scope, so that what leads back to the same question can end there: objects may contain
// themselves. Each kind of call has a question type of its own.
template <class Question> class OngoingCall {
public:
    explicit OngoingCall(const Question& question) : question(question), isFirst(underWay().insert(question).second) {}
    ~OngoingCall() { if (isFirst) underWay().erase(question); }
    OngoingCall(const OngoingCall&) = delete;
    OngoingCall& operator=(const OngoingCall&) = delete;

    bool isRepeated() const { return !isFirst; }

private:
    static std::set<Question>& underWay() {  // thousands, where objects contain one another in a long row
        static thread_local std::set<Question> questions;
        return questions;
    }
    const Question question;
    const bool isFirst;
};

}
