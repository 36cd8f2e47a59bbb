import { expect, test } from 'vitest';
import * as Y from 'yjs';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { deriveClientId } from '../encoding/client-ids.ts';
import { BOARD_SNAPSHOT_KIND, BOARD_UPDATE_KIND, MAX_PARTS } from '../encoding/kinds.ts';
import { encodeCanonicalStateVector } from '../encoding/state-vector.ts';
import { memberNotePayload, retractionPayload, updatePayload } from '../wire/build-payloads.ts';
import { splitIntoParts } from '../wire/parts.ts';
import { reassembleMemberNoteParts, reassembleUpdateParts } from '../wire/whole-parts.ts';
import { BOARD, createMember, NOW, signAlike } from '../wire/wire-fixture.ts';
import { groupSnapshotCandidates, pickSnapshotCandidates } from './candidates.ts';
import { boardCalled, createAuthor, inputFor, OTHER, RELAY, stateOf } from './snapshot-fixture.ts';
import { collectAuthenticatedParts, type StreamPart, streamScope } from './stream-parts.ts';
import { snapshotTailWindows } from './tail-windows.ts';

const member = await createMember();
const { device } = member;
const author = await createAuthor();
const { anchor } = inputFor(author);
const hashOf = (bytes: Uint8Array) => toHex(sha256(bytes));
const from = (relay: string) => (event: NostrEvent) => ({ event, relays: [relay] });
const collect = (events: readonly NostrEvent[], kind: typeof BOARD_UPDATE_KIND | typeof BOARD_SNAPSHOT_KIND) =>
  collectAuthenticatedParts(events.map(from(RELAY)), { ...streamScope(anchor, kind), now: NOW + 60 });

/** An edit of several parts, in the events that bring it. */
function sendEdit(at = NOW) {
  const doc = Object.assign(new Y.Doc(), { clientID: deriveClientId(BOARD, device, 0) });
  doc.getMap('records').set('a', 'x'.repeat(50_000));
  const update = Y.encodeStateAsUpdate(doc);
  const parts = splitIntoParts(update, MAX_PARTS.u);
  const send = (part: (typeof parts)[number]) =>
    member.send(BOARD_UPDATE_KIND, 'u', updatePayload([0], hashOf(update), part), { at });
  return { update, events: parts.map(send) };
}

test('an event that hinders an edit does not keep it from being read', () => {
  const { update, events } = sendEdit();
  const del = signAlike({ kind: 5, created_at: NOW, tags: [['e', member.cred.id]], content: '' }, member.personKey);
  const retraction = member.send(BOARD_UPDATE_KIND, 'x', retractionPayload(member.cred, del));
  const ahead = sendEdit(NOW + 3600).events;
  const forged = { ...(events[0] as NostrEvent), content: 'forged' };
  const sent = [retraction, ...ahead, ...events.toReversed(), ...events];
  const expected = { ...streamScope(anchor, BOARD_UPDATE_KIND), now: NOW + 60 };
  const parts = collectAuthenticatedParts([...sent.map(from(RELAY)), ...events.map(from(OTHER))], expected);
  expect(parts.map(({ relays }) => relays)).toEqual(events.map(() => [RELAY, OTHER]));
  expect(collectAuthenticatedParts([from(RELAY)(forged)], expected)).toEqual([]);

  const payloads = (parts as StreamPart<'u'>[]).map((part) => ({ ...part.payload, device: part.device }));
  const sender = { boardId: BOARD, device };
  expect(reassembleUpdateParts(payloads, sender)).toMatchObject({ ok: true, value: { yBytes: update, k: [0] } });
  const [first, ...rest] = payloads as [(typeof payloads)[number], ...typeof payloads];
  for (const [given, reason] of [
    [[], 'no parts supplied'],
    [rest, 'expected 3 parts, got 2'],
    [[{ ...first, device: author.person }, ...rest], 'part device differs from the whole sender'],
    [[{ ...first, k: [0, 1] }, ...rest], 'parts disagree on k'],
    [payloads.map((part) => ({ ...part, k: [1] })), 'update carries an id not derived from k'],
  ] as const) {
    expect(reassembleUpdateParts(given, sender)).toEqual({ ok: false, reason: expect.stringContaining(reason) });
  }
});

test('a note of several parts tells how far a board has come', () => {
  const entries = new Map(Array.from({ length: 6000 }, (_, index) => [index + 1, 9_000_000] as const));
  const vector = encodeCanonicalStateVector(entries);
  const events = splitIntoParts(vector, MAX_PARTS.m).map((part) =>
    member.send(BOARD_UPDATE_KIND, 'm', memberNotePayload(hashOf(vector), hashOf(vector), part, 'Ann')),
  );
  const notes = (collect(events, BOARD_UPDATE_KIND) as StreamPart<'m'>[]).map(({ payload }) => payload);
  expect(notes.length).toBeGreaterThan(1);
  expect(reassembleMemberNoteParts(notes)).toMatchObject({ value: { name: 'Ann', i: 0, stateVector: entries } });
  const renamed = notes.map((note, index) => ({ ...note, name: `Ann ${index}` }));
  expect(reassembleMemberNoteParts(renamed)).toEqual({ ok: false, reason: 'parts disagree on name' });
});

const snapshotsIn = (events: readonly NostrEvent[]) =>
  groupSnapshotCandidates(collect(events, BOARD_SNAPSHOT_KIND) as StreamPart<'s'>[]);

test('parts make a snapshot when all are there and none contradicts another', () => {
  const doc = Object.assign(new Y.Doc(), { clientID: 7 });
  doc.getMap('records').set('a', 'x'.repeat(30_000));
  const board = stateOf(doc);
  const [once, again] = [author.sendInline(board, NOW), author.sendInline(board, NOW + 5)];
  const [first, second] = once as [NostrEvent, NostrEvent];
  expect(snapshotsIn([first])).toEqual([]);
  // each part may have been sent anew
  const [whole, ...others] = snapshotsIn([...again, first, second]);
  expect(others).toEqual([]);
  expect(whole).toMatchObject({ state: board.state, createdAt: NOW + 5, epoch: 0, device: author.device });
  expect(whole?.eventId).toBe(again.map(({ id }) => id).sort()[0]);
  expect(snapshotsIn([...once, ...author.sendInline({ ...board, dg: board.svh }, NOW + 9)])).toEqual([]);

  const blob = { h: board.svh, n: 9, srv: ['https://files.example/'] };
  expect(snapshotsIn([author.sendReference(board, blob)])).toMatchObject([{ state: null, blob }]);
});

test('the three newest snapshots count that trusted members have signed, or whose state they have seen', async () => {
  const stranger = await createAuthor(4, 5);
  const boards = ['a', 'b', 'c', 'd'].map((name) => boardCalled(name));
  const candidates = snapshotsIn([
    ...boards.flatMap((board, index) => author.sendInline(board, NOW + (index === 3 ? 2 : index))),
    ...stranger.sendInline(boardCalled('e'), NOW + 20),
    ...stranger.sendInline(boardCalled('f'), NOW + 30),
  ]);
  const { svh, dg } = boardCalled('e');
  const context = { epoch: 0, keeper: author.person, person: author.person };
  const seen = { epoch: 0, participant: author.person, sh: svh, dg };
  const picked = pickSnapshotCandidates([...candidates, ...candidates], [seen], context);
  const [c, d] = [boards[2], boards[3]].map((board) => candidates.find((each) => each.dg === board?.dg)?.eventId);
  expect(picked.map(({ createdAt }) => createdAt - NOW)).toEqual([20, 2, 2]);
  expect(picked.slice(1).map(({ eventId }) => eventId)).toEqual([c, d].sort());
  expect(pickSnapshotCandidates(candidates, [{ ...seen, participant: stranger.person }], context)).toHaveLength(3);
  expect(pickSnapshotCandidates(candidates, [], { ...context, epoch: 1 })).toEqual([]);
});

test('the edits of a day before a snapshot are read again, and those of the epoch before', () => {
  const [day, snapshot] = [86_400, { epoch: 2, createdAt: NOW }];
  expect(snapshotTailWindows({ epoch: 0, createdAt: 60 })).toEqual([{ epoch: 0, since: 0 }]);
  expect(snapshotTailWindows(snapshot, { epoch: 1, rekeyCreatedAt: NOW - 5 })).toEqual([
    { epoch: 2, since: NOW - day },
    { epoch: 1, since: NOW - 5 - day },
  ]);
  expect(() => snapshotTailWindows({ ...snapshot, epoch: 0 }, { epoch: 0, rekeyCreatedAt: 0 })).toThrow(
    'Invalid previous epoch tail context',
  );
});
