import { describe, expect, test } from 'vitest';
import * as Y from 'yjs';
import type { NostrEvent } from '../../nostr/event.ts';
import { BOARD_SNAPSHOT_KIND, BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import { canonicalStateVector } from '../encoding/state-vector.ts';
import { readSignedBytes } from '../send/sign-update.ts';
import { member, signer } from '../send/signing-fixture.ts';
import { checkBoardEvent } from '../wire/check-event.ts';
import { BOARD, NOW } from '../wire/wire-fixture.ts';
import { MemberNoteTooLargeError, type SnapshotToSign, signCheckedSnapshot, signMemberNote } from './sign-snapshot.ts';
import { stateOf } from './snapshot-fixture.ts';

describe('a snapshot and its note', () => {
  const doc = new Y.Doc();
  doc.getMap('meta').set('name', 'x'.repeat(30_000));
  const board = { ...stateOf(doc), stateVector: canonicalStateVector(doc) };
  const read = ({ bytes }: { readonly bytes: Uint8Array }, kind: 1470 | 1471, stream: 'update' | 'pointer') => {
    const { epoch } = member;
    const expected = { kind, boardId: BOARD, epoch, scope: boardScope(epoch, BOARD, stream), now: NOW + 60 };
    return checkBoardEvent(readSignedBytes(bytes) as NostrEvent, expected);
  };

  test('are read by everybody, in parts or with the place where the whole lies', () => {
    const { snapshot, note } = signCheckedSnapshot(signer, { ...board, name: 'Ann' });
    const parts = snapshot.map((part) => read(part, BOARD_SNAPSHOT_KIND, 'pointer'));
    expect(parts).toMatchObject([0, 1].map((i) => ({ status: 'accepted', payload: { kind: 'inline', i, of: 2 } })));
    expect(note.map((part) => read(part, BOARD_UPDATE_KIND, 'update'))).toMatchObject([
      { status: 'accepted', type: 'm', payload: { sh: board.svh, dg: board.dg, name: 'Ann' } },
    ]);
    const blob = { h: 'ab'.repeat(32), n: 5, srv: ['https://files.example/'] };
    const [pointer, ...others] = signCheckedSnapshot(signer, { ...board, blob }).snapshot;
    expect(others).toEqual([]);
    expect(read(pointer as never, BOARD_SNAPSHOT_KIND, 'pointer')).toMatchObject({ payload: blob });
  });

  test.each<[string, Partial<SnapshotToSign>, string]>([
    ['the board has changed meanwhile', { dg: 'ab'.repeat(32) }, 'Snapshot state changed'],
    ['the marks are of another one', { svh: 'ab'.repeat(32) }, 'State vector hash changed'],
    ['it is too large for events', { state: new Uint8Array(1_441_793) }, 'exceeds inline bound'],
    ['it lies nowhere', { blob: { h: 'ab'.repeat(32), n: 5, srv: [] } }, 'Invalid snapshot blob reference'],
  ])('are not signed when %s', (_when, changed, reason) => {
    expect(() => signCheckedSnapshot(signer, { ...board, ...changed })).toThrow(reason);
  });

  test('a note takes four events at most', () => {
    const note = (bytes: number) => signMemberNote(signer, { stateVector: new Uint8Array(bytes), dg: board.dg });
    expect(note(90_112)).toHaveLength(4);
    expect(() => note(90_113)).toThrow(MemberNoteTooLargeError);
  });
});
