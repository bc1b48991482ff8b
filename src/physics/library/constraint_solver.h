// Bullet's solver for joints and contacts, with a faster loop over their equations. The results are the same, except
// for the friction of loads on coupled vehicles, and for how hard driven characters push.
#pragma once

#include <vector>

#include <BulletDynamics/ConstraintSolver/btSequentialImpulseConstraintSolver.h>

// Bullet's rows (one equation each) are spread over much memory, and each row of a joint has to wait for the result of
// the previous one. This solver copies what the iterations need, and alternates between joints that share no body.
class mm_constraint_solver final : public btSequentialImpulseConstraintSolver
{
protected:
    void convertContacts(btPersistentManifold** manifolds, int count, const btContactSolverInfo& info) override;
    btScalar solveGroupCacheFriendlyIterations(btCollisionObject** bodies, int body_count,
                                               btPersistentManifold** manifolds, int manifold_count,
                                               btTypedConstraint** joints, int joint_count,
                                               const btContactSolverInfo& info, btIDebugDraw* debug) override;

private:
    typedef double both __attribute__((vector_size(16))); // a linear and an angular value

    struct motion
    {
        both change[3]; // of the velocity, by axis
    };

    struct alignas(64) row
    {
        both direction_a[3], direction_b[3];
        both response_a[3], response_b[3]; // change of velocity per impulse
        double impulse;                    // sum of all iterations
        double target, softness, mass, inverse_mass;
        double min_impulse, max_impulse;
        int a, b; // bodies
    };

    // A contact row of a driven character.
    struct push
    {
        const btCollisionObject* character;
        int row;
        bool is_at_person;
    };

    void limit_pushes(btScalar substep);
    void order_joint_rows();
    void add_row(const btSolverConstraint& source);
    void add_all_rows();
    btScalar solve(row& row);
    btScalar solve_all(int joint_row_count);
    void return_results();

    std::vector<push> pushes;                   // used by convertContacts
    std::vector<int> joint_order;               // indices of Bullet's rows
    std::vector<int> turns, next_turns, places; // used by order_joint_rows
    std::vector<row> rows;                      // of joints, then contacts, then friction
    std::vector<motion> motions;                // by body
};
