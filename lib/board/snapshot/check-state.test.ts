import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { fromHex, toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { canonicalStateVector } from '../encoding/state-vector.ts';
import { checkSnapshotAgainstCuts, checkSnapshotState } from './check-state.ts';
import { boardCalled, stateOf } from './snapshot-fixture.ts';

const board = boardCalled('Tea');
const empty = stateOf(new Y.Doc());

test('a snapshot gives the board of which it speaks', () => {
  const checked = checkSnapshotState(board.state, board);
  expect(checked.ok && checked.value.getMap('meta').toJSON()).toEqual({ name: 'Tea' });
  const other = boardCalled('Coffee');
  expect(checkSnapshotState(other.state, board)).toMatchObject({ reason: 'snapshot digest does not match dg' });
  const reason = 'snapshot state-vector hash does not match svh';
  expect(checkSnapshotState(empty.state, board)).toEqual({ ok: false, reason });
});

test.each([
  ['cut short', '010107', 'snapshot cannot be decoded or applied: '],
  ['of a later part alone', '010107010001000000', 'snapshot leaves pending structs or delete sets'],
  ['that deletes what is not there', '00010701000100', 'snapshot leaves pending structs or delete sets'],
  ['with a gap at its end', '010107000a0100', 'snapshot contains a Skip struct'],
  ['with a long struct', '01010700008180800800', 'snapshot struct length exceeds bound'],
  ['that goes too far', '010207000080808008000100', 'snapshot clock exceeds bound'],
])('a snapshot is refused %s', (_, hex, reason) => {
  expect(checkSnapshotState(fromHex(hex), empty)).toEqual({ ok: false, reason: expect.stringContaining(reason) });
});

test('a snapshot that no device could write out again is refused', () => {
  const doc = new Y.Doc();
  doc.getMap('meta').set('name', 1n);
  const svh = toHex(sha256(canonicalStateVector(doc)));
  const reason = 'snapshot cannot be decoded or applied: canonicalJson: unsupported value type bigint';
  expect(checkSnapshotState(Y.encodeStateAsUpdate(doc), { svh, dg: empty.dg })).toEqual({ ok: false, reason });
});

test('a snapshot goes no further than earlier epochs count', () => {
  const cut = (clock: number) => new Map([[7, clock]]);
  expect(checkSnapshotAgainstCuts(board.state, board, [cut(1), new Map([[8, 0]])]).ok).toBe(true);
  const reason = 'snapshot exceeds a held frozen cut';
  expect(checkSnapshotAgainstCuts(board.state, board, [cut(1), cut(0)])).toEqual({ ok: false, reason });
  const tooLarge = new Uint8Array(2 ** 24 + 1);
  expect(checkSnapshotAgainstCuts(tooLarge, board, [])).toEqual({ ok: false, reason: 'snapshot exceeds byte bound' });
});
