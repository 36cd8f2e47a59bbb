import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { deriveClientId } from '../encoding/client-ids.ts';
import { MAX_PART_BYTES } from '../encoding/kinds.ts';
import type { OwnEditRow } from '../send/batches.ts';
import { BOARD } from '../wire/wire-fixture.ts';
import { planOwnResendCut } from './resend.ts';

const DEVICE = 'cd'.repeat(32);

/** Edits of one device, each of which sets one field. */
function write(values: readonly string[], k = 0): readonly OwnEditRow[] {
  const clientId = deriveClientId(BOARD, DEVICE, k);
  const doc = Object.assign(new Y.Doc(), { clientID: clientId });
  const updates: Uint8Array[] = [];
  doc.on('update', (update: Uint8Array) => void updates.push(update));
  values.forEach((value, index) => void doc.getMap('meta').set(`${index}`, value));
  return updates.map((bytes, index) => ({
    boardId: BOARD,
    origin: 'local',
    seq: index + 1,
    epoch: 0,
    bytes,
    devicePubkey: DEVICE,
    k,
    clientId,
    start: index,
    end: index + 1,
  }));
}

const plan = (edits: readonly OwnEditRow[], given: Partial<Parameters<typeof planOwnResendCut>[0]> = {}) => {
  const state = new Map(edits.map(({ clientId, end }) => [clientId, end]));
  return planOwnResendCut({ edits, entered: new Map(), state, cut: new Set(), unsent: new Set(), ...given });
};

const fieldsIn = (updates: readonly { readonly bytes: Uint8Array }[]) =>
  updates.flatMap(({ bytes }) => Y.decodeUpdate(bytes).structs.map((struct) => (struct as Y.Item).parentSub));

test('edits since the device entered the epoch go out once more, as one', () => {
  const edits = write(['a', 'b', 'c', 'd']);
  const clientId = deriveClientId(BOARD, DEVICE, 0);
  const again = plan(edits, { entered: new Map([[clientId, 1]]), unsent: new Set([4]) });
  expect(again).toMatchObject([{ docSeq: 3, k: 0, hi: 3 }]);
  expect(fieldsIn(again)).toEqual(['1', '2']);
  expect(plan(edits, { cut: new Set([clientId]) })).toEqual([]);
  expect(plan(edits.map((edit) => ({ ...edit, foldedInto: 1 })))).toEqual([]);
});

test('many edits go in pieces, and never under more client ids than leave room for new ones', () => {
  const long = 'x'.repeat(MAX_PART_BYTES / 2);
  expect(plan(write([long, 'b', long])).map(({ docSeq }) => docSeq)).toEqual([2, 3]);
  const many = Array.from({ length: 32 }, (_, k) => write(['a'], k)).flat();
  expect(plan(many).map(({ k }) => k)).toEqual(Array.from({ length: 16 }, (_, index) => index + 16));
});
