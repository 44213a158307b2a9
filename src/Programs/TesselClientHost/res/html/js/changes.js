// Follows what changes outside the page, by polling while the window is visible.

import { api } from './api.js';

const POLL_INTERVAL_MS = 250;
const listeners = new Set();

/** Calls `listener` with each change. A change of the kind "all" means that some were missed. */
export function onChange(listener) {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

function untilVisible() {
  return new Promise((resolve) => {
    if (document.hidden) document.addEventListener('visibilitychange', resolve, { once: true });
    else resolve();
  });
}

async function poll(since) {
  for (;;) {
    await new Promise((resolve) => setTimeout(resolve, POLL_INTERVAL_MS));
    await untilVisible();
    // A poll fails while the program ends. Whatever it would have brought comes with the next one.
    const answer = await api('changes/poll', { since }).catch(() => null);
    if (!answer) continue;
    since = answer.next;
    for (const change of answer.missed ? [{ kind: 'all' }] : answer.changes) {
      for (const listener of [...listeners]) listener(change);
    }
  }
}

/** Resolves once polling has started: every later change reaches the listeners. */
export async function startPolling() {
  poll((await api('changes/poll')).next);
}
