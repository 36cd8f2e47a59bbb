import { expect, test } from 'vitest';
import { toBase64url, utf8 } from '../../crypto/bytes.ts';
import { generateDeviceKeys, issuePersonCredential, localIdentity } from '../../session/kit.ts';
import {
  type BoardList,
  decodeBoardList,
  encodeBoardList,
  MAX_BOARD_LIST_BYTES,
  mergeBoardLists,
  mergeSavedBoards,
  type SavedBoard,
} from './board-list.ts';
import { AUTHORITY_KEY_TEXT, listOf, savedBoard } from './board-list-fixture.ts';

const LOWER = '0'.repeat(64);
const HIGHER = 'f'.repeat(64);
const bearer = toBase64url(new Uint8Array(32).fill(9));
const board = savedBoard(1);
const invitation = { v: 4, bearer, inviter: board.membership.authority } as const;

test('a list comes back as it was, in one order, with the names of devices that are no longer approved', async () => {
  const [person, device] = [generateDeviceKeys(), generateDeviceKeys()];
  const terms = { identity: localIdentity(person.secretKey), devicePubkey: device.pubkey, now: 1_600_000_000 };
  const label = { device: device.pubkey, label: 'Laptop', credential: await issuePersonCredential(terms) };
  const whole = savedBoard(2, {
    epoch: 3,
    name: '🫖'.repeat(160),
    relays: ['wss://relay.example/'],
    removalEvidence: { winnerId: savedBoard(2, { epoch: 3 }).winningRekeyId, removed: [HIGHER] },
    keys: { authorityKey: AUTHORITY_KEY_TEXT, invitation },
  });
  const list = { v: 1, boards: [whole, board], labels: [label] } as const;
  expect(decodeBoardList(encodeBoardList(list))).toEqual({ ...list, boards: [board, whole] });

  const other = { ...label, device: person.pubkey };
  expect(() => encodeBoardList({ ...list, labels: [other] })).toThrow('Invalid device label credential');
});

test.each<[string, unknown]>([
  ['Invalid board list', { ...listOf(), more: 1 }],
  ['Invalid board list', { ...listOf(), v: 2 }],
  ['Duplicate board-list entries', listOf(board, board)],
  ['Invalid saved board', listOf({ ...board, boardId: board.boardId.toUpperCase() })],
  ['Invalid saved board', listOf({ ...board, created: -1 })],
  ['Invalid saved board membership', listOf({ ...board, winningRekeyId: LOWER })],
  ['Invalid saved board membership', listOf(savedBoard(1, { epoch: 1, winningRekeyId: null }))],
  ['Invalid saved board relays', listOf({ ...board, relays: ['wss://relay.example'] })],
  ['Invalid saved board relays', listOf({ ...board, relays: [] })],
  ['Invalid saved board name', listOf({ ...board, name: '🫖'.repeat(161) })],
  ['Invalid saved board name', listOf({ ...board, name: 'a\nb' })],
  ['Invalid saved board name', listOf({ ...board, name: '🫖'.slice(0, 1) })],
  ['Invalid saved removal evidence', listOf({ ...board, removalEvidence: { winnerId: LOWER, removed: [] } })],
  ['Invalid device label', { ...listOf(), labels: [{ device: LOWER, label: '' }] }],
])('%s', (message, list) => {
  expect(() => encodeBoardList(list as BoardList)).toThrow(new Error(message));
  expect(() => decodeBoardList(utf8(JSON.stringify(list)))).toThrow(new Error(message));
});

test('a list that is too large is neither written nor read', () => {
  const relays = Array.from({ length: 8 }, (_, at) => `wss://${at}.${'a'.repeat(60)}.example/`);
  const boards = Array.from({ length: 1200 }, (_, at) => ({
    ...board,
    boardId: `0b6e1f0a-3c5d-4e7f-8a9b-${String(at).padStart(12, '0')}`,
    relays,
  }));
  expect(() => encodeBoardList(listOf(...boards))).toThrow('Board list exceeds its bound');
  expect(() => decodeBoardList(new Uint8Array(MAX_BOARD_LIST_BYTES + 1))).toThrow('Board list exceeds its bound');
});

test('the newer epoch of two states of a board holds, and nothing is lost that both share', () => {
  const first = savedBoard(1, { epoch: 2, name: 'Tea', relays: ['wss://a.example/'], keys: { invitation } });
  const keeper = savedBoard(1, { epoch: 2, keys: { authorityKey: AUTHORITY_KEY_TEXT } });
  const next = savedBoard(1, { epoch: 3 });
  const authorityKey = AUTHORITY_KEY_TEXT;
  const both = { ...first, membership: { ...first.membership, authorityKey } };
  const nextWithKey = { ...next, membership: { ...next.membership, authorityKey } };
  const rivals = [HIGHER, LOWER].map((winningRekeyId) => ({ ...first, winningRekeyId })) as [SavedBoard, SavedBoard];
  const { name: _name, ...nameless } = rivals[1];
  for (const [a, b, merged] of [
    [first, keeper, both],
    [keeper, first, both],
    [keeper, next, nextWithKey],
    [next, keeper, nextWithKey],
    [rivals[0], nameless, nameless],
    [nameless, rivals[0], nameless],
  ] as const) {
    expect(mergeSavedBoards(a, b)).toEqual(merged);
  }
  expect(() => mergeSavedBoards(first, { ...first, created: 1 })).toThrow('Saved board identity conflict');
  const { current } = next.membership;
  const other = { ...first, membership: { ...first.membership, current: { ...current, epoch: 2 } } };
  expect(() => mergeSavedBoards(first, other)).toThrow('Saved board epoch secret conflict');
});

test('two lists merge, and the latest entry about this device holds', () => {
  const label = (text: string, device = LOWER) => ({ device, label: text });
  const [here, there] = [
    { ...listOf(board), labels: [label('Laptop')] },
    { ...listOf(savedBoard(2)), labels: [label('Old laptop'), label('Phone', HIGHER)] },
  ];
  const changes = { board: savedBoard(3), label: label('Desk', HIGHER) };
  expect(mergeBoardLists(here, there, changes)).toEqual({
    v: 1,
    boards: [board, savedBoard(2), savedBoard(3)],
    labels: [label('Laptop'), label('Desk', HIGHER)],
  });
});

test('an invitation changes only on a board that still stands as it was seen', () => {
  const invited = savedBoard(1, { keys: { invitation } });
  const change = (basedOn: SavedBoard, value?: SavedBoard['membership']['invitation']) =>
    mergeBoardLists(listOf(invited), listOf(), { invitation: { basedOn, ...(value && { value }) } }).boards;
  expect(change(invited)).toEqual([board]);
  const another = { ...invitation, bearer: toBase64url(new Uint8Array(32).fill(8)) };
  expect(change(invited, another)).toEqual([savedBoard(1, { keys: { invitation: another } })]);
  expect(() => change(board)).toThrow('Invitation update context changed');
  expect(() => change(savedBoard(2))).toThrow('Invitation update names an unknown board');
  expect(() => change(invited, { ...invitation, bearer: '' })).toThrow('Invalid invitation update');
});
