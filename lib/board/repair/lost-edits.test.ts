import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { receiveMemberNote } from '../notes/receive-note.ts';
import { createRelayPace } from '../relays/budget.ts';
import { isOwnEdit } from '../send/batches.ts';
import { createMemberDevice, settleDisk } from '../session/session-fixture.ts';
import { sendLostEdits } from './lost-edits.ts';
import { createRecovery } from './recover.ts';
import { createRepairing, noteOf } from './repair-fixture.ts';

const [A, B] = ['wss://a.example/', 'wss://b.example/'] as const;

/** Ben has sent a list, which the keeper lacks. */
async function createBen() {
  const ben = await createMemberDevice(5, 6, { relays: [A, B] }, createFakeClock(undefined, settleDisk));
  const session = await ben.open();
  const needs = await createRepairing(ben, session);
  await session.dispatch({ type: 'addColumn', name: 'To do' });
  await session.turn(['docUpdates', 'outbox'], async ({ rows, counters, save }) => {
    const publications = [{ batchId: 'first', epoch: 0, eventIds: ['sent'], createdAt: nowSeconds(ben.clock) }];
    for (const edit of (await rows.all('docUpdates')).filter(isOwnEdit)) {
      await rows.put('docUpdates', { ...edit, publications });
    }
    for (const { id } of await rows.outbox.all()) await rows.outbox.delete(id);
    save({ countedIdsByEpoch: { 0: [counters.k] } });
  });
  return {
    session,
    needs,
    clock: ben.clock,
    /** Gives how many edits wait to be sent afterwards. */
    async look(eosed: readonly string[]) {
      const stored = async () => ({
        queried: [A, B],
        eosed,
        unavailable: [A, B].filter((each) => !eosed.includes(each)),
      });
      const found = await sendLostEdits({ ...needs, relays: { stored } }, new Map(), session.signal);
      const waiting = await session.turn(['outbox'], ({ rows }) => rows.outbox.all());
      return [found, waiting.length];
    },
  };
}

test('a member sends edits once more only when each relay that counts says that it has lost them', async () => {
  const { session, look } = await createBen();
  expect(await look([A])).toEqual(['unknown', 0]);
  await session.turn(['relays'], async ({ rows }) => {
    for (const relay of await rows.all('relays')) await rows.put('relays', { ...relay, counting: false });
  });
  expect(await look([])).toEqual(['unknown', 0]);
  await session.turn(['relays'], async ({ rows }) => {
    for (const relay of await rows.all('relays')) await rows.put('relays', { ...relay, counting: relay.relay === A });
  });
  expect(await look([A])).toEqual(['sent again', 1]);
});

test('a relay that never answers whole is asked for lost edits now and then, not each minute', async () => {
  const { session, needs, clock } = await createBen();
  let asked = 0;
  const stored = async () => {
    asked += 1;
    return { queried: [A, B], eosed: [A], unavailable: [B] };
  };
  const recovery = createRecovery({
    ...needs,
    pace: createRelayPace(clock),
    relays: { stored, storedAt: () => stored, publish: async () => ({ status: 'returned' }) },
    feed: { isCaughtUp: () => true, catchUp: async () => [A, B] },
    readSnapshot: async () => ({ status: 'none', tried: [] }),
  });
  const note = await noteOf(1, 77, new Y.Doc(), nowSeconds(clock));
  expect(await receiveMemberNote(needs, note, { epoch: 0, relay: A })).toEqual({ status: 'stored' });
  for (let minute = 0; minute < 70; minute++) {
    await recovery.recoverPeerSync(session.signal);
    await clock.pass(60_000);
  }
  expect(asked).toBeGreaterThan(2);
  expect(asked).toBeLessThan(10);
});
