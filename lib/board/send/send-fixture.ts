import { onTestFinished } from 'vitest';
import * as Y from 'yjs';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import type { BoardRelays, BoardSession, Publication } from '../ports.ts';
import type { BoardFeed, ClockSample } from '../receive/feed-types.ts';
import { createRelayPace } from '../relays/budget.ts';
import { createMemberDevice, NO_OTHER_EPOCHS, settleDisk } from '../session/session-fixture.ts';
import { checkBoardEvent } from '../wire/check-event.ts';
import { BOARD } from '../wire/wire-fixture.ts';
import { type EditSenderNeeds, type SenderStatus, startBoardEditSender } from './edit-sender.ts';

export const [A, B, C] = ['wss://a.example/', 'wss://b.example/', 'wss://c.example/'] as const;

/** A relay that does what the test wants. */
export type PlayedRelay = {
  readonly held: Map<string, NostrEvent>;
  /** Each event that was sent to it, as often as it was. */
  readonly offered: NostrEvent[];
  /** Whether its line is open. */
  isHeard: boolean;
  answer(event: NostrEvent): Publication['status'] | 'refuses the date' | 'hangs' | 'swallows' | 'loses the answer';
};

const HANGS_MS = 15_000;

/** Ann's device on a board with these relays, and the sender on it. */
export async function createSending(
  addresses: readonly string[] = [A],
  { personByte = 1, deviceByte = 2, servers = [] as readonly string[] } = {},
) {
  const clock = createFakeClock(undefined, settleDisk);
  const device = await createMemberDevice(personByte, deviceByte, { relays: addresses, servers }, clock);
  const { database, member } = device;
  const statuses: SenderStatus[] = [];
  const samples: ClockSample[] = [];
  const relays = new Map(
    addresses.map((address) => [
      address,
      { held: new Map(), offered: [], isHeard: true, answer: () => 'returned' } as PlayedRelay,
    ]),
  );
  const relay = (address: string = A) => relays.get(address) as PlayedRelay;
  const hang = () => new Promise<void>((resolve) => void clock.later(resolve, HANGS_MS));

  const lines: Pick<BoardRelays, 'publish' | 'storedAt'> = {
    async publish(address, event) {
      const to = relay(address);
      const answer = to.isHeard ? to.answer(event) : 'hangs';
      if (answer !== 'hangs') to.offered.push(event);
      if (answer === 'returned' || answer === 'loses the answer') to.held.set(event.id, event);
      if (answer === 'hangs') await hang();
      if (answer === 'refused') return { status: answer, retryable: false, reason: 'blocked: not here' };
      if (answer === 'refuses the date') {
        return { status: 'refused', retryable: true, reason: 'invalid: created_at too far off' };
      }
      return { status: answer === 'returned' ? answer : 'unavailable' };
    },
    storedAt: (address) => async (filters, onEvent) => {
      const { held, isHeard } = relay(address);
      if (!isHeard) await hang();
      const asked = isHeard ? (filters.flatMap(({ ids }) => ids ?? []) as string[]) : [];
      for (const id of asked) if (held.has(id)) onEvent(held.get(id) as NostrEvent, address);
      const [eosed, unavailable] = isHeard ? [[address], []] : [[], [address]];
      return { queried: [address], eosed, unavailable };
    },
  };
  const feed: BoardFeed = {
    isCaughtUp: (address) => relay(address).isHeard,
    async catchUp() {
      if ([...relays.values()].some(({ isHeard }) => !isHeard)) await hang();
      return addresses.filter((address) => relay(address).isHeard);
    },
    clockSamples: () => samples,
  };

  function start(session: BoardSession, changed: Partial<EditSenderNeeds> = {}) {
    const sender = startBoardEditSender({
      session,
      database,
      clock,
      relays: lines,
      feed,
      epochs: NO_OTHER_EPOCHS,
      pace: createRelayPace(clock),
      person: { pubkey: member.person, current: () => true, signal: session.signal, signer: {} as never },
      isOnline: () => true,
      recoverOwnClock: async () => 'not here',
      onStatus: (status) => void statuses.push(status),
      ...changed,
    });
    onTestFinished(() => sender.close());
    return sender;
  }

  /** Lets time pass until it is so. */
  async function until(isSo: () => boolean | Promise<boolean>, mostMs = 60_000, stepMs = 50): Promise<void> {
    for (let passed = 0; !(await isSo()); passed += stepMs) {
      if (passed >= mostMs) throw new Error(`Not in ${mostMs} ms; the sender says ${JSON.stringify(statuses.at(-1))}`);
      await clock.pass(stepMs);
    }
  }

  return {
    ...device,
    lines,
    relay,
    samples,
    statuses,
    start,
    until,
    /** Nothing waits to be sent. */
    isAllSent: async () => (await device.rows((rows) => rows.outbox.all())).length === 0,
    /** The columns that a member finds on the board who reads this relay alone. */
    columnsOn(address: string = A): readonly string[] {
      const doc = new Y.Doc();
      for (const event of relay(address).held.values()) {
        const { epoch, scope } = member;
        const expected = {
          kind: BOARD_UPDATE_KIND,
          boardId: BOARD,
          epoch,
          scope,
          now: Number.MAX_SAFE_INTEGER,
        } as const;
        const checked = checkBoardEvent(event, expected);
        if (checked.status !== 'accepted' || checked.type !== 'u') throw new Error('Nobody takes this event.');
        Y.applyUpdate(doc, checked.payload.yBytes);
      }
      return [...doc.getMap('columns').values()].map((column) => (column as Y.Map<string>).get('name') ?? '').sort();
    },
  };
}

export const addColumn = (session: BoardSession, name: string) => session.dispatch({ type: 'addColumn', name });
