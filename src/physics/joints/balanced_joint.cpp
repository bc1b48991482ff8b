#include "physics/joints/balanced_joint.h"

void balance_torques(const btRigidBody& a, const btRigidBody& b, btTypedConstraint::btConstraintInfo2& rows,
                     int row_count)
{
    if (a.isStaticOrKinematicObject() || b.isStaticOrKinematicObject())
        return;
    const btVector3 from_b_to_a = a.getCenterOfMassPosition() - b.getCenterOfMassPosition();
    for (int row = 0; row < row_count; ++row)
    {
        const int start = row * rows.rowskip;
        const btScalar* const force = rows.m_J1linearAxis + start; // on a; b gets the opposite
        const btVector3 couple = from_b_to_a.cross({force[0], force[1], force[2]});
        for (int i = 0; i < 3; ++i)
        {
            btScalar &torque_a = rows.m_J1angularAxis[start + i], &torque_b = rows.m_J2angularAxis[start + i];
            const btScalar excess = (torque_a + torque_b + couple[i]) / 2;
            torque_a -= excess;
            torque_b -= excess;
        }
    }
}
