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
        : m_question(question), m_real(std::exchange(question.m_answer, answer)) {}
    ~Answered() { m_question.m_answer = m_real; }
    Answered(const Answered&) = delete;
    Answered& operator=(const Answered&) = delete;

 private:
    const Question<Signature>& m_question;
    const Answer m_real;
};
