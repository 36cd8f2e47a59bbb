/*
 * Fills, reads and empties a message archive inside a browser page, and times the last three kinds
 * of work. The streams are filled directly, past the archive, while reading, keeping and
 * forgetting go through it as they would in use.
 */
import { createStoredStreams } from '../app/src/archive/archive-store.ts';
import { createRoomArchive } from '../app/src/archive/room-archive.ts';
import { systemClock } from '../lib/flow/clock.ts';
import { eventId, type NostrEvent } from '../lib/nostr/event.ts';
import { KINDS } from '../lib/room/kinds.ts';

const BEGIN = 1_767_225_600;
const AT_ONCE = 5000;
/** What a sealed message of some lines takes. */
const CONTENT = 'x'.repeat(1200);

const streams = createStoredStreams();
const archive = createRoomArchive({
  streams,
  clock: systemClock,
  // A failure of the storage must stop the measuring, or its time would pass for a good one.
  onStorageFailure() {
    throw new Error('The archive failed');
  },
});

const streamOf = (name: string) => ({ kind: KINDS.CHAT, d: name });

/** Nobody checks signatures here. */
function message(d: string, index: number): NostrEvent {
  // One second apart, and with the index in the content, so each event has its own place and id.
  const at = { created_at: BEGIN + index, content: `${index} ${CONTENT}` };
  const event = { pubkey: '1'.repeat(64), kind: KINDS.CHAT, tags: [['d', d]], ...at };
  return { id: eventId(event), ...event, sig: '0'.repeat(128) };
}

async function fill(d: string, count: number): Promise<void> {
  // Added in portions: 12,000 events go in as 5,000, 5,000 and 2,000.
  for (let from = 0; from < count; from += AT_ONCE) {
    const length = Math.min(AT_ONCE, count - from);
    const events = Array.from({ length }, (_, index) => ({ event: message(d, from + index) }));
    await streams.add(streamOf(d), events);
  }
}

/** Milliseconds. */
async function time(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

const readNewest = (d: string, limit: number) =>
  time(async () => {
    const events = await archive.read({ ...streamOf(d), limit, checked: true });
    // A read that finds too little would look fast, so it counts as an error.
    if (events.length !== limit) throw new Error(`${events.length} events were read`);
  });

const keepOne = (d: string, index: number) =>
  time(() => {
    archive.keep(message(d, index));
    // The time runs until the archive has flushed, not just until keep returns.
    return archive.flushed();
  });

/** As long as people can still read what they were told is gone. Gives how long others wait meanwhile for their messages, too. */
async function removeAll(d: string, other: string): Promise<{ readonly all: number; readonly other: number }> {
  // Not awaited yet, so that the read below competes with the removal.
  const removing = time(() => archive.forget(streamOf(d)));
  const reading = await readNewest(other, 100);
  return { all: await removing, other: reading };
}

// The bench calls these by name in code evaluated in the page, which cannot see into a module.
Object.assign(globalThis, { fill, readNewest, keepOne, removeAll });
