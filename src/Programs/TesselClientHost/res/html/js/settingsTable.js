// What the page knows of device settings beside their labels, which are in the language files.

/**
 * Settings that the device keeps as one. Only the first of such a pair is shown when the device has both. A first one that
 * is itself a second one stands below.
 */
export const TWINS = {
  muteAlert: 'muteAlertMode',
  muteAlert2: 'muteAlertMode2',
  muteReminderFrequency2: 'muteReminderFrequency',
  muteReminderFrequency: 'mutePromptInterval',
  muteToneBehavior: 'muteTone',
};

/** The locale ids of the voice prompts, with the language tags that name them. */
const LOCALES = {
  0x0409: 'en-US', 0x0809: 'en-GB', 0x0407: 'de', 0x040C: 'fr', 0x0C0A: 'es', 0x080A: 'es-MX', 0x0410: 'it',
  0x0413: 'nl', 0x0816: 'pt-PT', 0x0416: 'pt-BR', 0x0406: 'da', 0x041D: 'sv', 0x0414: 'nb', 0x040B: 'fi',
  0x0415: 'pl', 0x0419: 'ru', 0x041F: 'tr', 0x0411: 'ja', 0x0412: 'ko', 0x0804: 'zh-CN', 0x0C04: 'yue',
};

/** Returns [locale id, name] for each of `ids`, or for every known language, sorted by name. */
export function languageOptions(ids = Object.keys(LOCALES)) {
  const names = new Intl.DisplayNames([document.documentElement.lang], { type: 'language' });
  return ids.map((id) => [id, LOCALES[id] ? names.of(LOCALES[id]) : String(id)])
    .sort((one, other) => one[1].localeCompare(other[1]));
}
