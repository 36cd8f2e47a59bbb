import { expect, test } from 'vitest';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { recordBody, signRecord } from '../record/record-fixture.ts';
import { createMemberDevice } from '../session/session-fixture.ts';
import { BOARD, createMember, NOW } from '../wire/wire-fixture.ts';
import { CHANGE_STORES, installRecordChange } from './install-change.ts';
import { noteObservations } from './journal.ts';

const keeper = await createMember(0, 1, 2, 'record');
const first = recordBody(keeper.person);
const OLD = 'wss://relay.example/';
const NEW = 'wss://new.example/';
const LATER = NOW + 8 * 24 * 60 * 60;
const grace = { relays: [OLD], servers: [], until: NOW + 100 };

function write(changes: Partial<BoardRecordBody>, at = NOW + 60) {
  const record = signRecord({ ...first, seq: 1, prev: signRecord(first).id, relays: [NEW], grace, ...changes });
  const event = keeper.send(BOARD_RECORD_KIND, 'r', { rec: record }, { at });
  return { id: record.id, held: { epoch: 0, event } };
}

/** A member who hears of these records, one lot after the other. */
async function hear(...lots: readonly (readonly { readonly held: ReturnType<typeof write>['held'] }[])[]) {
  const { open, member, rows } = await createMemberDevice(5, 6);
  const session = await open();
  const owner = { boardId: BOARD, person: member.person, device: member.device };
  const results = [];
  for (const lot of lots) {
    const records = lot.map(({ held }) => held);
    results.push(
      await session.turn(CHANGE_STORES, async (turn) => {
        await noteObservations(turn, owner, { rekeys: [], records });
        return installRecordChange(turn, owner, LATER);
      }),
    );
  }
  return { results, rows };
}

test('a board goes on where its keeper has moved it', async () => {
  const moved = write({});
  const { results, rows } = await hear([moved], []);
  expect(results).toEqual([
    { status: 'installed', epoch: 0, recordId: moved.id, relays: [NEW], dropped: [OLD] },
    { status: 'none' },
  ]);
  const { relays, board, records } = await rows(async (all) => ({
    relays: (await all.all('relays')).map(({ relay }) => relay),
    board: await all.get('boards'),
    records: await all.get('records', 0),
  }));
  expect(relays).toEqual([NEW, OLD]);
  expect(records).toMatchObject({ currentId: moved.id, generation: board?.receiverAnchor?.generation });
  expect(board?.stash?.phase).toBe('pending');
});

test('a record waits for the one before it', async () => {
  const between = write({});
  const last = write({ seq: 2, prev: between.id, relays: [NEW, OLD] });
  const { results } = await hear([last], [between]);
  expect(results).toMatchObject([
    { status: 'held', reason: 'predecessor-missing' },
    { status: 'installed', recordId: last.id },
  ]);
});

test.each<[string, Partial<BoardRecordBody>, number, object]>([
  ['another link', { invite: 'https://quendle.example/j/#y' }, NOW, { reason: 'record-unsupported', field: 'invite' }],
  ['a way in by approval', { mode: 'approve' }, NOW, { reason: 'record-unsupported', field: 'mode' }],
  ['a date that lies ahead', {}, LATER + 301, { reason: 'future-record' }],
])('a record is not followed that brings %s', async (_what, changes, at, held) => {
  const { results } = await hear([write(changes, at)]);
  expect(results).toEqual([{ status: 'held', ...held }]);
});
