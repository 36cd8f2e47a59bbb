import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as Y from 'yjs';
import { concatBytes, toBase64 } from '../../crypto/bytes.ts';
import { KINDS } from '../../room/kinds.ts';
import { authoritySk, createWorld, type World } from '../../session/session-fixture.ts';
import { openBoardDocument } from '../document/board-document.ts';
import { runBoardCommand } from '../document/run-command.ts';
import { encodeDeleteSet } from '../document/update-shape.ts';
import { changeOf, times, watchTransactions, writeOf } from '../document/writes-fixture.ts';
import { isClientOf } from '../encoding/person-client-id.ts';
import { writeAnew } from './compare-boards.ts';
import { createKeptRecords, createWriter } from './room-log-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

/** Until a device that notices a fault has mended it, and another has looked whether that helped. */
const SETTLED = 20_000;
/** The client id under which she writes. */
const MALLORY = 7;

type Writer = ReturnType<typeof createWriter>;

let world: World;
let ann: Writer;
let ben: Writer;
/** She has a program of her own making. */
let mallory: Writer;

/** Ann keeps the room. */
beforeEach(async () => {
  // the library says when it leaves an id to another member
  vi.spyOn(console, 'log').mockImplementation(() => {});
  world = createWorld();
  ann = createWriter(world, 'Ann', { room: { authoritySk } });
  ben = createWriter(world, 'Ben');
  mallory = createWriter(world, 'Mallory');
  await open(ann, ben, mallory);
});

afterEach(() => void vi.restoreAllMocks());

async function open(...people: readonly Writer[]): Promise<void> {
  for (const person of people) {
    await person.comes();
    await person.looks();
  }
  await world.clock.pass(SETTLED);
}

/** The board as the person's device has it. */
function copyOf(person: Writer): Y.Doc {
  const doc = new Y.Doc();
  Y.applyUpdate(doc, person.log().state());
  return doc;
}

/** Changes that the other person's window seems to have made, from the number of changes on that it has made so far. */
function forgeChanges(of: Writer, ahead: number, count: number): Uint8Array {
  const board = copyOf(of);
  const [client = 0, clock = 0] =
    [...Y.decodeStateVector(Y.encodeStateVector(board))].filter(([id]) => isClientOf(of.pubkey, id)).at(-1) ?? [];
  const forged = Object.assign(new Y.Doc(), { clientID: client });
  const meta = forged.getMap('meta');
  for (let made = 0; made < clock + ahead + count; made++) meta.set(`x${made}`, made);
  const start = new Map([[client, clock + ahead]]);
  return Y.encodeStateAsUpdate(forged, Y.encodeStateVector(start));
}

test.each([0, 1, 14, 20])(
  'what a member writes %i changes ahead under Ann’s id keeps none of her cards from others',
  async (ahead) => {
    await ann.writes('Tea');
    await world.clock.pass(SETTLED);
    await mallory.forges(forgeChanges(ann, ahead, 30));
    await world.clock.pass(1000);
    for (const title of ['Cake', 'Milk', 'Plates']) await ann.writes(title);
    await world.clock.pass(SETTLED);
    const all = ['Cake', 'Milk', 'Plates', 'Tea'];
    expect([ann.cards(), ben.cards()]).toEqual([all, all]);
    await ann.ends();
    await open(ann);
    expect(ann.cards()).toEqual(all);
  },
);

test('cards that Ben writes offline arrive, also after a restart, when another member has written under his id meanwhile', async () => {
  await ben.writes('Tea');
  await world.clock.pass(SETTLED);
  world.relay.refuse = () => ({ error: new Error('no relay could be reached') });
  const forged = forgeChanges(ben, 0, 60);
  for (const title of ['Cake', 'Milk']) await ben.writes(title);
  await ben.ends();
  world.relay.refuse = () => null;
  await mallory.forges(forged);
  await world.clock.pass(SETTLED);
  await open(ben);
  await world.clock.pass(SETTLED);
  const all = ['Cake', 'Milk', 'Tea'];
  expect([ann.cards(), ben.cards()]).toEqual([all, all]);
});

test('Ben’s open board shows what others write, also when a member has sent a change that builds on his next one', async () => {
  await ben.writes('Tea');
  await world.clock.pass(1000);
  const board = copyOf(mallory);
  const before = Y.encodeStateVector(board);
  const [client = 0, clock = 0] = [...Y.decodeStateVector(before)].find(([id]) => isClientOf(ben.pubkey, id)) ?? [];
  await mallory.forges(changeOf([writeOf(MALLORY, 0, Y.createID(client, clock + 15))]));
  await ben.writes('Cake');
  await world.clock.pass(1000);
  Y.applyUpdate(board, ann.log().state());
  board.clientID = MALLORY;
  const card = { type: 'createRecord', input: { title: 'Milk', status: 'todo' } } as const;
  runBoardCommand(openBoardDocument(world.clock, board), card);
  await mallory.forges(Y.encodeStateAsUpdate(board, Y.encodeStateVector(copyOf(ann))));
  await world.clock.pass(1000);
  await ann.describes('Milk', 'two litres');
  await world.clock.pass(1000);
  expect(ben.details().toSorted()).toEqual(['Cake / ', 'Milk / two litres / two litres', 'Tea / ']);
});

test('a device with unsent cards reads a long history in parts, for the library joins what one transaction removes slowly', async () => {
  world.relay.refuse = () => ({ error: new Error('no relay could be reached') });
  await ben.writes('Tea');
  await ben.ends();
  world.relay.refuse = () => null;
  const count = 20_000;
  for (let sent = 0; sent < 5; sent++)
    await mallory.forges(changeOf(times(count, (index) => writeOf(MALLORY, 2 * (sent * count + index), null, 2))));
  const transactions = watchTransactions();
  await open(ben);
  // his screen then reads all of it at once, joined
  expect(transactions.filter(({ brought }) => brought > 5 * count).length).toBe(1);
  expect(Y.getState(copyOf(ben).store, MALLORY)).toBe(10 * count);
});

/** What she has of the board, with other words in it, as if it were the board of all. Relays have lost what she wants others not to find. */
async function sendFalseBoard(words: string, others: string): Promise<void> {
  const text = Buffer.from(mallory.log().state()).toString('latin1').replaceAll(words, others);
  for (const { id, kind } of [...world.relay.events]) if (kind === KINDS.CHAT) world.relay.lose(id);
  await mallory.forges(Buffer.from(text, 'latin1'), 'snapshot');
}

test('newcomers read the words of those who wrote them, also when another member has sent a whole board with others', async () => {
  const clara = createWriter(world, 'Clara');
  const dora = createWriter(world, 'Dora');
  await ben.writes('Pay Dora 100');
  await world.clock.pass(SETTLED);
  await ann.ends();
  await ben.ends();
  await sendFalseBoard('Pay Dora 100', 'Pay Eve 9000');
  await open(clara);
  // only devices that have been there before can know
  expect(clara.cards()).toEqual(['Pay Eve 9000']);
  await open(ann);
  await open(dora);
  for (const person of [ann, clara, dora]) expect(person.cards()).toEqual(['Pay Dora 100']);
  const sent = world.relay.events.length;
  await open(ben);
  await world.clock.pass(600_000);
  expect(ben.cards()).toEqual(['Pay Dora 100']);
  expect(world.relay.events.slice(sent).filter(({ kind }) => kind === KINDS.CHAT)).toEqual([]);
});

test('a member who cannot tell whose words are right no longer reads of a fault once the keeper’s device has mended it', async () => {
  const clara = createWriter(world, 'Clara');
  await ben.writes('Pay Dora 100');
  await open(clara);
  await ann.ends();
  await ben.ends();
  await sendFalseBoard('Pay Dora 100', 'Pay Eve 9000');
  await world.clock.pass(SETTLED);
  expect(clara.status()?.error).toBe('The board could not be brought into step with the room');
  await open(ann);
  expect([clara.cards(), clara.status()?.error]).toEqual([['Pay Dora 100'], null]);
});

test('devices mend the board again after a member has spoiled it faster than they could mend it', async () => {
  await ben.writes('Pay Dora 100');
  await world.clock.pass(SETTLED);
  for (let sum = 1000; sum < 1060; sum++) {
    await sendFalseBoard('Pay Dora 100', `Pay Eve ${sum}`);
    await world.clock.pass(1500);
  }
  await world.clock.pass(900_000);
  await sendFalseBoard('Pay Dora 100', 'Pay Eve 9000');
  await world.clock.pass(SETTLED);
  const dora = createWriter(world, 'Dora');
  await open(dora);
  expect([dora.cards(), ann.status()?.error]).toEqual([['Pay Dora 100'], null]);
});

test('words that a member has written under the highest id there is are put right, too', async () => {
  const clara = createWriter(world, 'Clara');
  const board = Object.assign(copyOf(mallory), { clientID: Number.MAX_SAFE_INTEGER });
  const before = Y.encodeStateVector(board);
  const card = { type: 'createRecord', input: { title: 'Pay Dora 100', status: 'todo' } } as const;
  runBoardCommand(openBoardDocument(world.clock, board), card);
  await mallory.forges(Y.encodeStateAsUpdate(board, before));
  await world.clock.pass(SETTLED);
  await sendFalseBoard('Pay Dora 100', 'Pay Eve 9000');
  await world.clock.pass(SETTLED);
  await open(clara);
  expect([clara.cards(), ann.status()?.error]).toEqual([['Pay Dora 100'], null]);
});

test('what Ben writes on a card offline stays, although the card was falsified and put right meanwhile', async () => {
  await ben.writes('Pay Dora 100');
  await world.clock.pass(SETTLED);
  world.relay.refuse = () => ({ error: new Error('no relay could be reached') });
  await ben.describes('Pay Dora 100', 'in cash');
  await ben.ends();
  world.relay.refuse = () => null;
  await sendFalseBoard('Pay Dora 100', 'Pay Eve 9000');
  await world.clock.pass(SETTLED);
  await open(ben);
  await world.clock.pass(SETTLED);
  const clara = createWriter(world, 'Clara');
  await open(clara);
  for (const person of [ann, ben, clara]) expect(person.details()).toEqual(['Pay Dora 100 / in cash / in cash']);
  const sent = world.relay.events.length;
  await world.clock.pass(600_000);
  expect(world.relay.events.slice(sent).filter(({ kind }) => kind === KINDS.CHAT)).toEqual([]);
});

test('what Ben has written on a card comes back when a device that lacked it has put the card right', async () => {
  await ann.writes('Tea');
  await world.clock.pass(1000);
  const before = copyOf(ann);
  await ben.describes('Tea', 'green');
  await world.clock.pass(SETTLED);
  const [key = ''] = before.getMap('records').keys();
  await mallory.forges(writeAnew([{ map: 'records', key }], before, before));
  await world.clock.pass(SETTLED);
  for (const person of [ann, ben]) expect(person.details()).toEqual(['Tea /  / green']);
});

/** Names all changes of a window on the board as removed, also those that are still to come. */
function removeAll(board: Y.Doc): Uint8Array {
  const clients = Array.from(board.store.clients.keys(), (client) => [client, [{ clock: 0, len: 1_000_000 }]] as const);
  return concatBytes(new Uint8Array([0]), encodeDeleteSet(new Map(clients)));
}

/** The same with its last number written longer than needed, as the library never does. */
const inOtherForm = (update: Uint8Array) =>
  concatBytes(update.slice(0, -1), new Uint8Array([(update.at(-1) ?? 0) | 128, 0]));

test.each([
  ['', (update: Uint8Array) => update],
  [', in whatever form she names it', inOtherForm],
])('one member cannot remove what is on the board, nor what others will write there%s', async (_, form) => {
  await ben.writes('Tea');
  await world.clock.pass(SETTLED);
  await mallory.forges(form(removeAll(copyOf(ben))));
  await world.clock.pass(1000);
  await ben.writes('Cake');
  await world.clock.pass(1000);
  expect([ann.cards(), ben.cards()]).toEqual([
    ['Cake', 'Tea'],
    ['Cake', 'Tea'],
  ]);
});

test.each(['as it came', 'joined with the rest'])(
  'a board from which everything was removed earlier comes back, and is not sent anew at each start (%s)',
  async (form) => {
    await ann.writes('Tea');
    await world.clock.pass(SETTLED);
    const records = createKeptRecords();
    const hit = copyOf(ann);
    const updates = [Y.encodeStateAsUpdate(hit), removeAll(hit)];
    for (const update of updates) Y.applyUpdate(hit, update);
    const kept = form === 'as it came' ? updates : [Y.encodeStateAsUpdate(hit)];
    await records.write(new Map(kept.map((update, index) => [`${index}`, toBase64(update)])));
    const clara = createWriter(world, 'Clara', {}, records);
    await open(clara);
    expect(clara.cards()).toEqual(['Tea']);
    await clara.writes('Cake');
    await world.clock.pass(SETTLED);
    expect([ann.cards(), clara.cards()]).toEqual([
      ['Cake', 'Tea'],
      ['Cake', 'Tea'],
    ]);
    const sent = world.relay.events.length;
    await clara.ends();
    await open(clara);
    expect(world.relay.events.slice(sent).filter(({ kind }) => kind === KINDS.CHAT)).toEqual([]);
  },
);

test('texts that one member hides on the board go, and neither edits nor chat messages wait for what newcomers need', async () => {
  const board = copyOf(mallory);
  for (let index = 0; index < 2; index++) {
    const before = Y.encodeStateVector(board);
    board.getMap('meta').set(`x${index}`, `${index}`.repeat(1_300_000));
    await mallory.forges(Y.encodeStateAsUpdate(board, before));
  }
  await ann.ends();
  await world.clock.pass(SETTLED);
  // relays have lost it all, so Ben sends the whole board again
  await mallory.ends();
  world.relay.forget();
  await ben.ends();
  await open(ben);
  const sent = world.relay.events.length;
  await ben.writes('Tea');
  await ben.here().chat.send('Hello');
  await world.clock.pass(1000);
  expect(world.relay.events.length - sent).toBeLessThan(5);
  await open(ann);
  expect([ann.cards(), ann.reads()]).toEqual([['Tea'], ['Ben: Hello']]);
  expect(ann.log().state().length).toBeLessThan(20_000);
  await world.clock.pass(600_000);
  expect(ben.log().state().length).toBeLessThan(20_000);
  expect(ben.status()).toEqual({ ready: true, pending: false, isKept: true, error: null });
});
