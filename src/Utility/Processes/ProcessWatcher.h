#pragma once

#include "Portico/Export.h"

#include <cstdint>
#include <map>
#include <string>

/// Tells when programs of the logged-in user start and stop. While at least one name is watched, a thread
/// compares the list of running programs every two seconds.
///
/// Names are the programs' file names, compared exactly. Callbacks run on the watcher's thread (the immediate
/// call of ProcWatch_Add on the caller's), under the watcher's lock: they must return soon and must not call
/// any of these functions but ProcWatch_IsRunning.
enum ProcWatch_Ntf : int32_t {
    ProcWatch_Started = 0,
    ProcWatch_Stopped = 1,
};

/// The texts are valid only while the callback runs.
struct ProcWatch_Args {
    ProcWatch_Ntf ntf;
    const wchar_t* name;
    uint32_t pid;
    /// It is empty when the program carries no version.
    const wchar_t* version;
};

using ProcWatch_Callback = void (*)(ProcWatch_Args);

extern "C" {
/// Returns 0 on success, and -1 for a null argument or a pair that is already registered. When the name is
/// watched already and its program runs, the new callback is called at once, with an empty version. The first
/// callback of a name learns of a running program from the next scan.
TESSEL_API int32_t ProcWatch_Add(const wchar_t* name, ProcWatch_Callback callback);
/// Returns 0 on success, and -1 for a null argument or a pair that is not registered. Removing the last pair
/// joins the watcher's thread: never do it on that thread, nor under a lock that a callback takes.
TESSEL_API int32_t ProcWatch_Remove(const wchar_t* name, ProcWatch_Callback callback);
/// Sets the one callback that gets the notices of all watched names, and replaces an earlier one.
/// `ProcWatch_Remove_AllProc` removes it, whichever callback it is given.
TESSEL_API int32_t ProcWatch_Add_AllProc(ProcWatch_Callback callback);
TESSEL_API int32_t ProcWatch_Remove_AllProc(ProcWatch_Callback callback);
/// Looks at the running programs now, watched or not.
TESSEL_API bool ProcWatch_IsRunning(const wchar_t* name);
/// Whether the last scan saw a watched program of this name.
TESSEL_API bool ProcWatch_IsWatchedRunning(const wchar_t* name);
/// Stores the smallest process id that the last scan saw for this watched name and returns 0. Returns -1 when
/// there is none.
TESSEL_API int32_t ProcWatch_LastPid(const wchar_t* name, uint32_t* pid);
}

// What the watcher asks of the system.
std::map<uint32_t, std::wstring> ProcWatchLL_GetRunningProcesses();
/// Returns the time between two scans, in milliseconds.
uint32_t ProcWatchLL_GetScanPeriod();
/// Returns an empty text when the process is gone or its program carries no version.
std::wstring GetProcVersion(uint32_t pid);
