import { expect, test } from 'vitest';
import type { ArchivePort } from '../../../../lib/chat/archive-port.ts';
import { createConversationLog } from '../../../../lib/chat/conversation-log.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { offlineTransport } from '../../../../lib/nostr/offline-transport.ts';
import { authority, openEpochs, roomId, roomKey } from '../../../../lib/room/epochs/epochs-fixture.ts';
import { createWorld, openSession } from '../../../../lib/session/session-fixture.ts';
import { createMemoryArchive } from '../../../../testing/memory-archive.ts';
import { archiveHasNoLaterEpoch } from './later-epoch.ts';

const [first, second] = openEpochs(1_767_225_600, [{}, {}]).links.map(({ rekey }) => rekey) as [NostrEvent, NostrEvent];

test('without relays, a conversation shows what this device has kept', async () => {
  const world = createWorld();
  const archive = createMemoryArchive();
  const ann = openSession(world, 'Ann', { device: { archive } });
  await ann.join();
  for (const text of ['one', 'two', 'three']) {
    await ann.chat.send(text);
    await world.clock.pass(1000);
  }
  await ann.leave();

  const epoch = { id: roomId, key: roomKey };
  const { clock } = world;
  const saved = createConversationLog({ transport: offlineTransport, clock, archive, roomId, epoch });
  await world.clock.pass(100);
  expect(saved.messages().map(({ text }) => text)).toEqual(['one', 'two', 'three']);
  expect(await saved.loadOlder()).toBe(0);
  await expect(offlineTransport.publish(first)).rejects.toThrow('Reconnect before sending to this room.');
});

const ANSWERS: readonly (readonly [string, ArchivePort['read'], boolean])[] = [
  ['no rekey', async () => [], true],
  ['the rekey into the epoch itself', async () => [first], true],
  ['a later one', async () => [second, first], false],
  ['a later one that somebody has changed', async () => [{ ...second, content: 'changed' }, first], true],
  ['so many that there may be more', async () => Array.from({ length: 1000 }, () => first), false],
  [
    'an answer with gaps',
    async ({ onIncomplete }) => {
      onIncomplete?.();
      return [first];
    },
    false,
  ],
  ['no answer', () => Promise.reject(new Error('The disk is gone.')), false],
];

test.each(ANSWERS)('whether the room still has its first new key, by %s', async (_, read, expected) => {
  expect(await archiveHasNoLaterEpoch({ read }, { roomId, authority }, 1)).toBe(expected);
});
