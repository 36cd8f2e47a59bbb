import { clamp } from '../../../../lib/clamp.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';

/** In the size of the text. */
const LEAST_CHAT = 22.5;
const LEAST_CALL = 16;
const KEY = 'quendle.call-chat-divider';

/** The call and the chat together, and the size of their text, in CSS pixels. */
export type CallRoom = { readonly width: number; readonly text: number };

/** How wide the chat is beside a call. Without a choice it is as narrow as it may be. The style sheet has the same. */
export const chatWidth = ({ width, text }: CallRoom, fraction: number | null): number =>
  clamp((fraction ?? 0) * width, LEAST_CHAT * text, width - LEAST_CALL * text);

export const chatFraction = (room: CallRoom, width: number): number => chatWidth(room, width / room.width) / room.width;

/** The part of the room that the chat has by the person's choice. */
export const keptChatFraction = (store: KeyValueStore) => ({
  read(): number | null {
    try {
      const fraction = Number(store.get(KEY) ?? 0);
      return fraction > 0 && fraction < 1 ? fraction : null;
    } catch {
      return null;
    }
  },
  keep(fraction: number | null): void {
    try {
      if (fraction === null) store.remove(KEY);
      else store.set(KEY, `${fraction}`);
    } catch (error) {
      console.warn('The width of the chat could not be kept:', error);
    }
  },
});
