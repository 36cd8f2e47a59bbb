export type CleanFileName = {
  /** Can be shown in one line and saved on every system. */
  readonly name: string;
  readonly ext: string;
  /** Whether characters turned the reading direction, so that `exe.gpj` could read as `jpg.exe`. */
  readonly hadDirectionControls: boolean;
};

/** In UTF-16 units. */
const MAX_NAME_LENGTH = 180;
/** The longest that means something here is `searchconnector-ms`. */
const EXTENSION = /^.+\.([a-z0-9-]{1,18})$/is;
const MAX_EXTENSION_WITH_DOT = 19;

const DIRECTION_CONTROLS = /[\u202a-\u202e\u2066-\u2069]/;
/** Controls, formats, and letters of Hangul that draw nothing. */
const INVISIBLE = /[\p{Cc}\p{Cf}\u115f\u1160\u3164\uffa0]/gu;
/** Windows takes these for devices, with any extension. */
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

/** In lower case and without its dot; empty when the name has none. */
export const fileExtension = (name: string): string => EXTENSION.exec(name)?.[1]?.toLowerCase() ?? '';

/** Drops dots at the beginning, which hide a file on many systems. `defaultExtension` is for a name of which nothing is left. */
export function sanitiseFileName(given: string, defaultExtension = ''): CleanFileName {
  const text = given.normalize('NFC');
  const kept = withoutUnsafe(text).replace(/^\.+/, '');
  const name = toUsable(kept, defaultExtension ? `file.${defaultExtension}` : 'file');
  return { name, ext: fileExtension(name), hadDirectionControls: DIRECTION_CONTROLS.test(text) };
}

/** Keeps a dot at the beginning, for people who share files such as `.gitignore` by their names. */
export const safeFileName = (given: string): string => toUsable(withoutUnsafe(given.normalize('NFC')), 'file');

const withoutUnsafe = (text: string): string =>
  text
    .replace(/\s+/g, ' ')
    .replace(INVISIBLE, '')
    .replace(/[/\\<>:"|?*]/g, '_')
    .trim()
    .replace(/[. ]+$/, '');

const toUsable = (name: string, otherwise: string): string =>
  shorten(DEVICE_NAME.test(name) ? `_${name}` : name || otherwise);

/** Cuts before the extension, which tells people and systems what the file is. */
function shorten(name: string): string {
  if (name.length <= MAX_NAME_LENGTH) return name;
  const dot = name.lastIndexOf('.');
  const extension = dot > 0 && name.length - dot <= MAX_EXTENSION_WITH_DOT ? name.slice(dot) : '';
  return cutText(name, MAX_NAME_LENGTH - extension.length) + extension;
}

/** Cuts to a length in UTF-16 units, but never through a character. */
export const cutText = (text: string, length: number): string =>
  text.length > length && isHighSurrogate(text.charCodeAt(length - 1)) && isLowSurrogate(text.charCodeAt(length))
    ? text.slice(0, length - 1)
    : text.slice(0, length);

const isHighSurrogate = (unit: number) => unit >= 0xd800 && unit <= 0xdbff;
const isLowSurrogate = (unit: number) => unit >= 0xdc00 && unit <= 0xdfff;
