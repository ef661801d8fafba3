// While it lives, a test answers a question in place of the room above:
//
//     const Answered members(sceneAsks.membersOfCluster, [](const Dag_node*) { return ...; });
#pragma once
#include <utility>

#include "base/question.h"

template <class Signature>
class Answered {
 public:
    using Answer = typename Question<Signature>::Answer;

    Answered(const Question<Signature>& question, Answer answer)
        : real(std::exchange(question.m_answer, answer)), m_question(question) {}
    ~Answered() { m_question.m_answer = real; }
    Answered(const Answered&) = delete;
    Answered& operator=(const Answered&) = delete;

    const Answer real;  ///< what the library answers

 private:
    const Question<Signature>& m_question;
};
