/*
 * Runs whole programs of two people against relays on a fake clock, to see that letters still
 * arrive when the directory no longer has the lists that say where each person reads. A person can
 * start several times or in several windows, and what was learnt before passes from one run to the
 * next through the records on their disk. Tests change the directory between the runs by losing or
 * taking events, then compare what was read, signed or copied.
 */
import { expect, test, vi } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { every, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { copiesFilter } from '../../../../lib/nostr/event-copies.ts';
import { INBOX_RELAYS_KIND, inboxRelayListTemplate } from '../../../../lib/nostr/inbox-relays.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createLocalSignerFromNsec } from '../../../../obrin-login/src/local-signer.ts';
import { createFakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { createRelayOnClock } from '../../../../testing/relay-on-clock.ts';
import { ScriptedSocket } from '../../../../testing/scripted-socket.ts';
import { type Account, createAccountContext } from '../../account/account-context.ts';
import type { ActingPerson } from '../../account/acting-person.ts';
import { createAccountMemory } from '../../account/remembered-account.ts';
import type { Page } from '../../open/page.ts';
import { deviceInMemory, personInMemory } from '../../records/records-fixture.ts';
import { RelayConnections } from '../../relays/relay-connections.ts';
import type { KnownPeople } from '../known-people.ts';
import { connectComposer } from '../write/connect-composer.ts';
import { connectInbox } from './connect-inbox.ts';
import { createMemoryRecords } from './inbox-fixture.ts';

const DAY: Seconds = 86_400;
const DIRECTORY = 'wss://directory.example/';
const DEAD = 'wss://dead.example/';

/** People whose programs ask two relays where the others read. One of them never answers. */
function createWorld() {
  const clock = createFakeClock(undefined, settleQuickly);
  const relays = new Map<string, ReturnType<typeof createRelayOnClock>>();
  // Makes a relay when its address is first asked for and gives the same one afterwards, so that a
  // letter sent by one person is there for the other.
  function relayAt(url: string) {
    const relay = relays.get(url) ?? createRelayOnClock(clock);
    relays.set(url, relay);
    return relay;
  }

  /** A person and their computer. What it keeps stays when the program ends. */
  function createPerson(name: string, byte: number) {
    const secretKey = new Uint8Array(32).fill(byte);
    const local = createLocalSignerFromNsec(toHex(secretKey));
    // Lies outside of start, unlike the device and person records, which are made anew for each
    // program. What a later run or a second window knows of earlier lists comes from here.
    const disk = new Map<string, ReturnType<typeof createMemoryRecords>>();
    function recordsOf(account: string, kind: string) {
      const records = disk.get(account + kind) ?? createMemoryRecords();
      disk.set(account + kind, records);
      return records;
    }

    async function start() {
      const device = deviceInMemory();
      const account = createAccountContext(createAccountMemory(device, createMemoryStore()));
      // Wrapped so that a test can see whether the program asked for a signature.
      const signer = { ...local, signEvent: vi.fn(local.signEvent) };
      await account.replace({ pubkey: local.pubkey, method: 'nsec', signer } as unknown as Account);
      const listens = { addEventListener() {} };
      const page = {
        window: { ...listens, document: { ...listens, visibilityState: 'visible' }, navigator: { onLine: true } },
        clock,
        random: () => 0.5,
        network: { nostr: true, listen() {} },
        // Runs the work at once: two windows do not wait for each other here.
        lock: (_name: string, work: () => unknown) => work(),
        lockIfFree: (_name: string, work: () => unknown) => work(),
        relays: new RelayConnections(device, [DIRECTORY, DEAD], {
          clock,
          random: () => 0.5,
          openSocket: (url) => (url === DEAD ? new ScriptedSocket(url) : relayAt(url).openSocket(url)),
        }),
        profileRelays: [],
        largeRecords: { of: recordsOf },
      } as unknown as Page;
      const current = { records: personInMemory(), signerRestored: Promise.resolve() };
      const people = { account, current } as unknown as ActingPerson;
      const known = { current: null, isContact: () => true, isBlocked: () => false, onChange() {} };
      const inbox = connectInbox(page, people, known as unknown as KnownPeople, async () => 'later');
      const composer = connectComposer(page, people, {
        directory: inbox.directory,
        isPublicRelay: inbox.isPublicRelay,
        isBlocked: known.isBlocked,
        records: page.largeRecords,
        inbox: () => inbox.current,
      });
      await clock.pass(20_000);
      return {
        signer,
        /** What the person is told about their inbox. */
        status: () => inbox.current?.status?.text,
        reads: () => inbox.current?.threads.flatMap(({ messages }) => messages.map(({ text }) => text)),
        async writes(to: { readonly pubkey: string }, text: string) {
          composer.current?.send(to.pubkey, text);
          await clock.pass(20_000);
          expect(composer.current?.writtenTo(to.pubkey).at(-1)).toMatchObject({ text, phase: 'sent', status: '' });
        },
        end: () => account.signOut(),
      };
    }
    return {
      pubkey: local.pubkey,
      start,
      /** Says where the person reads, as another program of theirs might. */
      publishList(relay = `wss://${name}.example/`, at = nowSeconds(clock)) {
        // Signed with the bare key and put straight into the relay, so it does not count as a
        // request to the signer.
        relayAt(DIRECTORY).take(signEvent(inboxRelayListTemplate([relay], at), secretKey));
      },
    };
  }
  return { clock, directory: relayAt(DIRECTORY), ann: createPerson('ann', 1), ben: createPerson('ben', 2) };
}

test.each([
  ['have lost the lists', false],
  ['delete the lists for their age', true],
])(
  'a first letter and its answer arrive when relays %s, and no signer is asked for a new list',
  async (_, goesByAge) => {
    const { clock, directory, ann, ben } = createWorld();
    // A first run while the lists are still there puts them on each disk.
    for (const person of [ann, ben]) {
      person.publishList();
      await (await person.start()).end();
    }
    // Longer than the 30 days after which the relay deletes in the second case.
    await clock.sleep(40 * DAY * 1000);
    directory.lose(({ kind }) => kind === INBOX_RELAYS_KIND);
    if (goesByAge) {
      // A list that is given back keeps its date of 40 days ago and is gone again within a second.
      // A copy signed with today's date stays.
      every(clock, 1000, () => directory.lose(({ created_at }) => created_at < nowSeconds(clock) - 30 * DAY));
    }

    const [hers, his] = [await ann.start(), await ben.start()];
    expect([hers.status(), his.status()]).toEqual([undefined, undefined]);
    // Looked at before any letter is written, because sending may need the signer.
    expect(hers.signer.signEvent).not.toHaveBeenCalled();
    await his.writes(ann, 'Hello Ann');
    await hers.writes(ben, 'Hello Ben');
    expect([hers.reads(), his.reads()]).toEqual([
      ['Hello Ann', 'Hello Ben'],
      ['Hello Ann', 'Hello Ben'],
    ]);
  },
);

test.each([
  ['none', null],
  ['an older one', 'wss://old.example/'],
])(
  'a letter reaches a friend whose computer is off, though relays have lost her list and give %s',
  async (_, older) => {
    const { clock, directory, ann, ben } = createWorld();
    for (const person of [ann, ben]) person.publishList();
    const first = await ben.start();
    await first.writes(ann, 'Hello');
    await first.end();
    directory.lose(({ pubkey }) => pubkey === ann.pubkey);
    // Older than the list on Ben's disk, which has to win.
    if (older) ann.publishList(older, nowSeconds(clock) - DAY);

    await (await ben.start()).writes(ann, 'Are you there?');
    // Ann's computer has not run yet and knows no list, so she needs one to find where her letters
    // lie.
    ann.publishList();
    expect((await ann.start()).reads()).toEqual(['Hello', 'Are you there?']);
  },
);

test('a letter goes where a friend reads now, also from a window that has only seen her older list', async () => {
  const { clock, directory, ann, ben } = createWorld();
  ann.publishList('wss://old.example/');
  ben.publishList();
  // Both windows share one disk, but each has its own memory.
  const [first, second] = [await ben.start(), await ben.start()];
  await first.writes(ann, 'Hello');
  await clock.sleep(DAY * 1000);
  ann.publishList('wss://new.example/');
  await second.writes(ann, 'How is it there?');
  directory.lose(({ pubkey }) => pubkey === ann.pubkey);
  // Dated after the first list, yet almost a day before the new one, so a window that went by the
  // relays alone would be led back to the old relay.
  ann.publishList('wss://old.example/', nowSeconds(clock) - DAY);
  await clock.sleep(DAY * 1000);
  await first.writes(ann, 'Are you there?');

  await first.end();
  await (await ben.start()).writes(ann, 'See you');
  ann.publishList('wss://new.example/');
  // The first letter went to the old relay, where Ann no longer reads. The other three reached the
  // new one.
  expect((await ann.start()).reads()).toEqual(['How is it there?', 'Are you there?', 'See you']);
});

test('the copy of a list is made anew after a week, however often the program starts', async () => {
  const { clock, directory, ann } = createWorld();
  const begin = nowSeconds(clock);
  const { kinds = [] } = copiesFilter({ account: ann.pubkey, subject: 'inbox' });
  ann.publishList();
  const copiedOn: (readonly number[])[] = [];
  // Starts come three days apart, so the list is 0, 3, 6 and then 9 days old: the fourth start is
  // the first beyond a week.
  for (let day = 0; day < 21; day += 3) {
    await (await ann.start()).end();
    copiedOn.push(
      directory.find([{ kinds: [...kinds] }]).map(({ created_at }) => Math.floor((created_at - begin) / DAY)),
    );
    await clock.sleep(3 * DAY * 1000);
  }
  // The next copy falls on day 18, as days 12 and 15 are 3 and 6 days after the last. It stands
  // alone there because the same kept key signed both and the relay holds the newer one; a fresh
  // key would leave 9 beside 18.
  expect(copiedOn).toEqual([[], [], [], [9], [9], [9], [18]]);
});
