// Builds the page's elements. Texts always go in as text nodes, so nothing from outside is ever read as HTML.

import { ApiError } from './api.js';
import { icon } from './drawings.js';
import { text } from './texts.js';

/**
 * Makes an element from "tag.class.class". An attribute "on<event>" is a listener; attributes and children that
 * are false, null or undefined are left out.
 */
export function element(selector, attributes = {}, ...children) {
  const [tag, ...classes] = selector.split('.');
  const made = document.createElement(tag);
  if (classes.length) made.className = classes.join(' ');
  for (const [name, value] of Object.entries(attributes)) {
    if (name.startsWith('on')) made.addEventListener(name.slice(2), reportingFailure(value));
    else if (value !== false && value != null) made.setAttribute(name, value === true ? '' : value);
  }
  made.append(...present(children));
  return made;
}

export function present(children) {
  return children.flat(Infinity).filter((child) => child !== false && child != null && child !== '');
}

function reportingFailure(listener) {
  return async (event) => {
    try {
      await listener(event);
    } catch (error) {
      if (!(error instanceof ApiError)) throw error;
      notify(error.message, 'bad');
    }
  };
}

/** Shows a message at the bottom of the window for a few seconds. */
export function notify(message, tone = 'good') {
  const notice = element(`div.notice.${tone}`, {}, icon(tone === 'good' ? 'check' : 'warning'), message);
  document.getElementById('notices').replaceChildren(notice);
  setTimeout(() => notice.remove(), tone === 'good' ? 3000 : 8000);
}

/**
 * A button with the page's text `key` as its label. Where that repeats on the page, `subject` tells a screen reader what
 * this one is about.
 */
export function button(key, onclick, { style = 'plain', id = key, disabled = false, subject } = {}) {
  const label = subject && `${text(key)}: ${subject}`;
  return element(`button.${style}`, { type: 'button', id, disabled, onclick, 'aria-label': label }, text(key));
}

export function badge(label, tone = 'neutral', drawing = null) {
  return element(`span.badge.${tone}`, {}, drawing && icon(drawing), label);
}

export function heading(key, ...actions) {
  return element('header.heading', {}, element('h1', {}, text(key)), element('div.actions', {}, actions));
}

/** A titled card of rows. There is none without rows. */
export function group(title, ...rows) {
  if (!present(rows).length) return null;
  return element('section.group', {}, element('h2', {}, title), element('div.card', {}, rows));
}

/** A line of a card: a label with a line of help on the left, and controls on the right. */
export function row({ id, label, help, locked = false, dimmed = false, indented = false }, ...controls) {
  return element(`div.row${dimmed ? '.dimmed' : ''}${indented ? '.indented' : ''}`, {},
    element('div.words', {},
      element(id ? 'label.label' : 'span.label', { for: id }, label),
      help && element('p.help', { id: id && `${id}-help` }, help)),
    locked && badge(text('locked'), 'neutral', 'lock'),
    controls);
}

function control(selector, id, attributes, ...children) {
  return element(selector, { id, 'aria-describedby': `${id}-help`, ...attributes }, children);
}

export function toggle({ id, value, disabled, onInput }) {
  return control('input.toggle', id, {
    type: 'checkbox', role: 'switch', checked: value, disabled, onchange: (event) => onInput(event.target.checked),
  });
}

/** `options` is a list of [value, label]. A present value that is not among them is shown, but cannot be chosen. */
export function choice({ id, value, options, disabled, onInput, labelOf = String }) {
  const isCurrent = ([each]) => String(each) === String(value);
  const isOffered = options.some(isCurrent);
  const all = isOffered ? options : [[value, labelOf(value ?? '')], ...options];
  return control('select', id, { disabled, onchange: (event) => onInput(event.target.value) },
    all.map((option) => element('option', {
      value: option[0], selected: isCurrent(option), disabled: !isOffered && isCurrent(option),
    }, option[1])));
}

/** A value that is not allowed is explained, and the former one comes back. */
export function field({ id, value, disabled, onInput, type = 'number', min, max }) {
  return control('input.field', id, {
    type, value, disabled, min, max, required: true,
    onchange: ({ target }) => {
      if (target.checkValidity()) {
        target.defaultValue = target.value;
        return onInput(target.value);
      }
      notify(target.validationMessage, 'bad');
      target.value = target.defaultValue;
    },
  });
}

/** Whether the control holds something that the user has not finished. */
export function isHalfTyped(control) {
  return control.matches('.field') && (control.value !== control.defaultValue || control.validity.badInput);
}

/** Fills the view while there is nothing to show: a drawing, a title and one sentence. */
export function placeholder(drawing, key, ...actions) {
  return element('div.placeholder', {}, drawing,
    element('h2', {}, text(key)), element('p', {}, text(`${key}Help`)), actions);
}

export function spinner() {
  return element('span.spinner', { 'aria-hidden': 'true' });
}

/** Asks before a step that cannot be undone. Resolves to whether the user agreed. */
export function confirmed(key, values) {
  return new Promise((resolve) => {
    const dialog = element('dialog', {
      'aria-labelledby': 'question',
      onclose: () => {
        dialog.remove();
        resolve(dialog.returnValue === 'yes');
      },
    },
    element('h2', { id: 'question' }, text(`${key}Question`, values)),
    element('p', {}, text(`${key}Help`, values)),
    element('div.actions', {},
      button('cancel', () => dialog.close()),
      button(key, () => dialog.close('yes'), { style: 'primary', id: 'confirm' })));
    document.body.append(dialog);
    dialog.showModal();
  });
}
