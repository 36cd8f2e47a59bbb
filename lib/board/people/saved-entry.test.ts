import { expect, test } from 'vitest';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { CHANGE_STORES, installRecordChange } from '../epochs/install-change.ts';
import { noteObservations } from '../epochs/journal.ts';
import { createKeeperDevice } from '../keeper/keeper-fixture.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import { signRecord } from '../record/record-fixture.ts';
import { addDevice, createWorld } from '../saved-list/recovery-fixture.ts';
import { BOARD, createMember, NOW } from '../wire/wire-fixture.ts';
import { saveBoardEntry } from './saved-entry.ts';

const C = 'wss://c.example/';

test('with nothing but their signer, the keeper finds the board where it has moved', async () => {
  const { access: recovery, run } = await addDevice(createWorld());
  const ann = await createKeeperDevice();
  const { session } = await ann.open();
  const { person, device } = ann.member;
  const save = () => run((attempt) => saveBoardEntry(attempt, { session, person, recovery }));
  const saved = async () => (await run(recovery.read)).boards.boards[0];
  expect([await save(), await save()]).toEqual([true, false]);
  const first = await saved();
  expect(first).toMatchObject({ boardId: BOARD, winningRekeyId: null, membership: { invitation: { v: 4 } } });
  expect(first?.membership.authorityKey).toHaveLength(43);

  const keeper = await createMember(0, 1, 2, 'record');
  await session.turn(CHANGE_STORES, async (turn) => {
    const [records, epoch] = [await turn.rows.get('records', 0), await turn.rows.get('epochs', 0)];
    const before = records && epoch && readCurrentRecord(records, epoch);
    const body = { ...(before?.body as BoardRecordBody), seq: 1, prev: before?.event.id, relays: [C] };
    const event = keeper.send(BOARD_RECORD_KIND, 'r', { rec: signRecord(body) });
    const owner = { boardId: BOARD, person, device };
    await noteObservations(turn, owner, { rekeys: [], records: [{ epoch: 0, event }] });
    await installRecordChange(turn, owner, NOW + 60);
  });
  expect([await save(), await save()]).toEqual([true, false]);
  expect(await saved()).toEqual({ ...first, relays: [C] });
});
