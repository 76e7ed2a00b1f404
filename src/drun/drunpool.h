// Engine instances that wait for streams to decode: starting one takes longer than most streams.
#pragma once

#include "drun/decompressionjob.h"

#include <condition_variable>
#include <mutex>
#include <vector>

namespace DIZ {

// No more instances than the machine has processors; who comes when all are lent waits.
class CDrunPool {
public:
    // Decodes with an instance that nobody else has meanwhile. One that failed isn't used again.
    template<class F> auto use(const shared_ptr<ISession>& session, F&& function) {
        CLoan loan(*this, session);
        auto result = function(*loan.instance);
        loan.succeeded = true;
        return result;
    }
    // Ends the instances that aren't lent.
    void clear();

private:
    struct CLoan {
        CLoan(CDrunPool& pool, const shared_ptr<ISession>& session) : pool(pool), instance(pool.take(session)) {}
        ~CLoan() { pool.giveBack(succeeded ? instance : nullptr); }
        CDrunPool& pool;
        shared_ptr<CDecompressionJob> instance;
        bool succeeded = false;
    };
    shared_ptr<CDecompressionJob> take(const shared_ptr<ISession>& session);
    void giveBack(const shared_ptr<CDecompressionJob>& instance);

    std::mutex m_lock;
    std::condition_variable m_returned;
    std::vector<shared_ptr<CDecompressionJob>> m_idle;
    unsigned m_lent = 0;
};

} // namespace DIZ
