import { isFiniteNumber, isMessageId, isRecord } from '../../../lib/check.ts';
import type { ReadUpTo } from './late-messages.ts';
import { readRecord, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

const CHANNELS_READ = 'quendle.channels-read.v1.';
const LAST_CHANNEL = 'quendle.conversation.v1.';
/** How many conversations are remembered. A keeper may give up many names, and the oldest go. */
const MOST_CHANNELS = 64;

export const NOTHING_READ: ReadUpTo = { readAt: 0, readIds: [] };

/** How far the person has read the conversations beside a room's own, by name. The one that was read last stands last. */
export const loadChannelReads = (store: PersonStore, roomId: string): ReadonlyMap<string, ReadUpTo> =>
  readRecord(store, CHANNELS_READ + roomId, readMarks) ?? new Map();

export function markChannelRead(store: PersonStore, roomId: string, channel: string, { readAt, readIds }: ReadUpTo) {
  const marks = new Map(loadChannelReads(store, roomId));
  const before = marks.get(channel) ?? NOTHING_READ;
  if (readAt < before.readAt) return;
  const ids = readAt === before.readAt ? [...new Set([...before.readIds, ...readIds])] : readIds;
  marks.delete(channel);
  marks.set(channel, { readAt, readIds: ids });
  writeRecord(store, CHANNELS_READ + roomId, [...marks].slice(-MOST_CHANNELS));
}

function readMarks(value: unknown): ReadonlyMap<string, ReadUpTo> | null {
  if (!Array.isArray(value)) return null;
  const marks = value.flatMap((entry): readonly (readonly [string, ReadUpTo])[] => {
    const [name, mark] = Array.isArray(entry) ? entry : [];
    if (typeof name !== 'string' || !isRecord(mark) || !isFiniteNumber(mark.readAt)) return [];
    const readIds = Array.isArray(mark.readIds) ? mark.readIds.filter(isMessageId) : [];
    return [[name, { readAt: mark.readAt, readIds }]];
  });
  return new Map(marks);
}

/** The conversation in which the person was when they left the room in this window. Null for the room's own. */
export const lastChannel = (store: PersonStore, roomId: string): string | null =>
  readRecord(store, LAST_CHANNEL + roomId, (value) => (typeof value === 'string' ? value : null)) || null;

export const keepLastChannel = (store: PersonStore, roomId: string, channel: string | null): void =>
  writeRecord(store, LAST_CHANNEL + roomId, channel ?? '');
