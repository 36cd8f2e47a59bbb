import { withSkinTone } from '../../../lib/emoji/familiar-emoji.ts';
import { keptChoice } from '../../../lib/ui/kept-choice.ts';
import type { DeviceStore } from '../records/stores.ts';

const TONES = ['0', '1', '2', '3', '4', '5'] as const;
const kept = (store: DeviceStore) => keptChoice(store, 'quendle:emoji:skinTone', TONES);

/** The colour of hands, from 0 for none to 5. */
export const readSkinTone = (store: DeviceStore): number => Number(kept(store).read());

export function saveSkinTone(store: DeviceStore, tone: number): void {
  const digit = TONES[tone];
  if (!digit) throw new RangeError('Unknown skin tone');
  kept(store).keep(digit);
}

/** An emoji as this person sends it. */
export const applySkinTone = (store: DeviceStore, emoji: string): string => withSkinTone(emoji, readSkinTone(store));
