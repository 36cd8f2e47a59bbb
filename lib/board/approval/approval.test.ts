import { beforeEach, expect, test, vi } from 'vitest';
import { joinBoard } from '../join/join-board.ts';
import { createPeople } from '../join/people-fixture.ts';
import type { KeeperChange } from '../keeper/change.ts';
import { type KeeperIntent, requestKeeperChange } from '../keeper/intent.ts';
import { currentInviteLink } from '../people/invite-link.ts';
import { deliveryOf } from '../relays/delivery.ts';
import { readCurrentRecord } from '../session/installed-record.ts';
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
    approvals,
    async request() {
      await people.until(async () => (await approvals().waiting()).length > 0);
      return (await approvals().waiting())[0] as JoinRequest;
    },
    waiting: async () => (await approvals().waiting()).map(({ person }) => person),
    close: () => atAnns.session.close(),
    async open() {
      atAnns = await ann.serve(boardId);
    },
  };
}

/** The program of somebody who asks. */
function start(person: Person) {
  const needs = person.needs();
  const join = (...[attempt, boardId]: Parameters<Parameters<typeof startAsking>[0]['join']>) =>
    joinBoard(attempt, boardId, needs);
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

test('somebody who asks is let in, though the two are hardly ever there at the same time', async () => {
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

test('whoever was declined hears it, and can ask once more', async () => {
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

test('whoever was removed since is not let in again by what the keeper once said', async () => {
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

test('when a board goes back to a link for everybody, those who wait read that theirs has ended', async () => {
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
