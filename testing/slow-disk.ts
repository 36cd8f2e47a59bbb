/*
 * Wraps a memory archive in a port that writes late and can lose data on demand. An event passes
 * from keep into waiting, and from there into the archive when its timer fires; crash, damage and
 * lose spoil one of these stages, and read reports damaged events as it meets them.
 */
import type { ArchivePort } from '../lib/chat/archive-port.ts';
import { type Clock, pause } from '../lib/flow/clock.ts';
import type { NostrEvent } from '../lib/nostr/event.ts';
import { createMemoryArchive } from './memory-archive.ts';

/** What a device keeps. The disk takes its time, and some of what lies there goes bad. */
export function createSlowDisk(clock: Clock, random: () => number) {
  let archive = createMemoryArchive();
  const { whole, spans, askAll } = archive;
  let waiting: readonly NostrEvent[] = [];
  let damaged: ReadonlySet<string> = new Set();
  let hasLost = false;

  const port: ArchivePort = {
    spans,
    keep(event) {
      waiting = [...waiting, event];
      clock.later(() => {
        // After a crash the timer still fires, but its event is no longer waiting and is not
        // written.
        if (!waiting.includes(event)) return;
        waiting = waiting.filter((each) => each !== event);
        archive.keep(event);
      }, random() * 200);
    },
    async read({ onIncomplete, ...wanted }) {
      const events = await archive.read(wanted);
      const lost = events.filter(({ id }) => damaged.has(id));
      if (lost.length > 0) {
        onIncomplete?.();
        hasLost = true;
      }
      for (const { id } of lost) archive.lose(id);
      // Only ids that the archive still holds stay marked, so a lost event that is kept again
      // later reads as sound.
      damaged = new Set([...damaged].filter((id) => archive.kept.has(id)));
      return events.filter((event) => !lost.includes(event));
    },
    async written() {
      // A crash empties the queue too, so this also ends when the events were dropped and not
      // written.
      while (waiting.length > 0) await pause(clock, 50);
      return true;
    },
  };

  return {
    port,
    askAll,
    /** The same, without what is known of its gaps. */
    copy(): ArchivePort {
      const copy = createMemoryArchive();
      for (const [id, { event }] of archive.kept) if (!damaged.has(id)) copy.keep(event);
      return { ...copy, spans: undefined };
    },
    crash() {
      waiting = [];
    },
    damage() {
      damaged = new Set([...archive.kept.keys()].filter(() => random() < 0.1));
    },
    lose() {
      archive = createMemoryArchive();
      hasLost = true;
    },
    /** The engine writes small records late: gives the way back to what stands there now. */
    remember() {
      const before = [...whole];
      hasLost = false;
      return () => {
        // Once events are lost, the older spans are not put back: they were noted before the loss.
        if (hasLost) return;
        whole.clear();
        for (const [name, span] of before) whole.set(name, span);
      };
    },
  };
}
