import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { openPlosketDatabase } from '../store/open-database.ts';
import { joinedLinkKey, markInvitationJoined } from './joined.ts';
import { buildInvitationMetadata, parseInvitationMetadata } from './metadata.ts';

const NOW = 1000;
const boardId = '0b6e1f0a-3c5d-4e7f-8a9b-0c1d2e3f4a5b';
const first = { boardId, created: NOW + 300 };
const later = { ...first, winningRekeyId: 'a'.repeat(64), rekeyCreatedAt: NOW + 300 };

test('an invitation says which board it is for, and from where on to follow it', () => {
  for (const [app, epoch] of [
    [first, 0],
    [later, 1],
  ] as const) {
    expect(buildInvitationMetadata(parseInvitationMetadata(app, epoch, NOW))).toEqual(app);
  }
});

const NO_BOARD = 'Invitation does not identify a valid Plosket board';
const NO_CHECKPOINT = 'Invitation has an invalid or future epoch checkpoint';

test.each<[string, object | undefined, number]>([
  [NO_BOARD, undefined, 0],
  [NO_BOARD, later, 0],
  [NO_BOARD, first, 1],
  [NO_BOARD, { ...first, name: 'Tea' }, 0],
  [NO_BOARD, { ...first, created: NOW + 301 }, 0],
  [NO_BOARD, { ...first, boardId: boardId.toUpperCase() }, 0],
  [NO_CHECKPOINT, { ...later, rekeyCreatedAt: NOW + 301 }, 1],
  [NO_CHECKPOINT, { ...later, winningRekeyId: 'A'.repeat(64) }, 1],
])('%s: %j in epoch %i', (message, app, epoch) => {
  expect(() => parseInvitationMetadata(app, epoch, NOW)).toThrow(message);
});

test('a link that has done its work is remembered, and nothing is left that opens the board', async () => {
  const database = await openPlosketDatabase();
  const person = 'b'.repeat(64);
  const link = 'https://quendle.example/j/#secret';
  const [pending, journal] = ['pending-invitation', 'join-rekeys'].map(
    (name) => `identity:${name}:${person}:${boardId}`,
  );
  await database.write(['device'], async ({ device }) => {
    await device.put({ id: pending as string, link, current: { epoch: 3 } });
    await device.put({ id: journal as string });
    await markInvitationJoined(device, person, boardId);
  });
  const left = await database.read(['device'], async ({ device }) => ({
    marker: await device.get(joinedLinkKey(person, link)),
    others: await device.startingWith('identity:'),
  }));
  expect(left).toEqual({ marker: { id: joinedLinkKey(person, link), boardId, epoch: 3 }, others: [] });
});
