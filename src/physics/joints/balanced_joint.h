// Joints between bodies that can touch, with forces that act on both bodies at the same point. Include from source
// files only.
//
// Bullet applies a joint's force to each body at that body's own end of the joint. A motor that works against an
// obstacle on its own vehicle pulls the two ends apart, and the opposite forces would then turn the vehicle forever.
#pragma once

#include <utility>

#include <BulletDynamics/ConstraintSolver/btTypedConstraint.h>
#include <BulletDynamics/Dynamics/btRigidBody.h>

// The Bullet user type of these joints.
inline constexpr int balanced_joint_type = 1;

// Changes the first rows so that none of them adds angular momentum to the two bodies together.
void balance_torques(const btRigidBody& a, const btRigidBody& b, btTypedConstraint::btConstraintInfo2& rows,
                     int row_count);

template <class library_constraint> class mm_balanced_joint final : public library_constraint
{
public:
    template <class... arguments>
    explicit mm_balanced_joint(arguments&&... values) : library_constraint(std::forward<arguments>(values)...)
    {
        this->setUserConstraintType(balanced_joint_type);
    }
    void getInfo1(btTypedConstraint::btConstraintInfo1* info) override
    {
        library_constraint::getInfo1(info);
        row_count = info->m_numConstraintRows;
    }
    void getInfo2(btTypedConstraint::btConstraintInfo2* info) override
    {
        library_constraint::getInfo2(info);
        balance_torques(this->getRigidBodyA(), this->getRigidBodyB(), *info, row_count);
    }

private:
    int row_count = 0;
};
