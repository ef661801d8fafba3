// Points between others follow these as calmly as a form says: then equations are only needed for the others, which are few.
#pragma once
#include <Eigen/Dense>
#include <Eigen/SparseCholesky>

class CalmInside {
 public:
    using Form = Eigen::SparseMatrix<double>;

    /// The first so many points are the others. The form has a number for each pair of points.
    CalmInside(const Form& whole, int others);

    /// What the form is to the others when all between them follow: its upper half.
    const Form& form() const { return m_form; }
    /// How all points pull, as pulls on the others. Not a number, like what follows, where rounding leaves nothing of the form.
    Eigen::Matrix3Xd pulls(const Eigen::Matrix3Xd& all) const;
    /// Where all go when the others move.
    Eigen::Matrix3Xd follow(const Eigen::Matrix3Xd& pulls, const Eigen::Matrix3Xd& moves) const;

 private:
    Eigen::Matrix3Xd solve(const Eigen::Matrix3Xd& right) const;

    Form m_between;  ///< rows are points inside, columns the others
    Eigen::SimplicialLLT<Form> m_inside;
    Form m_form;
};
