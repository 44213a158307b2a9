#pragma once

/// Marks what a library, a plug-in or a program exports. Everything else is hidden.
#define TESSEL_API __attribute__((visibility("default")))
