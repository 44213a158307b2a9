import { onChange } from './changes.js';
import { button, isHalfTyped, placeholder, present } from './dom.js';
import { picture } from './drawings.js';

/**
 * A part of the page that shows what the API answers and follows its changes. A view defines:
 *  - `follows`, the kinds of change after which it reads again;
 *  - `read()`, which resolves to plain data;
 *  - `draw(data)`, which returns the elements that show it.
 * It is drawn anew only when the data differs, so that an open list survives other changes, and never while somebody
 * types.
 */
export class View extends HTMLElement {
  follows = [];
  #shown = null;
  #latestRead = 0;
  #stopFollowing = null;

  connectedCallback() {
    this.#stopFollowing = onChange((change) => {
      this.changed(change);
      if (change.kind === 'all' || this.follows.includes(change.kind)) this.refresh();
    });
    this.refresh();
  }

  disconnectedCallback() {
    this.#stopFollowing();
  }

  /** Is called for every change. A view overrides it to react to a change itself, as with a notice. */
  changed() {}

  async refresh() {
    const thisRead = ++this.#latestRead;
    const data = await this.read().catch(() => null);
    const asText = JSON.stringify(data ?? false);
    if (thisRead !== this.#latestRead || asText === this.#shown) return;
    const focused = this.contains(document.activeElement) ? document.activeElement : null;
    if (focused && isHalfTyped(focused)) {
      focused.onblur = () => this.refresh();
      return;
    }
    this.#shown = asText;
    this.replaceChildren(...present([data ? this.draw(data) : this.#drawFailure()]));
    const again = focused?.id && document.getElementById(focused.id);
    again?.focus({ preventScroll: true });
    if (again?.matches('.field')) again.select();
  }

  /** Draws again even when the data is the same, which puts a control back that the user has moved. */
  redraw() {
    this.#shown = null;
    return this.refresh();
  }

  /** Waits for a request and then shows what is true, whether it was carried out or refused. */
  async after(request) {
    try {
      return await request;
    } finally {
      await this.redraw();
    }
  }

  #drawFailure() {
    return placeholder(picture('trouble'), 'unreadable', button('tryAgain', () => this.redraw()));
  }
}

/** Shows another view. `options` become members of it. */
export function navigate(view, options = {}) {
  document.dispatchEvent(new CustomEvent('show-view', { detail: { view, options } }));
}
