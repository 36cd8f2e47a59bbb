import { expect, onTestFinished, test, vi } from 'vitest';
import type { NostrEvent } from '../../nostr/event.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import type { BoardRelays, BoardTurn } from '../ports.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { recordBody, signRecord } from '../record/record-fixture.ts';
import { ACTIVITY_STORES } from '../session/activity.ts';
import { createMemberDevice } from '../session/session-fixture.ts';
import type { BoardRow } from '../store/board-rows.ts';
import type { RecordsRow } from '../store/epoch-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import { STORE_NAMES } from '../store/schema.ts';
import { BOARD, createMember } from '../wire/wire-fixture.ts';
import { createEpochWatch } from './epoch-watch.ts';
import { epochKeys, rekeyAfter } from './rekey-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

const RELAY = 'wss://relay.example/';
const keeper = await createMember(0, 1, 2, 'record');
const member = await createMember(0, 7, 8, 'record');

/** Ben's device on Ann's board, with one relay. */
async function createWatch() {
  const ben = await createMemberDevice(7, 8);
  const session = await ben.open();
  onTestFinished(() => session.close());
  const held: NostrEvent[] = [];
  let answers = true;
  let questions = 0;
  let hear: Parameters<BoardRelays['live']>[1] | null = null;
  const relays: Pick<BoardRelays, 'live' | 'storedAt'> = {
    live(_filters, listener) {
      hear = listener;
      return () => {
        hear = null;
      };
    },
    storedAt: () => async (filters, onEvent) => {
      questions += 1;
      const tags = filters.flatMap((filter) => filter['#d'] ?? []);
      for (const event of held) if (tags.includes(event.tags[0]?.[1] ?? '')) onEvent(event, RELAY);
      const [eosed, unavailable] = answers ? [[RELAY], []] : [[], [RELAY]];
      return { queried: [RELAY], eosed, unavailable };
    },
  };
  const watch = createEpochWatch({ session, clock: ben.clock, relays, person: ben.member.person });
  await expect.poll(() => hear).not.toBeNull();
  return {
    ...ben,
    session,
    rows: <T>(step: (rows: BoardRows) => Promise<T>) => session.turn(STORE_NAMES, ({ rows }) => step(rows)),
    watch,
    held,
    countQuestions: () => questions,
    line: (isOpen: boolean) => hear?.line(RELAY, isOpen),
    send: (event: NostrEvent) => hear?.event(event, RELAY),
    answer: (does: boolean) => {
      answers = does;
    },
    catchUp: () => watch.catchUp(session.signal),
    hold: (isMoving = false) => session.turn(ACTIVITY_STORES, (turn: BoardTurn) => watch.hold(turn, { isMoving })),
  };
}

/** A record of the board as its keeper sends it, after the one with which the board began. */
function change(changes: Partial<BoardRecordBody>, by = keeper): NostrEvent {
  const first = recordBody(keeper.person);
  const next = { ...first, seq: 1, prev: signRecord(first).id, ...changes };
  return by.send(BOARD_RECORD_KIND, 'r', { rec: signRecord(next) });
}

test('a device sends nothing until it has followed a new key, however it heard of that', async () => {
  const { held, line, send, hold, watch, catchUp, answer, countQuestions, rows } = await createWatch();
  const rival = rekeyAfter(epochKeys(0));
  const rekey = rekeyAfter(epochKeys(0), { below: rival });
  answer(false);
  line(true);
  await catchUp();
  expect(watch.isCaughtUp(RELAY)).toBe(false);
  expect(await hold()).toBeNull();

  answer(true);
  held.push({ ...rekey, pubkey: member.person }, { ...rekey, tags: [...rekey.tags, ['x', '']] });
  await catchUp();
  expect(watch.isCaughtUp(RELAY)).toBe(true);
  expect(await hold()).toBeNull();
  const asked = countQuestions();
  await catchUp();
  expect(countQuestions()).toBe(asked);

  send(rival);
  await expect.poll(() => hold()).toEqual({ reason: 'later-epoch' });
  expect(await hold(true)).toBeNull();

  // the device follows that one, and then another one turns up that all other devices have followed
  await rows(async (all) => {
    const board = (await all.get('boards')) as BoardRow;
    const anchor = board.receiverAnchor as NonNullable<BoardRow['receiverAnchor']>;
    await all.put('boards', { ...board, receiverAnchor: { ...anchor, currentEpoch: 1 } });
    const epoch = { boardId: BOARD, epoch: 1, keys: epochKeys(1), generation: anchor.generation };
    await all.put('epochs', { ...epoch, winnerId: rival.id, rekeyCreatedAt: rival.created_at });
  });
  expect(await hold()).toBeNull();
  held.push(rekey);
  await catchUp();
  line(true);
  await catchUp();
  expect(await hold(true)).toEqual({ reason: 'competing-epoch' });
});

test.each<[string, Partial<BoardRecordBody>, object | null]>([
  ['moves the board', { relays: ['wss://other.example/'] }, { reason: 'record-change' }],
  ['has another link', { invite: 'x' }, { reason: 'record-unsupported', field: 'invite' }],
  ['is of a later version', { v: 2 as never }, { reason: 'record-unsupported', field: 'its form' }],
  ['is of another board', { b: BOARD.replace('0b', '0c') }, null],
])('a record that %s', async (_what, changes, expected) => {
  const { send, line, catchUp, hold, rows, session } = await createWatch();
  line(true);
  await catchUp();
  const event = change(changes);
  send(event);
  await session.turn([], async () => {});
  expect(await hold()).toEqual(expected);

  // once it is installed
  await rows(async (all) => {
    const row = (await all.get('records', 0)) as RecordsRow;
    await all.put('records', { ...row, held: [...row.held, { epoch: 0, event }] });
  });
  expect(await hold()).toBeNull();
});

test('events that members send under the records’ tag hold no device back', async () => {
  const { held, line, catchUp, hold, watch } = await createWatch();
  held.push(...Array.from({ length: 300 }, (_, index) => change({ seq: index + 1 }, member)));
  line(true);
  await catchUp();
  expect(watch.isCaughtUp(RELAY)).toBe(true);
  expect(await hold()).toBeNull();
});
