import { expect, vi } from 'vitest';
import { toHex } from '../../../lib/crypto/bytes.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { nodeWithRoom } from '../../../lib/home-node/home-node-fixture.ts';
import { RelayPool } from '../../../lib/nostr/relay-pool.ts';
import { localIdentity } from '../../../lib/room/credentials/local-identity.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { passWhile } from '../../../testing/fake-clock.ts';
import { createRelayOnClock } from '../../../testing/relay-on-clock.ts';
import type { Account } from '../account/account-context.ts';
import { answerAtNode } from '../joining/letting-in/answer-at-node.ts';
import { createKnocks, type KnockAnswer } from '../joining/letting-in/knocks.ts';
import { keysToEndRoom } from '../joining/link/link-rights.ts';
import { nobodyBlocked, openWindow } from '../joining/ways-in-fixture.ts';
import { noteAccountHeard } from '../records/account-heard.ts';
import { saveNodePairing } from '../records/node-pairing.ts';
import { listRoomRecords } from '../records/saved-room.ts';
import { rememberRoom } from '../records/saved-rooms.ts';
import type { RoomEnd } from '../room/endings/room-ended.ts';
import { watchSavedRoom } from '../rooms/list/watch-saved-room.ts';
import { createAccountKeys } from '../rooms/of-account/account-keys.ts';
import { startNodeRoomKeepers } from './background-keepers.ts';
import { followMove, type RoomMove } from './move/move-room.ts';

const PUBLIC_RELAY = 'wss://relay.example/';

/** Ann owns a node, on a clock of the test. The public relay should hear of no room that was made there. */
export async function worldWithNode() {
  const world = await nodeWithRoom();
  const { clock, needs, relay, node, pairing } = world;
  const publicRelay = createRelayOnClock(clock);
  /** Changes what the relay of the node says to anybody. */
  const line: { alter?: (frame: string) => string } = {};
  const wayToNode = {
    load: needs.load,
    openSocket(url: string) {
      const socket = relay.openSocket(url);
      const sayText = socket.sayText.bind(socket);
      socket.sayText = (frame) => sayText(line.alter?.(String(frame)) ?? frame);
      return socket;
    },
  };

  const passUntil = (work: Promise<unknown>) => passWhile(clock, work);

  /** The computer of a person who has signed in. It goes on with what `device` keeps. */
  async function computer(byte: number, device = createMemoryStore()) {
    const signer = localIdentity(new Uint8Array(32).fill(byte));
    const openSocket = publicRelay.openSocket as (url: string) => never;
    let ahead = 0;
    const own = { ...clock, nowMs: () => clock.nowMs() + ahead * 1000 };
    const relay = { connect: () => new RelayPool([PUBLIC_RELAY], { clock: own, openSocket, random: () => 0.5 }) };
    const blockedPeople = new Set<string>();
    const blocked = { ...nobodyBlocked, has: (pubkey: string) => blockedPeople.has(pubkey) };
    const window = openWindow({ clock: own, relay }, { device, persona: signer.pubkey, node: wayToNode, blocked });
    const { person, page, stage, records, ways, said } = window;
    await person.account.replace({ pubkey: signer.pubkey, method: 'nsec', signer } as unknown as Account);
    if (signer.pubkey === pairing.owner) saveNodePairing(records, pairing);
    let endWatches: (() => void)[] = [];
    const ended: RoomEnd[] = [];
    /** Who knocks at rooms that are not open. */
    const waiting: (string | null)[] = [];
    const knocks = createKnocks({ clock: own, onChange() {} });
    const call = { isOn: false };
    let move: RoomMove | null = null;
    stage.onEntered(() => {
      const room = window.room();
      answerAtNode(room, { blocked, knocks, ask: knocks.ask });
      move = followMove(room, {
        authoritySk: () => keysToEndRoom(room)?.authoritySk ?? null,
        isOnCall: () => call.isOn,
        reopen(next, text) {
          ways.open(next, room.title, true);
          said.push(text);
        },
      });
    });

    async function settles(): Promise<void> {
      do {
        await passUntil(vi.dynamicImportSettled());
        await clock.pass(20_000);
        // what is imported then may import more
      } while (stage.shown?.phase.at === 'opening');
    }

    const texts = () =>
      window
        .room()
        .session.chat.messages()
        .map(({ text }) => text);
    return {
      ...window,
      pubkey: signer.pubkey,
      knocks,
      texts,
      ended,
      waiting,
      phase: () => stage.shown?.phase,
      /** By so many seconds this computer's clock differs from the right time from now on. */
      setsClock(seconds: number): void {
        ahead = seconds;
      },
      /** Whether the room on screen lives on the node. */
      isOnNode: () => stage.shown?.phase.at === 'joined' && Boolean(stage.shown.access?.node),
      /** Gives the link to a room on the public relay, which lets everybody in. */
      async makesRelayRoom(name: string): Promise<string> {
        await passUntil(ways.start({ name, asks: false, lifetime: null }, new AbortController().signal));
        await clock.pass(3000);
        return stage.shown?.link ?? '';
      },
      async comesBy(link: string): Promise<void> {
        ways.open(link, 'Garden', true);
        await passUntil(vi.dynamicImportSettled());
        await clock.pass(5000);
      },
      get move() {
        return move;
      },
      /** To the person's node. */
      async movesRoom(): Promise<void> {
        move?.choice?.start();
        await settles();
      },
      settles,
      isOnCall(isOn: boolean): void {
        call.isOn = isOn;
        move?.callChanged();
      },
      async makesRoom(name: string, lifetime: number | null = null): Promise<string> {
        const making = ways.startOnNode({ name, asks: true, lifetime }, new AbortController().signal, (text) =>
          said.push(text),
        );
        await passUntil(making);
        await clock.pass(5000);
        return stage.shown?.link ?? '';
      },
      /** By a link that is new here. */
      async asks(link: string): Promise<void> {
        ways.open(link);
        await passUntil(vi.dynamicImportSettled());
        await clock.pass(500);
        const { phase } = stage.shown ?? {};
        if (phase?.at === 'asking') phase.request.ask('Somebody');
        await clock.pass(3000);
      },
      /** About whoever knocked first. */
      async answers(answer: KnockAnswer): Promise<void> {
        const [card] = knocks.cards;
        if (!card) throw new Error('Nobody knocks.');
        knocks.answer(card.guest.id, answer);
        // the ledger lies in a database, which takes its own time
        await passUntil(expect.poll(() => knocks.cards).not.toContain(card));
        await clock.pass(5000);
      },
      async removes(participant: string): Promise<void> {
        const { session } = window.room();
        await passUntil(session.rekey({ removed: [participant], by: session.participant }));
        await clock.pass(10_000);
      },
      /** For this person alone: the room goes on with them. */
      blocks: (participant: string) => void blockedPeople.add(participant),
      async says(text: string): Promise<void> {
        await passUntil(window.room().session.chat.send(text));
        await clock.pass(1000);
      },
      /** No room is on screen. What this device keeps is watched over, as the list of rooms does it. */
      async looksAway(): Promise<void> {
        stage.show(null);
        noteAccountHeard(records, signer.pubkey, nowSeconds(own));
        await clock.pass(1000);
        endWatches = listRoomRecords(records).flatMap((room) => {
          const watched = watchSavedRoom(room, person, page, {
            participant: () => signer.pubkey,
            changed() {},
            resaved() {},
            ended: (end) => void ended.push(end),
            knocked({ name }) {
              waiting.push(name);
              return () => void waiting.splice(waiting.indexOf(name), 1);
            },
          });
          return watched ? [watched.close] : [];
        });
        await clock.pass(5000);
      },
      async turnsOff(): Promise<void> {
        for (const end of endWatches) end();
        endWatches = [];
        stage.show(null);
        await clock.pass(5000);
      },
      /** The account's other devices have told this one of everything. */
      hearsAccount: () => noteAccountHeard(records, signer.pubkey, nowSeconds(own)),
      async comesBack({ hearsAccount = true } = {}): Promise<void> {
        if (hearsAccount) noteAccountHeard(records, signer.pubkey, nowSeconds(own));
        for (const end of endWatches) end();
        endWatches = [];
        ways.open(listRoomRecords(records)[0]?.link ?? '');
        await passUntil(vi.dynamicImportSettled());
        await clock.pass(5000);
        const { shown } = stage;
        if (shown?.phase.at === 'door') void ways.join(shown, { byNameAlone: false });
        await clock.pass(5000);
      },
    };
  }
  /** The node has an old disk again, on which no room stands yet. */
  const forgetsRooms = () => (node.rooms as Map<string, unknown>).clear();
  return { ...world, line, forgetsRooms, publicRelay, computer, passUntil };
}

/** Ann keeps a room on a public relay, and has a node. */
export async function roomOnRelay() {
  const world = await worldWithNode();
  const ann = await world.computer(2);
  const link = await ann.makesRelayRoom('Garden');
  const join = async (byte: number) => {
    const person = await world.computer(byte);
    await person.comesBy(link);
    return person;
  };
  return { ...world, ann, link, join };
}

type Computer = Awaited<ReturnType<typeof roomOnRelay>>['ann'];

/** As her account brings it to her other devices. */
export const ownerOf = (ann: Computer) => ({
  key: toHex(keysToEndRoom(ann.room())?.authoritySk ?? new Uint8Array()),
  members: [],
  removed: [],
});

type WorldOfAnn = Pick<Awaited<ReturnType<typeof roomOnRelay>>, 'computer' | 'ann' | 'clock'>;

/** Ann signs in there too: her account brings the room along. */
export async function signsInElsewhere({ computer, ann, clock }: WorldOfAnn) {
  const second = await computer(2);
  const [room] = listRoomRecords(ann.records);
  if (!room) throw new Error('Ann has no room.');
  const keysOn = ({ records }: Pick<typeof ann, 'records'>) =>
    createAccountKeys({ records, pubkey: ann.pubkey, clock });
  const known = keysOn(ann).join(room.roomId, room, { secret: null, owner: null });
  rememberRoom(second.records, { roomId: room.roomId, link: room.link, openedAt: room.openedAt });
  keysOn(second).join(room.roomId, room, known);
  return second;
}

/** And the room lets this computer in. */
export async function secondComputer(world: WorldOfAnn) {
  const second = await signsInElsewhere(world);
  const stop = startNodeRoomKeepers({
    records: second.records,
    requests: second.page.nodes.requests,
    owner: () => second.person.account.current?.signer ?? null,
    isListed: () => true,
    entered() {},
  });
  await world.clock.pass(3000);
  stop();
  return second;
}
