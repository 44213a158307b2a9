#include "TesselRuntime/CVXTaskManager.h"

#include <algorithm>

void CVXTaskManager::AddTask(std::unique_ptr<ITask> task) {
    m_tasks.push_back(std::move(task));
    std::ranges::stable_sort(m_tasks, {}, &ITask::GetPriority);
}

void CVXTaskManager::RemoveTask(const std::string& name) {
    std::erase_if(m_tasks, [&](const auto& task) { return task->GetName() == name; });
}

void CVXTaskManager::ExecuteTasks(const std::vector<TaskType>& types) {
    for (const auto& task : m_tasks) {
        const std::vector<TaskType> own = task->GetTaskTypes();
        if (std::ranges::find_first_of(own, types) != own.end()) task->Execute();
    }
}

void CVXTaskManager::WaitForTasks() {
    for (const auto& task : m_tasks)
        task->Wait();
}
