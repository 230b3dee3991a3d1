#pragma once
#include <set>

inline namespace tessarin {

// Marks a call as in progress for the duration of a scope, so that recursion into the same call can be detected and ended: objects may
// contain themselves. Question identifies the call; each kind of call has a type of its own.
template <class Question> class RecursionGuard {
public:
    explicit RecursionGuard(const Question& question) : question(question), isFirst(activeCalls().insert(question).second) {}
    ~RecursionGuard() { if (isFirst) activeCalls().erase(question); }
    RecursionGuard(const RecursionGuard&) = delete;
    RecursionGuard& operator=(const RecursionGuard&) = delete;

    bool isRecursive() const { return !isFirst; }

private:
    static std::set<Question>& activeCalls() {  // thousands of elements for deeply nested objects
        static thread_local std::set<Question> questions;
        return questions;
    }
    const Question question;
    const bool isFirst;
};

}
