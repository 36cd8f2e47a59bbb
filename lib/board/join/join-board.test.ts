import { beforeEach, expect, test, vi } from 'vitest';
import { eventId, type NostrEvent } from '../../nostr/event.ts';
import { deriveEpoch, encodeRekeyEvent, generateDeviceKeys, generateEpochSecret } from '../../session/kit.ts';
import { requestKeeperChange } from '../keeper/intent.ts';
import { currentInviteLink, prepareBoardInvitation } from '../keeper/invitation.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import { removeBoardFromDevice } from '../remove-from-device/remove-board.ts';
import type { SavedBoard } from '../saved-list/board-list.ts';
import { readSnapshot } from '../snapshot/read-snapshot.ts';
import { readSnapshotCheck } from '../snapshot/staleness.ts';
import type { KeeperRow } from '../store/keeper-rows.ts';
import { A, B, C, createPeople, LINK_BASE } from './people-fixture.ts';
import { restoreBoard } from './restore-board.ts';

beforeEach(() => {
  // there are no other threads here, and relays are away as a test wants it
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const HOUR_MS = 3_600_000;

type People = ReturnType<typeof createPeople>;
type Person = Awaited<ReturnType<People['addPerson']>>;

/** Ann keeps a board, and has it open. */
async function startBoard(people: People, addresses: readonly string[] = [A, B]) {
  const ann = await people.addPerson();
  const boardId = await ann.make({ name: 'Tea' }, addresses);
  const draft = await ann.open(boardId);
  const link = await ann.share(draft);
  await draft.close();
  const atAnns = await ann.serve(boardId);
  const epoch = async () => (await ann.rows(boardId, (rows) => rows.get('counters')))?.currentEpoch ?? 0;
  return {
    ann,
    boardId,
    link,
    atAnns,
    async replaceLink() {
      const next = (await epoch()) + 1;
      await requestKeeperChange(atAnns.session, { kind: 'replace-link' });
      atAnns.served?.wake();
      await people.until(async () => (await epoch()) === next);
      return linkNow(ann, boardId);
    },
  };
}

const linkNow = (person: Person, boardId: string): Promise<string> =>
  person.rows(boardId, async (rows) => {
    const [records, epoch] = [(await rows.all('records')).at(-1), (await rows.all('epochs')).at(-1)];
    const record = records && epoch && readCurrentRecord(records, epoch);
    return record ? currentInviteLink(record.body) : '';
  });

/** The relays hold how the board looks in the epoch. */
const hasSnapshot = (person: Person, boardId: string, epoch: number): Promise<boolean> =>
  person.rows(boardId, async (rows) => (await readSnapshotCheck(rows, boardId, epoch)) !== null);

test('a board that was made without a network can be shared later, and others write on it', async () => {
  const { clock, silent, until, addPerson } = createPeople();
  const [ann, ben] = [await addPerson(), await addPerson()];
  silent.add(A).add(B);
  const boardId = await ann.make({ name: 'Summer party' });
  const draft = await ann.open(boardId);
  await draft.dispatch({ type: 'setName', name: 'Autumn party' });
  expect(draft.snapshot()).toMatchObject({ localOnly: true, creationPhase: 'stash-pending' });
  await expect(ann.share(draft)).rejects.toThrow('relay');

  silent.delete(B);
  // relay B is not dialled again at once
  await clock.pass(60_000);
  const link = await ann.share(draft);
  expect(draft.snapshot()).toMatchObject({ localOnly: false, creationPhase: 'ready' });
  expect(await ann.share(draft)).toBe(link);
  await draft.close();
  const [atAnns, joined] = [await ann.serve(boardId), await ben.join(link)];
  expect(joined).toEqual({ boardId, status: 'joined' });
  const atBens = await ben.serve(boardId);
  await until(() => atBens.session.snapshot().name === 'Autumn party');
  expect(atBens.cards()).toHaveLength(3);
  await atBens.session.dispatch({ type: 'setName', name: 'Winter party' });
  await until(() => atAnns.session.snapshot().name === 'Winter party');
  // a second press on the link
  expect(await ben.join(link)).toEqual({ boardId, status: 'joined' });
});

test('after a change of key the new link leads onto the board, and the old one says that it is over', async () => {
  const people = createPeople();
  const { ann, link, boardId, atAnns, replaceLink } = await startBoard(people);
  const next = await replaceLink();
  await atAnns.session.dispatch({ type: 'setName', name: 'Coffee' });
  await people.until(atAnns.hasSent);
  const [ben, cem] = [await people.addPerson(), await people.addPerson()];
  await expect(ben.join(link)).rejects.toMatchObject({ reason: 'retired' });

  // the keeper has yet to write down how the board looks in this epoch
  expect(await ben.join(next)).toEqual({ boardId, status: 'waiting', reason: 'snapshot' });
  await people.until(() => hasSnapshot(ann, boardId, 1));
  people.silent.add(A);
  expect(await ben.join(next)).toEqual({ boardId, status: 'joined' });
  const atBens = await ben.serve(boardId);
  await people.until(() => atBens.session.snapshot().name === 'Coffee');
  expect(atBens.cards()).toHaveLength(3);
  await atBens.session.dispatch({ type: 'setName', name: 'Tea again' });
  await people.until(() => atAnns.session.snapshot().name === 'Tea again');
  expect(await cem.join(next)).toEqual({ boardId, status: 'joined' });
});

test.each([
  ['left', A],
  ['moved to', C],
])('a link works after the board has moved, also while the relay is away that it %s', async (_which, away) => {
  const people = createPeople();
  const { link, boardId, atAnns } = await startBoard(people);
  people.addRelay(C);
  await people.settled(Promise.resolve(atAnns.served?.kept?.move({ addRelays: [C], removeRelays: [A] })));
  people.silent.add(away);
  const ben = await people.addPerson();
  const since = people.clock.steadyMs();
  expect(await ben.join(link)).toEqual({ boardId, status: 'joined' });
  // the relay that is away is waited for once, for two seconds
  expect(people.clock.steadyMs() - since).toBeLessThan(6_000);
  const relays = await ben.rows(boardId, (rows) => rows.all('relays'));
  // the one that was left is still read for a while
  expect(relays.map(({ relay }) => relay)).toEqual([A, B, C]);
});

test('a newcomer gets the board once, and before the signer has approved their device', async () => {
  const people = createPeople();
  const { ann, link, boardId } = await startBoard(people);
  await people.until(() => hasSnapshot(ann, boardId, 0));
  const ben = await people.addPerson();
  let answer = () => {};
  const isRead = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const reader = vi.fn((...how: Parameters<typeof readSnapshot>) => readSnapshot(...how).finally(answer));
  const person = ben.needs().person;
  const signer = {
    ...person.signer,
    async signEvent(...what: Parameters<typeof person.signer.signEvent>) {
      await isRead;
      return person.signer.signEvent(...what);
    },
  };
  expect(await ben.join(link, { person: { ...person, signer }, readSnapshot: reader })).toEqual({
    boardId,
    status: 'joined',
  });
  expect(reader).toHaveBeenCalledOnce();
  const atBens = await ben.serve(boardId);
  await people.until(() => atBens.cards().length === 3);
});

test('strangers who fill the relays with copies of the board’s events keep nobody from joining', async () => {
  const people = createPeople();
  const { ann, link, boardId, atAnns } = await startBoard(people);
  await people.until(atAnns.hasSent);
  const copied = await ann.rows(boardId, async (rows) => {
    const sent = (await rows.all('signed')).flatMap((row) => (row.origin === 'local' ? [row.bytes] : []));
    const records = (await rows.all('records')).flatMap(({ held }) => held.map(({ event }) => event));
    return [...records, ...sent.map((bytes) => JSON.parse(new TextDecoder().decode(bytes)) as NostrEvent)];
  });
  await atAnns.session.close();
  await people.clock.pass(HOUR_MS);
  const { pubkey } = generateDeviceKeys();
  for (let index = 0; index < 3_000; index++) {
    // the record's own second holds more of them than a relay gives at once
    const isCrowded = index < 600;
    const { kind, content, tags, created_at: at, sig } = copied[isCrowded ? 0 : index % copied.length] as NostrEvent;
    const created_at = isCrowded ? at : at + 1 + (index % 1_000);
    const copy = { kind, content, tags: [...tags, ['n', String(index)]], created_at, pubkey };
    for (const relay of people.relays.values()) relay.take({ ...copy, id: eventId(copy), sig });
  }

  const startedAt = people.clock.steadyMs();
  const ben = await people.addPerson();
  expect(await ben.join(link)).toEqual({ boardId, status: 'joined' });
  expect(people.clock.steadyMs() - startedAt).toBeLessThan(60_000);
  const atBens = await ben.serve(boardId);
  await people.until(() => atBens.cards().length === 3);
});

test('a person who comes back after removing the board writes under other ids than before', async () => {
  const people = createPeople();
  const { link, boardId, atAnns } = await startBoard(people);
  const ben = await people.addPerson();
  await ben.join(link);
  const first = await ben.serve(boardId);
  await people.until(() => first.cards().length === 3);
  await first.addCard('Before');
  await people.until(first.hasSent);
  await people.until(() => atAnns.cards().includes('Before'));
  await first.session.close();
  await removeBoardFromDevice(ben.needs(), { boardId, person: ben.pubkey });

  expect(await ben.join(link)).toEqual({ boardId, status: 'joined' });
  const second = await ben.serve(boardId);
  // before anything of what they had written has come
  await second.session.dispatch({ type: 'addColumn', name: 'After' });
  const lists = ({ session }: typeof second) => session.snapshot().columns.map(({ name }) => name);
  await people.until(() => lists(atAnns).includes('After') && second.cards().includes('Before'));
  expect(lists(second).toSorted()).toEqual(lists(atAnns).toSorted());
  expect(second.cards().toSorted()).toEqual(atAnns.cards().toSorted());
});

test('a link to a strange board with the same number does not stand in the way of the real one', async () => {
  const people = createPeople();
  const { link, boardId } = await startBoard(people);
  const ben = await people.addPerson();
  const authoritySecretKey = new Uint8Array(32).fill(9);
  const current = { epoch: 0, secret: new Uint8Array(32).fill(8) };
  const at = Math.floor(people.clock.nowMs() / 1000);
  const strange = prepareBoardInvitation({
    authoritySecretKey,
    roomId: deriveEpoch(current).id,
    boardId,
    created: at,
    checkpoint: null,
    current,
    base: LINK_BASE,
    relays: [A],
    at,
  });
  people.relays.get(A)?.take(strange.welcome);
  expect(await ben.join(strange.link)).toEqual({ boardId, status: 'waiting', reason: 'record' });
  expect(await ben.join(link)).toEqual({ boardId, status: 'joined' });
  await expect(ben.join(strange.link)).rejects.toThrow('Another board on this device has the same number.');
});

test.each<[string, { readonly closed?: true; readonly isRemoved?: boolean }]>([
  ['closed', { closed: true }],
  ['removed-since', { isRemoved: true }],
  ['link-not-current', {}],
])('a link is refused after the key has changed: %s', async (reason, { closed, isRemoved }) => {
  const people = createPeople();
  const { ann, boardId, link } = await startBoard(people);
  const ben = await people.addPerson();
  const { authoritySecretKey, epochZeroSecret } = (await ann.rows(boardId, (rows) => rows.get('keeper'))) as KeeperRow;
  const current = deriveEpoch({ epoch: 0, secret: epochZeroSecret });
  const rekey = encodeRekeyEvent({
    roomId: current.id,
    authoritySk: authoritySecretKey,
    current,
    next: { epoch: 1, secret: generateEpochSecret() },
    recipients: [],
    removed: isRemoved ? [ben.pubkey] : [],
    ...(closed && { closed }),
    now: Math.floor(people.clock.nowMs() / 1000),
  });
  people.relays.get(B)?.take(rekey);
  await expect(ben.join(link)).rejects.toMatchObject({ name: 'JoinRefusal', reason });
  expect(ben.asked).toEqual([]);
});

test('a join that was killed before the board was written down goes on later, without another question', async () => {
  const people = createPeople();
  const { link, boardId } = await startBoard(people);
  const ben = await people.addPerson();
  const lock = <T>(name: string, work: () => Promise<T>) => {
    if (name.startsWith('plosket-board-')) ben.kill();
    return work();
  };
  expect(await ben.join(link, { lock })).toBeUndefined();
  expect(await ben.join(link)).toEqual({ boardId, status: 'joined' });
  expect(ben.asked).toHaveLength(1);
});

test('with nothing but their signer, the keeper of a board takes it up again on a new device', async () => {
  const people = createPeople();
  const { ann, boardId, atAnns } = await startBoard(people);
  const [saved] = ann.savedBoards();
  await atAnns.session.close();
  const restore = (person: Person, board = saved as SavedBoard) =>
    person.run((attempt, given) =>
      restoreBoard(attempt, board, { ...given, manifestId: 'ab'.repeat(32), isKeeping: true }),
    );

  // no snapshot of it was written before her computer broke
  const second = await people.addPerson(ann);
  expect(await restore(second)).toEqual({ status: 'restored' });
  const there = await second.serve(boardId);
  await people.until(() => there.cards().length === 3);
  await there.session.dispatch({ type: 'setName', name: 'Coffee' });
  await people.until(there.hasSent);
  await requestKeeperChange(there.session, { kind: 'replace-link' });
  there.served?.wake();
  const counters = () => second.rows(boardId, (rows) => rows.get('counters'));
  await people.until(async () => (await counters())?.currentEpoch === 1);
  await people.until(() => hasSnapshot(second, boardId, 1));
  await there.session.close();

  // the list was saved before the key changed
  const third = await people.addPerson(ann);
  expect(await restore(third)).toEqual({ status: 'restored' });
  const last = await third.serve(boardId);
  await people.until(() => last.session.snapshot().name === 'Coffee');
  await last.session.dispatch({ type: 'setName', name: 'Cocoa' });
  await people.until(last.hasSent);
  const ben = await people.addPerson();
  expect(await ben.join(await linkNow(third, boardId))).toEqual({ boardId, status: 'joined' });
});
