/** Pictures of @iconify-json/fluent-emoji-flat, each 32 units wide. */
import { createRequire } from 'node:module';

const require = createRequire(import.meta.url);
const { icons } = require('@iconify-json/fluent-emoji-flat/icons.json');
const names = require('@iconify-json/fluent-emoji-flat/chars.json');

/** What stands inside the `svg` element. */
export function fluentEmoji(emoji) {
  const code = Array.from(emoji.replaceAll('\ufe0f', ''), (character) => character.codePointAt(0).toString(16));
  const icon = icons[names[code.join('-')]];
  if (!icon) throw new Error(`There is no picture of ${emoji}.`);
  return icon.body;
}
