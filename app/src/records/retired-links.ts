import { type NostrEvent, readEvent } from '../../../lib/nostr/event.ts';
import { readRecord, writeRecord } from './records.ts';
import type { PersonStore } from './stores.ts';

/** The events by which earlier links of a room were ended, for relays that have missed them. */

const RETIRED = 'quendle.retired-links.v1.';
const MOST_LINKS = 16;

export const retiredLinks = (store: PersonStore, roomId: string): readonly NostrEvent[] =>
  readRecord(store, RETIRED + roomId, (value) => (Array.isArray(value) ? value.flatMap(eventIn) : null)) ?? [];

export const keepRetiredLinks = (store: PersonStore, roomId: string, events: readonly NostrEvent[]): void =>
  writeRecord(store, RETIRED + roomId, [...retiredLinks(store, roomId), ...events].slice(-MOST_LINKS));

const eventIn = (value: unknown) => readEvent(value) ?? [];
