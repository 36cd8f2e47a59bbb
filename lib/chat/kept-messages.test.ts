/*
 * Checks how messages under many older keys are read from the archive page by page. An archive
 * that counts its reads, and can be made to fail, stands between the memory archive and the code
 * under test.
 */
import { expect, test } from 'vitest';
import { createFakeClock } from '../../testing/fake-clock.ts';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import { nowSeconds } from '../flow/clock.ts';
import { KINDS } from '../room/kinds.ts';
import type { ArchivePort } from './archive-port.ts';
import { createChatStreams } from './chat-streams.ts';
import { keysOf } from './conversation-log-fixture.ts';
import { createKeptMessages } from './kept-messages.ts';

/** A room that has left this many keys, a day apart, with one message under each. */
function setUp(keys: number) {
  const clock = createFakeClock();
  const kept = createMemoryArchive();
  const now = nowSeconds(clock);
  // Three keys were left three, two and one day ago, oldest first. The current key, number 250, is
  // none of them.
  const left = Array.from({ length: keys }, (_, index) => {
    return { ...keysOf(index + 1), leftAt: now - (keys - index) * 86_400, keptOnly: true as const };
  });
  for (const [index, { id, leftAt }] of left.entries()) {
    const event = { kind: KINDS.CHAT, created_at: leftAt - 60, tags: [['d', id]], content: '', pubkey: '', sig: '' };
    kept.keep({ ...event, id: String(index) });
  }
  const disk = { isReady: true, reads: 0 };
  const archive: ArchivePort = {
    ...kept,
    // Without the call of `onIncomplete`, an empty answer would mean that a key has no events up
    // to `now`, and the next request would skip it.
    async read(wanted) {
      disk.reads++;
      if (disk.isReady) return kept.read(wanted);
      wanted.onIncomplete?.();
      return [];
    },
  };
  const streams = createChatStreams(clock, undefined);
  streams.move(keysOf(250), left);
  return { disk, now, messages: createKeptMessages({ archive, streams }) };
}

test('what the archive could not give at first is found when it can', async () => {
  const { disk, now, messages } = setUp(3);
  disk.isReady = false;
  expect(await messages.newest(now, 10)).toEqual([]);
  disk.isReady = true;
  expect(await messages.newest(now, 10)).toHaveLength(3);
});

test('a member who reads back through two hundred keys has each one read about once', async () => {
  const { disk, now, messages } = setUp(200);
  const found = new Set<string>();
  // Ten pages of 20 would cost 2000 reads if each asked all 200 keys. Going back one second skips
  // nothing, since the messages are a day apart.
  for (let until = now; found.size < 200; ) {
    const page = await messages.newest(until, 20);
    for (const { id } of page) found.add(id);
    until = (page.at(-1)?.created_at ?? 0) - 1;
  }
  expect(disk.reads).toBeLessThan(2 * 200);
});
