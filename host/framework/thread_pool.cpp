#include "host/framework/thread_pool.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "tuva/exception.h"

namespace host {

struct ThreadPoolFactory::Activity {
    void Add() {
        std::scoped_lock lock(mutex);
        ++added;
    }
    void End(std::size_t tasks) {
        std::scoped_lock lock(mutex);
        ended += tasks;
        if (ended == added) idle.notify_all();
    }

    std::mutex mutex;
    std::condition_variable idle;
    std::uint64_t added = 0, ended = 0;
};

namespace {

using Activity = ThreadPoolFactory::Activity;
using Task = tuva::InterfacePtr<tuva::IRunnable>;

// What the pool and its threads share. It lives until the last thread has left it.
struct Queue {
    Queue(std::size_t most, std::shared_ptr<Activity> ofAll)
        : mostThreads(most), activity(std::move(ofAll)) {}

    void Work() {
        for (std::unique_lock lock(mutex);;) {
            ++idle;
            changed.wait(lock, [&] { return closed || !tasks.empty(); });
            --idle;
            if (tasks.empty()) return;
            Task task = std::move(tasks.front());
            tasks.pop_front();
            ++running;
            lock.unlock();
            std::ignore = tuva::Guarded(tuva::ModuleTracer(), [&] { task->Run(); });
            task.reset();
            activity->End(1);
            lock.lock();
            if (--running == 0 && tasks.empty()) drained.notify_all();
        }
    }

    const std::size_t mostThreads;
    const std::shared_ptr<Activity> activity;
    std::mutex mutex;
    std::condition_variable changed, drained;
    std::deque<Task> tasks;
    std::size_t idle = 0, running = 0;
    bool closed = false;
};

class ThreadPool final : public tuva::Implements<tuva::IThreadPool> {
public:
    explicit ThreadPool(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

    ~ThreadPool() override {
        std::ignore = CancelQueuedTasks();
        {
            std::scoped_lock lock(queue_->mutex);
            queue_->closed = true;
        }
        queue_->changed.notify_all();
        for (std::thread& thread : threads_) {
            // The last reference may go in one of the pool's own tasks.
            if (thread.get_id() == std::this_thread::get_id()) {
                thread.detach();
            } else {
                thread.join();
            }
        }
    }

    tuva::result_t AddTask(tuva::IRunnable* task) override {
        if (!task) return tuva::eInvalidArgument;
        std::scoped_lock lock(queue_->mutex);
        queue_->tasks.emplace_back(task);
        queue_->activity->Add();
        if (queue_->idle < queue_->tasks.size() && threads_.size() < queue_->mostThreads)
            threads_.emplace_back([queue = queue_] { queue->Work(); });
        queue_->changed.notify_one();
        return tuva::sOk;
    }

    tuva::result_t WaitForAllTasks() override {
        std::unique_lock lock(queue_->mutex);
        queue_->drained.wait(lock, [&] { return queue_->tasks.empty() && queue_->running == 0; });
        return tuva::sOk;
    }

    tuva::result_t CancelQueuedTasks() override {
        std::deque<Task> dropped;  // their references go outside the lock
        std::scoped_lock lock(queue_->mutex);
        dropped.swap(queue_->tasks);
        queue_->activity->End(dropped.size());
        if (queue_->running == 0) queue_->drained.notify_all();
        return tuva::sOk;
    }

private:
    const std::shared_ptr<Queue> queue_;
    std::vector<std::thread> threads_;  // under the queue's lock
};

}  // namespace

ThreadPoolFactory::ThreadPoolFactory() : activity_(std::make_shared<Activity>()) {}

tuva::result_t ThreadPoolFactory::CreateThreadPool(const tuva::ThreadPoolParameters& parameters,
                                                   tuva::InterfacePtr<tuva::IThreadPool>& pool) {
    pool =
        tuva::Make<ThreadPool>(std::make_shared<Queue>(std::max(1u, parameters.maximumThreads), activity_));
    return tuva::sOk;
}

bool ThreadPoolFactory::AwaitIdle(Deadline deadline) {
    std::unique_lock lock(activity_->mutex);
    return activity_->idle.wait_until(lock, deadline,
                                      [this] { return activity_->ended == activity_->added; });
}

std::uint64_t ThreadPoolFactory::tasksAdded() const {
    std::scoped_lock lock(activity_->mutex);
    return activity_->added;
}

}  // namespace host
