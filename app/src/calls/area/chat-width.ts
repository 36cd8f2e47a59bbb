import { clamp } from '../../../../lib/clamp.ts';
import type { KeyValueStore } from '../../../../lib/storage/key-value-store.ts';

const LEAST_CHAT_PX = 360;
const LEAST_CALL_PX = 256;
const KEY = 'quendle.call-chat-divider';

/** How wide the chat is beside a call, in a room of this width. Without a choice it is as narrow as it may be. */
export const chatWidth = (room: number, fraction: number | null): number =>
  clamp((fraction ?? 0) * room, LEAST_CHAT_PX, room - LEAST_CALL_PX);

export const chatFraction = (room: number, width: number): number => chatWidth(room, width / room) / room;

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
