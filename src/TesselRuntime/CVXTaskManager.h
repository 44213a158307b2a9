#pragma once

#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <string>
#include <vector>

/// The moments at which the runtime runs tasks.
enum class TaskType { StartUp = 0, ShutDown = 1 };

class ITask {
public:
    virtual std::string GetName() const = 0;
    /// A lower number runs first.
    virtual uint64_t GetPriority() const = 0;
    virtual std::vector<TaskType> GetTaskTypes() const = 0;
    virtual void Execute() = 0;
    /// Returns when what `Execute` has begun is over.
    virtual void Wait() {}
    virtual ~ITask() = default;
};

/// A task whose body runs on a thread of its own. What the body throws is dropped. `Execute` waits for the
/// previous run, and the destructor for the last one.
template <uint64_t Priority>
class Task final : public ITask {
public:
    Task(std::string name, std::vector<TaskType> types, std::function<void()> body)
        : m_name(std::move(name)), m_types(std::move(types)), m_body(std::move(body)) {}

    std::string GetName() const override { return m_name; }
    uint64_t GetPriority() const override { return Priority; }
    std::vector<TaskType> GetTaskTypes() const override { return m_types; }
    void Execute() override { m_lastRun = std::async(std::launch::async, m_body); }
    void Wait() override {
        if (m_lastRun.valid()) m_lastRun.wait();
    }

private:
    const std::string m_name;
    const std::vector<TaskType> m_types;
    const std::function<void()> m_body;
    std::future<void> m_lastRun;
};

/// The jobs around the runtime's start and shutdown. Only one thread at a time may use it.
class CVXTaskManager {
public:
    void AddTask(std::unique_ptr<ITask> task);
    /// Destroys every task of that name.
    void RemoveTask(const std::string& name);
    /// Executes, by priority, the tasks that have one of these types.
    void ExecuteTasks(const std::vector<TaskType>& types);
    void WaitForTasks();

private:
    std::vector<std::unique_ptr<ITask>> m_tasks;
};
