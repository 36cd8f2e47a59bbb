import { expect, test } from 'vitest';
import { prepareSnapshotEnvelope } from '../snapshot/blob.ts';
import type { ReadSnapshot } from '../snapshot/read-snapshot.ts';
import { boardCalled, createAuthor, inputFor } from '../snapshot/snapshot-fixture.ts';
import { BOARD, NOW } from '../wire/wire-fixture.ts';
import { recheckReloadSnapshot, type SnapshotToCheck } from './recheck-snapshot.ts';

const TEA = boardCalled('Tea', 7);

const keeper = createAuthor(1, 2);
const stranger = createAuthor(5, 6);

async function check(snapshot: Partial<ReadSnapshot> = {}, changes: Partial<SnapshotToCheck> = {}) {
  const { person, device, sendInline, ...author } = await keeper;
  const { anchor } = inputFor({ ...author, person, device, sendInline });
  const read = { ...TEA, parts: sendInline(TEA), participant: person, device, createdAt: NOW, ...snapshot };
  const about = { anchor, at: NOW + 60, keeper: person, person, cuts: [], ...changes };
  const { doc, author: by } = await recheckReloadSnapshot({ snapshot: read, ...about });
  return { name: doc.getMap('meta').get('name'), by };
}

test('a snapshot is taken by its parts, or by the envelope that they name', async () => {
  const { device, epoch, sendReference } = await keeper;
  expect(await check()).toEqual({ name: 'Tea', by: device });
  const { envelope, h, n } = await prepareSnapshotEnvelope(TEA.state, { boardId: BOARD, epoch });
  const parts = [sendReference(TEA, { h, n, srv: ['https://files.example/'] })];
  expect(await check({ parts, envelope })).toEqual({ name: 'Tea', by: device });
  await expect(check({ parts })).rejects.toThrow('the snapshot envelope is missing');
  await expect(check({ parts, envelope: envelope.toReversed() })).rejects.toThrow('Snapshot envelope hash mismatch');
});

test('anything but one snapshot by a trusted member is refused', async () => {
  const { sendInline } = await keeper;
  const other = await stranger;
  const coffee = sendInline(boardCalled('Coffee'));
  const [part] = sendInline(TEA);
  const forged = part ? [{ ...part, sig: part.sig.replace(/^./, (digit) => (digit === '0' ? '1' : '0')) }] : [];
  await expect(check({ parts: [] })).rejects.toThrow('the snapshot has no parts');
  await expect(check({ parts: forged })).rejects.toThrow('a part does not authenticate');
  await expect(check({ parts: other.sendInline(TEA) })).rejects.toThrow('not by the keeper or this person');
  await expect(check({ parts: [...sendInline(TEA), ...coffee] })).rejects.toThrow('the parts are not one snapshot');
  await expect(check({ parts: coffee })).rejects.toThrow('the snapshot does not match its parts');
});

test('a snapshot goes exactly as far as the cut that is repaired, and beyond none', async () => {
  const upTo = (clock: number) => new Map([[7, clock]]);
  expect(await check({}, { repairing: upTo(1) })).toMatchObject({ name: 'Tea' });
  await expect(check({}, { repairing: upTo(2) })).rejects.toThrow('below the cut being repaired');
  await expect(check({}, { repairing: upTo(0) })).rejects.toThrow('exceeds a held frozen cut');
  await expect(check({}, { cuts: [upTo(0)] })).rejects.toThrow('exceeds a held frozen cut');
});
