import { isFiniteNumber, isRecord } from '../../../../lib/check.ts';
import { clamp } from '../../../../lib/clamp.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { DeviceStore } from '../../records/stores.ts';

/** How much of the window the chat has below the room's board. */
export type ChatSplit = {
  readonly visible: boolean;
  /** In percent of the window's height, whole. */
  readonly height: number;
};

export const LEAST_HEIGHT = 10;
export const MOST_HEIGHT = 44;
const FIRST: ChatSplit = { visible: true, height: 16 };
const STEP = 4;
const KEY = 'quendle.room-board-chat.v1';

export const chatHeight = (percent: number): number => clamp(Math.round(percent), LEAST_HEIGHT, MOST_HEIGHT);

/** Null for a key that does nothing there. */
export function heightByKey(key: string, height: number): number | null {
  const heights: Readonly<Record<string, number>> = {
    ArrowUp: height + STEP,
    ArrowDown: height - STEP,
    Home: LEAST_HEIGHT,
    End: MOST_HEIGHT,
  };
  const next = heights[key];
  return next === undefined ? null : chatHeight(next);
}

export function readSplit(value: unknown): ChatSplit {
  if (!isRecord(value)) return FIRST;
  const { visible, height } = value;
  return { visible: visible !== false, height: isFiniteNumber(height) ? chatHeight(height) : FIRST.height };
}

export const keptSplit = (store: DeviceStore) => ({
  read(): ChatSplit {
    try {
      return readSplit(parseJson(store.get(KEY) ?? ''));
    } catch {
      return FIRST;
    }
  },
  keep(split: ChatSplit): void {
    try {
      store.set(KEY, JSON.stringify(split));
    } catch (error) {
      console.warn('The height of the chat below the board could not be kept:', error);
    }
  },
});
