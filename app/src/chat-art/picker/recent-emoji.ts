import { parseJson } from '../../../../lib/parse-json.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { describeEmoji, type EmojiChoice } from './emoji-choices.ts';

const KEY = 'quendle:emoji:recents';
const MOST = 36;

/** What was chosen last stands first. */
export function readRecentEmoji(store: DeviceStore): readonly EmojiChoice[] {
  let kept: unknown;
  try {
    kept = parseJson(store.get(KEY) ?? '[]');
  } catch (error) {
    console.warn('Recent emoji could not be read:', error);
  }
  if (!Array.isArray(kept)) return [];
  return kept.slice(0, MOST).flatMap((emoji) => (typeof emoji === 'string' && describeEmoji(emoji)) || []);
}

export function rememberEmoji(store: DeviceStore, emoji: string): void {
  if (!describeEmoji(emoji)) return;
  const earlier = readRecentEmoji(store).map((choice) => choice.emoji);
  const recent = [emoji, ...earlier.filter((each) => each !== emoji)].slice(0, MOST);
  try {
    store.set(KEY, JSON.stringify(recent));
  } catch (error) {
    console.warn('An emoji could not be remembered:', error);
  }
}
