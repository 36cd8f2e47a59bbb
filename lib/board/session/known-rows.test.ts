import { expect, test } from 'vitest';
import type { BoardSession } from '../ports.ts';
import { BOARD } from '../wire/wire-fixture.ts';
import { createMemberDevice } from './session-fixture.ts';

const CLIENT = { boardId: BOARD, clientId: 7, devicePrefix: 'ab', madeEpochs: [0], postedEpochs: [] } as const;

const clients = (session: BoardSession) =>
  session.turn(['clients'], async ({ rows }) => ({
    one: await rows.get('clients', 7),
    all: await rows.all('clients'),
  }));

test('a session knows what it has written, and nothing of what was not stored', async () => {
  const { open } = await createMemberDevice();
  const session = await open();
  expect(await clients(session)).toEqual({ one: undefined, all: [] });

  const writing = session.turn(['clients'], async ({ rows }) => {
    await rows.put('clients', CLIENT);
    expect(await rows.get('clients', 7)).toEqual(CLIENT);
    throw new Error('A later step fails');
  });
  await expect(writing).rejects.toThrow('A later step fails');
  expect(await clients(session)).toEqual({ one: undefined, all: [] });

  await session.turn(['clients'], ({ rows }) => rows.put('clients', CLIENT));
  expect(await clients(session)).toEqual({ one: CLIENT, all: [CLIENT] });
  await session.turn(['clients'], ({ rows }) => rows.deleteAll('clients'));
  expect(await clients(session)).toEqual({ one: undefined, all: [] });
  await session.close();
});

test('a caller who wipes a key that was read leaves the next caller a whole one', async () => {
  const { open, member } = await createMemberDevice();
  const session = await open();
  for (let times = 0; times < 2; times++) {
    await session.turn(['epochs'], async ({ rows }) => {
      const key = (await rows.get('epochs', 0))?.keys.key;
      expect(key).toEqual(member.epoch.key);
      key?.fill(0);
      const [listed] = await rows.all('epochs');
      expect(listed?.keys.key).toEqual(member.epoch.key);
      listed?.keys.key.fill(0);
    });
  }
  await session.close();
});
