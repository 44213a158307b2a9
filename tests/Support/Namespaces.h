#pragma once

#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

/// Test helper: gives the calling thread, and threads and programs that it starts later, a part of the system
/// of its own: CLONE_NEWNET the network interfaces, CLONE_NEWNS the mounted folders. False where the system
/// does not allow it.
bool enterOwnNamespace(int parts);

/// Goes on as the first process of a namespace that sees no other processes, with mounts of its own. The
/// original process only waits, and exits with the result. Call it before any thread.
bool continueAmongOwnProcesses();

/// After enterOwnNamespace(CLONE_NEWNS): a /tmp that nobody else sees. It is empty, except for the product's
/// own folder if that lies there.
bool mountOwnTmp();

/// After enterOwnNamespace(CLONE_NEWNET): programs of this network reach each other at 127.0.0.1.
bool startLoopback();
