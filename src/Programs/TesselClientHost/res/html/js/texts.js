// The page's texts in the user's language. Each language is one file in texts/; English fills its gaps.

import english from '../texts/en.js';

const LANGUAGES = ['en'];
let chosen = english;

/** Takes a language such as "de" or "de_DE". */
export async function chooseLanguage(language) {
  const code = language.slice(0, 2).toLowerCase();
  if (code === 'en' || !LANGUAGES.includes(code)) return;
  chosen = (await import(`../texts/${code}.js`)).default;
  document.documentElement.lang = code;
}

/** Returns the entry `key` of one of the tables of the language file, or undefined. */
export function lookUp(table, key) {
  return chosen[table]?.[key] ?? english[table][key];
}

/** Returns a text of the page, with each "{name}" replaced by that member of `values`. */
export function text(key, values = {}) {
  return (lookUp('page', key) ?? key).replace(/\{(\w+)\}/g, (_, name) => values[name]);
}

/** Returns the texts of the tray menu and the application menu. */
export function menuTexts() {
  return { ...english.menu, ...chosen.menu };
}
