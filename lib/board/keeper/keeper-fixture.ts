import { onTestFinished } from 'vitest';
import type { NostrEvent } from '../../nostr/event.ts';
import { matchesAny } from '../../nostr/filter.ts';
import type { InSlices } from '../../nostr/slices.ts';
import { deriveEpoch } from '../../session/kit.ts';
import { createEpochWatch } from '../epochs/epoch-watch.ts';
import type { BoardRelays, BoardSession, Publication } from '../ports.ts';
import type { BoardFeed } from '../receive/feed-types.ts';
import { receiveUpdateEvent } from '../receive/receive.ts';
import { createRelayPace } from '../relays/budget.ts';
import { createKnownKeys } from '../relays/known-board.ts';
import { createMemberDevice } from '../session/session-fixture.ts';
import type { BoardRow } from '../store/board-rows.ts';
import { BOARD, countingBytes, NOW } from '../wire/wire-fixture.ts';
import { prepareBoardInvitation } from './invitation.ts';
import type { PublishNeeds } from './publish.ts';

export const [A, B] = ['wss://a.example/', 'wss://b.example/'] as const;

type Hearing = Parameters<BoardRelays['live']>[1];

type PlayedRelay = {
  readonly held: Map<string, NostrEvent>;
  answer(event: NostrEvent): Publication['status'];
};

/** Two relays that do what the test wants. */
function createRelays() {
  const relays = new Map<string, PlayedRelay>(
    [A, B].map((address) => [address, { held: new Map(), answer: () => 'returned' }]),
  );
  const relay = (address: string) => relays.get(address) as PlayedRelay;
  const offered: { readonly relay: string; readonly event: NostrEvent }[] = [];
  const lines = new Set<Hearing>();
  const stored =
    (asked: readonly string[]): BoardRelays['stored'] =>
    async (filters, onEvent) => {
      for (const address of asked) {
        for (const event of relay(address).held.values()) if (matchesAny(filters, event)) onEvent(event, address);
      }
      return { queried: asked, eosed: asked, unavailable: [] };
    };
  const ports: BoardRelays = {
    stored: stored([A, B]),
    storedSoon: stored([A, B]),
    storedAt: (address) => stored([address]),
    live(_filters, hear) {
      lines.add(hear);
      for (const address of [A, B]) hear.line(address, true);
      return () => void lines.delete(hear);
    },
    async publish(address, event) {
      const status = relay(address).answer(event);
      offered.push({ relay: address, event });
      if (status === 'returned') relay(address).held.set(event.id, event);
      return status === 'refused' ? { status, retryable: false, reason: 'blocked: not here' } : { status };
    },
    send() {},
    close() {},
  };
  const say = (event: NostrEvent) => {
    for (const line of lines) line.event(event, B);
  };
  return { relay, offered, ports, say };
}

/** Ann keeps a board, on this device. */
export async function createKeeperDevice() {
  const authoritySecretKey = new Uint8Array(32).fill(3);
  const secret = countingBytes(0);
  const { link: invite } = prepareBoardInvitation({
    authoritySecretKey,
    roomId: deriveEpoch({ epoch: 0, secret }).id,
    boardId: BOARD,
    created: NOW,
    checkpoint: null,
    current: { epoch: 0, secret },
    base: 'https://quendle.example/j/',
    relays: [A, B],
    at: NOW,
  });
  const device = await createMemberDevice(1, 2, { relays: [A, B], invite });
  const { member, clock, rows } = device;
  await rows(async (all) => {
    const {
      joinPhase: _phase,
      joinedPerson,
      joinedDevice,
      joinProof: _proof,
      ...board
    } = (await all.get('boards')) as BoardRow;
    await all.put('boards', {
      ...board,
      creationPhase: 'ready',
      creator: joinedPerson,
      device: joinedDevice,
    } as BoardRow);
    await all.put('keeper', { boardId: BOARD, authoritySecretKey, epochZeroSecret: secret });
  });
  await clock.pass(60_000);
  const { relay, offered, ports, say } = createRelays();

  /** The program, until the lid closes. */
  async function open() {
    const session: BoardSession = await device.open();
    onTestFinished(() => session.close());
    const person = { ...session, pubkey: member.person, signer: {} as never };
    const feed: BoardFeed = { isCaughtUp: () => true, catchUp: async () => [A, B], clockSamples: () => [] };
    const needs: PublishNeeds & { readonly inSlices: InSlices } = {
      session,
      clock,
      feed,
      person,
      epochs: createEpochWatch({ session, clock, relays: ports, person: member.person }),
      relays: ports,
      pace: createRelayPace(clock),
      keys: createKnownKeys(BOARD),
      inSlices: (work) => work(),
      isOnline: () => true,
    };
    const receive = (event: NostrEvent, epoch = 0) =>
      receiveUpdateEvent({ session, clock }, event, { epoch, relay: A, isVerified: true });

    /** Lets time pass until the work has ended. */
    async function run<T>(work: Promise<T>): Promise<T> {
      let isOver = false;
      const running = work.finally(() => {
        isOver = true;
      });
      running.catch(() => {});
      for (let passed = 0; !isOver && passed < 1_000; passed++) await clock.pass(100);
      return running;
    }
    return { session, needs, receive, run, say };
  }

  return { ...device, relay, offered, open, ports };
}
