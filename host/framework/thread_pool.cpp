#include "host/framework/thread_pool.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "tuva/exception.h"

namespace host {
namespace {

using Task = tuva::InterfacePtr<tuva::IRunnable>;

struct Queue;

// Shared by all pools and threads, until the last thread has ended.
struct Work {
    void Serve();  // runs on each thread

    void AddTask() {
        std::scoped_lock lock(mutex);
        ++added;
    }
    void EndTasks(std::size_t tasks) {
        std::scoped_lock lock(mutex);
        ended += tasks;
        if (ended == added) allEnded.notify_all();
    }

    std::mutex mutex;
    std::condition_variable changed, allEnded;
    std::deque<std::shared_ptr<Queue>> waiting;  // one entry for each requested thread
    std::size_t idle = 0;
    bool closed = false;
    std::uint64_t added = 0, ended = 0;
};

// The tasks of one pool.
struct Queue {
    void Serve(Work& work) {
        served = this;
        std::unique_lock lock(mutex);
        while (!tasks.empty()) {
            Task task = std::move(tasks.front());
            tasks.pop_front();
            ++running;
            lock.unlock();
            std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { task->Run(); });
            task.reset();
            work.EndTasks(1);
            lock.lock();
            --running;
            returned.notify_all();
        }
        --threads;
        served = nullptr;
    }

    static thread_local const Queue* served;

    std::mutex mutex;
    std::condition_variable returned;
    std::deque<Task> tasks;
    std::size_t threads = 0, running = 0;  // `threads` includes requested ones; `running` counts tasks
};

thread_local const Queue* Queue::served = nullptr;

void Work::Serve() {
    for (std::unique_lock lock(mutex);;) {
        ++idle;
        changed.wait(lock, [&] { return closed || !waiting.empty(); });
        --idle;
        if (waiting.empty()) return;
        std::shared_ptr<Queue> queue = std::move(waiting.front());
        waiting.pop_front();
        lock.unlock();
        queue->Serve(*this);
        queue.reset();
        lock.lock();
    }
}

}  // namespace

// Owned by the factory and its pools.
struct ThreadPoolFactory::Threads {
    ~Threads() {
        {
            std::scoped_lock lock(work->mutex);
            work->closed = true;
        }
        work->changed.notify_all();
        for (std::thread& thread : threads) {
            // The last pool may be released by one of its own tasks.
            if (thread.get_id() == std::this_thread::get_id()) {
                thread.detach();
            } else {
                thread.join();
            }
        }
    }

    // If this computer can't start another thread, an existing one serves the queue later.
    void Send(std::shared_ptr<Queue> queue) {
        std::scoped_lock lock(work->mutex);
        if (work->idle <= work->waiting.size()) {
            try {
                threads.emplace_back([work = work] { work->Serve(); });
            } catch (const std::system_error&) {
                if (threads.empty()) throw;
            }
        }
        work->waiting.push_back(std::move(queue));
        work->changed.notify_one();
    }

    const std::shared_ptr<Work> work = std::make_shared<Work>();
    std::vector<std::thread> threads;  // guarded by `work->mutex`
};

namespace {

class ThreadPool final : public tuva::Implements<tuva::IThreadPool> {
public:
    ThreadPool(std::shared_ptr<ThreadPoolFactory::Threads> threads, std::size_t mostThreads)
        : threads_(std::move(threads)), mostThreads_(mostThreads) {}

    ~ThreadPool() override {
        std::ignore = CancelQueuedTasks();
        // The last reference may be released by one of the pool's own tasks.
        const std::size_t own = Queue::served == queue_.get();
        std::unique_lock lock(queue_->mutex);
        queue_->returned.wait(lock, [&] { return queue_->running == own; });
    }

    tuva::result_t AddTask(tuva::IRunnable* task) override {
        if (!task) return tuva::eInvalidArgument;
        return tuva::Guarded(tuva::ModuleTracer(), [&] {
            std::scoped_lock lock(queue_->mutex);
            if (queue_->threads < std::min(queue_->running + queue_->tasks.size() + 1, mostThreads_)) {
                threads_->Send(queue_);
                ++queue_->threads;
            }
            queue_->tasks.emplace_back(task);
            threads_->work->AddTask();
        });
    }

    tuva::result_t WaitForAllTasks() override {
        std::unique_lock lock(queue_->mutex);
        queue_->returned.wait(lock, [&] { return queue_->tasks.empty() && queue_->running == 0; });
        return tuva::sOk;
    }

    tuva::result_t CancelQueuedTasks() override {
        std::deque<Task> dropped;  // destroyed outside the lock
        std::scoped_lock lock(queue_->mutex);
        dropped.swap(queue_->tasks);
        threads_->work->EndTasks(dropped.size());
        queue_->returned.notify_all();
        return tuva::sOk;
    }

private:
    const std::shared_ptr<ThreadPoolFactory::Threads> threads_;
    const std::size_t mostThreads_;
    const std::shared_ptr<Queue> queue_ = std::make_shared<Queue>();
};

}  // namespace

ThreadPoolFactory::ThreadPoolFactory() : threads_(std::make_shared<Threads>()) {}

tuva::result_t ThreadPoolFactory::CreateThreadPool(const tuva::ThreadPoolParameters& parameters,
                                                   tuva::InterfacePtr<tuva::IThreadPool>& pool) {
    pool = tuva::Make<ThreadPool>(threads_, std::max(1u, parameters.maximumThreads));
    return tuva::sOk;
}

bool ThreadPoolFactory::AwaitIdle(Deadline deadline) {
    Work& work = *threads_->work;
    std::unique_lock lock(work.mutex);
    return work.allEnded.wait_until(lock, deadline, [&] { return work.ended == work.added; });
}

std::uint64_t ThreadPoolFactory::tasksAdded() const {
    std::scoped_lock lock(threads_->work->mutex);
    return threads_->work->added;
}

}  // namespace host
