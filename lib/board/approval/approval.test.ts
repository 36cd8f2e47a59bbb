import { beforeEach, expect, test, vi } from 'vitest';
import { createPeople } from '../join/people-fixture.ts';
import { joinApprovedBoard } from '../join/rejoin.ts';
import { restoreBoard } from '../join/restore-board.ts';
import type { KeeperChange } from '../keeper/change.ts';
import { type KeeperIntent, requestKeeperChange } from '../keeper/intent.ts';
import { currentInviteLink } from '../keeper/invitation.ts';
import { readUnsavedEntry } from '../people/saved-entry.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import { deliveryOf } from '../relays/deliveries.ts';
import type { SavedBoard } from '../saved-list/board-list.ts';
import { createLocks } from '../session/session-fixture.ts';
import type { Row } from '../store/row-types.ts';
import { startAsking } from './ask.ts';
import { readApprovalDescriptor } from './read-descriptor.ts';
import type { JoinRequest } from './requests.ts';

beforeEach(() => {
  // there are no other threads here
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

const HOUR_MS = 3_600_000;

type People = ReturnType<typeof createPeople>;
type Person = Awaited<ReturnType<People['addPerson']>>;

/** Ann keeps a board onto which she lets people herself. */
async function startBoard(people: People) {
  const ann = await people.addPerson();
  const boardId = await ann.make();
  const draft = await ann.open(boardId);
  await ann.share(draft);
  await draft.close();
  const record = () =>
    ann.rows(boardId, async (rows) => {
      const [records, epoch] = [(await rows.all('records')).at(-1), (await rows.all('epochs')).at(-1)];
      const found = records && epoch && readCurrentRecord(records, epoch);
      if (!found) throw new Error('There is no record.');
      return found.body;
    });
  let atAnns = await ann.serve(boardId);
  const statuses = new Set<unknown>();
  const { standing } = atAnns.served ?? {};
  standing?.onChange(() => statuses.add(standing.now.epoch));
  const approvals = () => {
    const found = atAnns.served?.kept?.approvals;
    if (!found) throw new Error('Ann does not keep the board.');
    return found;
  };
  async function changeKey(change: KeeperChange) {
    const { e } = await record();
    await requestKeeperChange(atAnns.session, change);
    atAnns.served?.wake();
    await people.until(async () => (await record()).e === e + 1);
    // what stands under the link goes out behind it
    const isOut = (row: Row<'keeperRekeys'>) => deliveryOf((row as KeeperIntent).sent, 'welcome').returnedBy.length > 0;
    await people.until(async () => (await ann.rows(boardId, (rows) => rows.all('keeperRekeys'))).every(isOut));
  }
  await changeKey({ kind: 'approval-mode' });
  return {
    ann,
    boardId,
    record,
    link: async () => currentInviteLink(await record()),
    changeKey,
    /** What her status line has said of the board's key. */
    statuses,
    approvals,
    async request() {
      await people.until(async () => (await approvals().waiting()).length > 0);
      return (await approvals().waiting())[0] as JoinRequest;
    },
    waiting: async () => (await approvals().waiting()).map(({ person }) => person),
    /** What her saved list is to say of the board. */
    entry: async () => (await readUnsavedEntry(atAnns.session, ann.pubkey)) as SavedBoard,
    close: () => atAnns.session.close(),
    async open() {
      atAnns = await ann.serve(boardId);
    },
  };
}

/** The program of an asker. */
function start(person: Person) {
  const needs = person.needs();
  const join = (...[attempt, boardId]: Parameters<Parameters<typeof startAsking>[0]['join']>) =>
    joinApprovedBoard(attempt, boardId, { ...needs, locks: createLocks() });
  const asking = startAsking({ ...needs, join });
  return {
    ...asking,
    async ask(link: string) {
      const descriptor = await person.run((attempt) => readApprovalDescriptor(attempt, link, needs));
      if (!descriptor) throw new Error('Nobody asks by this link.');
      await asking.ask(link, descriptor);
    },
    status: async () => (await asking.list())[0]?.status ?? 'none',
  };
}

const isOn = (person: Person, boardId: string) =>
  person.rows(boardId, async (rows) => (await rows.get('boards'))?.joinPhase === 'ready');

test('an asker is let in, though asker and keeper are hardly ever there at the same time', async () => {
  const people = createPeople();
  const board = await startBoard(people);
  const clara = await people.addPerson();
  await board.close();
  await start(clara).ask(await board.link());
  await people.clock.pass(HOUR_MS);

  await board.open();
  await people.until(async () => (await board.waiting()).length > 0);
  clara.kill();
  expect(await board.waiting()).toEqual([clara.pubkey]);
  await board.approvals().approve(await board.request());
  await people.until(async () => (await board.record()).members.length === 2);
  // the key that she would have had is over by then
  await board.changeKey({ kind: 'replace-link' });
  await people.clock.pass(24 * HOUR_MS);

  const later = start(clara);
  await people.until(() => isOn(clara, board.boardId));
  await people.until(async () => (await later.status()) === 'none');
  expect(await board.waiting()).toEqual([]);
});

test('an asker who is let in while waiting is on the board before they would ask again', async () => {
  const people = createPeople();
  const board = await startBoard(people);
  // newcomers find a picture of the board by then
  await people.clock.pass(HOUR_MS);
  const clara = await people.addPerson();
  await start(clara).ask(await board.link());
  const request = await board.request();
  const approvedAt = people.clock.steadyMs();
  await people.settled(board.approvals().approve(request));
  await people.until(() => isOn(clara, board.boardId));
  expect(people.clock.steadyMs() - approvedAt).toBeLessThan(50_000);
});

test('made-up askers who have taken all places give way to a person, and those who go on asking stay', async () => {
  const people = createPeople();
  const board = await startBoard(people);
  const [ben, clara] = [await people.addPerson(), await people.addPerson()];
  await start(ben).ask(await board.link());
  const request = await board.request();
  const event = { ...request.event, created_at: request.event.created_at - 121 };
  await board.ann.rows(board.boardId, async ({ device }) => {
    for (let count = 1; count < 256; count++) {
      const person = count.toString(16).padStart(64, '0');
      const id = `keeper:request:${board.boardId}:${person}:${person}`;
      await device.put({ id, boardId: board.boardId, request: { ...request, event, person, device: person } });
    }
  });
  await start(clara).ask(await board.link());
  await people.until(async () => (await board.waiting()).includes(clara.pubkey));
  expect(await board.waiting()).toContain(ben.pubkey);
  expect(await board.waiting()).toHaveLength(256);
});

test('a declined asker is told, and can ask once more', async () => {
  const people = createPeople();
  const board = await startBoard(people);
  const clara = await people.addPerson();
  const asking = start(clara);
  await asking.ask(await board.link());
  await board.approvals().decline(await board.request());
  await people.until(async () => (await asking.status()) === 'declined');
  expect(await board.waiting()).toEqual([]);

  await asking.ask(await board.link());
  expect((await board.request()).person).toBe(clara.pubkey);
  const [pending] = await asking.list();
  await asking.takeBack(pending?.id ?? '');
  await people.until(async () => (await board.waiting()).length === 0);

  await asking.ask(await board.link());
  await board.approvals().approve(await board.request());
  await people.until(() => isOn(clara, board.boardId));
});

test('the first asker is heard at once, and a removed member gets their copy back once they are let in again', async () => {
  const people = createPeople();
  const board = await startBoard(people);
  const ben = await people.addPerson();
  const asking = start(ben);
  await people.clock.pass(5_000);
  const askedAt = people.clock.steadyMs();
  await asking.ask(await board.link());
  const request = await board.request();
  expect(people.clock.steadyMs() - askedAt).toBeLessThan(10_000);
  await board.approvals().approve(request);
  await people.until(() => isOn(ben, board.boardId));
  const first = await ben.serve(board.boardId);
  await first.addCard('From Ben');
  await people.until(first.hasSent);
  await board.changeKey({ kind: 'remove', people: [ben.pubkey] });
  await people.until(() => first.session.isClosed);

  // the board's records can't list them before its next key
  await asking.ask(await board.link());
  await people.until(async () => (await asking.status()) === 'declined');
  await board.changeKey({ kind: 'replace-link' });
  await people.clock.pass(HOUR_MS);
  await asking.ask(await board.link());
  await board.approvals().approve(await board.request());
  const hasEnded = () => ben.rows(board.boardId, async (rows) => (await rows.get('boards'))?.ended !== undefined);
  await people.until(async () => !(await hasEnded()));
  const again = await ben.serve(board.boardId);
  await again.addCard('Back');
  await people.until(again.hasSent);
  expect(again.cards()).toContain('From Ben');
  expect([...board.statuses].filter(Boolean)).toEqual([]);
});

test('an earlier approval does not let a removed member in again', async () => {
  const people = createPeople();
  const board = await startBoard(people);
  const ben = await people.addPerson();
  await start(ben).ask(await board.link());
  const request = await board.request();
  ben.kill();
  await board.approvals().approve(request);
  await people.until(async () => (await board.record()).members.length === 2);
  await board.changeKey({ kind: 'remove', people: [ben.pubkey] });
  await board.changeKey({ kind: 'replace-link' });

  const later = start(ben);
  await people.until(async () => (await later.status()) === 'declined');
  expect((await board.record()).members.map(({ p }) => p)).toEqual([board.ann.pubkey]);
});

test.each(['before', 'after'])(
  'a new computer of the keeper knows whom the key removed: list saved %s',
  async (when) => {
    const people = createPeople();
    const board = await startBoard(people);
    const ben = await people.addPerson();
    await start(ben).ask(await board.link());
    const request = await board.request();
    ben.kill();
    await board.approvals().approve(request);
    await people.until(async () => (await board.record()).members.length === 2);
    const before = await board.entry();
    await board.changeKey({ kind: 'remove', people: [ben.pubkey] });
    const saved = when === 'before' ? before : await board.entry();

    const second = await people.addPerson(board.ann);
    // the first computer still writes the picture of the board with which it can begin
    await people.until(async () => {
      const isHere = await second.rows(board.boardId, (rows) => rows.get('boards'));
      if (isHere) return true;
      const restored = second.run((attempt, given) =>
        restoreBoard(attempt, saved, { ...given, manifestId: 'ab'.repeat(32), isKeeping: true }),
      );
      return (await restored.catch(() => null))?.status === 'restored';
    });
    await board.close();
    const there = await second.serve(board.boardId);
    const later = start(ben);
    await later.ask(await board.link());
    await people.until(async () => (await later.status()) === 'declined');
    expect(await there.served?.kept?.approvals.waiting()).toEqual([]);
    expect((await readUnsavedEntry(there.session, second.pubkey))?.removalEvidence?.removed).toEqual([ben.pubkey]);
  },
);

test('askers read that their link has ended when a board goes back to a link for all', async () => {
  const people = createPeople();
  const board = await startBoard(people);
  const [clara, dora] = [await people.addPerson(), await people.addPerson()];
  const asking = start(clara);
  const before = await board.link();
  await asking.ask(before);
  await board.request();
  await people.settled(board.approvals().useJoinLink());
  await people.until(async () => (await asking.status()) === 'ended');
  expect(await board.waiting()).toEqual([]);
  expect(await board.link()).not.toBe(before);
  const link = await board.link();
  // the keeper's device may still be at the picture of the board with which newcomers begin
  await people.until(async () => (await dora.join(link)).status === 'joined');
});

test('after a change of key, newcomers wait three minutes at most for a picture of the board', async () => {
  const people = createPeople();
  const board = await startBoard(people);
  await people.settled(board.approvals().useJoinLink());
  await people.until(async () => (await board.record()).mode === 'link');
  await people.clock.pass(HOUR_MS);
  await board.changeKey({ kind: 'replace-link' });
  const changedAt = people.clock.steadyMs();
  const eve = await people.addPerson();
  const next = await board.link();
  await people.until(async () => (await eve.join(next).catch(() => null))?.status === 'joined');
  expect(people.clock.steadyMs() - changedAt).toBeLessThan(180_000);
});
