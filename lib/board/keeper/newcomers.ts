import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { Filter, NostrEvent } from '../../nostr/event.ts';
import { deriveInvitationId, KINDS, parseEpochInvitationLink } from '../../session/kit.ts';
import type { BoardRelays, BoardSession, BoardTurn } from '../ports.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import type { RelayPace } from '../relays/budget.ts';
import { deliver } from '../relays/deliver.ts';
import { boardRoomId } from '../store/installed-epochs.ts';
import type { StoreName } from '../store/schema.ts';
import type { Duty, DutyResult } from '../upkeep/duties.ts';
import { checkpointOf, signLinkEvent } from './link-event.ts';
import { readMove, relaysLeft } from './move-journal.ts';

type NewcomersNeeds = {
  readonly session: BoardSession;
  readonly clock: Clock;
  readonly pace: RelayPace;
  /** Opens relays. The caller closes them. */
  openRelays(addresses: readonly string[]): BoardRelays;
};

/** The events that lead a person onto the board who has only its link, or only their saved list. */
type Way = {
  readonly relays: readonly string[];
  /** Relays on which the board lay before: older links name them. */
  readonly left: readonly string[];
  readonly filters: readonly Filter[];
  /** What this device has of it. */
  readonly known: readonly NostrEvent[];
  signWelcome(): NostrEvent;
};

const STORES = ['boards', 'device', 'epochs', 'keeper', 'records'] as const satisfies readonly StoreName[];

/** How long members who were away can learn that their link or key has ended. */
const TOLD_SECONDS = 90 * 24 * 60 * 60;
const DAY_MS = 24 * 60 * 60 * 1000;
const AWAY_AGAIN_MS = 600_000;

/**
 * Looks each day whether relays still have the events that newcomers need, and gives them back. Relays clean up, or were away when
 * something was sent, and on a quiet board the first sign would be a link that opens nothing.
 */
export const createNewcomersDuty = ({ session, clock, pace, openRelays }: NewcomersNeeds): Duty => ({
  name: 'newcomers',
  needs: ['online'],
  lane: 'relays',
  async run(signal): Promise<DutyResult> {
    const way = await session.turn(STORES, (turn) => readWay(turn, clock));
    if (!way) return { again: DAY_MS };
    const relays = openRelays([...new Set([...way.relays, ...way.left])]);
    return giveBack(way, { relays, clock, pace, signal }).finally(relays.close);
  },
});

async function giveBack(way: Way, sending: Parameters<typeof deliver>[3] & { readonly relays: BoardRelays }) {
  const events = new Map(way.known.map((event) => [event.id, event]));
  const holders = new Map<string, string[]>();
  const take = (event: NostrEvent, relay = '') => {
    events.set(event.id, event);
    holders.set(event.id, [...(holders.get(event.id) ?? []), relay]);
  };
  const { eosed } = await sending.relays.stored(way.filters, take, sending.signal);
  const hasWelcome = [...events.values()].some(({ kind }) => kind === KINDS.GROUP_INVITATION);
  // a relay that is away may have it, and may have closed down for good
  if (!hasWelcome && eosed.length > 0) {
    const welcome = way.signWelcome();
    events.set(welcome.id, welcome);
  }

  const parcels = [...events.keys()].map((key) => ({ key, returnedBy: holders.get(key) ?? [], canWait: true }));
  let hasFailed = !way.relays.every((relay) => eosed.includes(relay));
  const owner = {
    authorise: async (key: string) => ({ event: events.get(key) as NostrEvent }),
    async record(_key: string, _relay: string, { status }: { readonly status: string }) {
      hasFailed ||= status === 'unavailable';
    },
  };
  await deliver(parcels, eosed, owner, sending);
  return { again: hasFailed ? AWAY_AGAIN_MS : DAY_MS };
}

async function readWay({ rows, counters }: BoardTurn, clock: Clock): Promise<Way | null> {
  const now = nowSeconds(clock);
  const [board, keeper, epochs] = [await rows.get('boards'), await rows.get('keeper'), await rows.all('epochs')];
  const epoch = epochs.at(-1);
  const records = epoch && (await rows.get('records', epoch.epoch));
  const body = records && readCurrentRecord(records, epoch)?.body;
  const { receiverAnchor: anchor, stash } = board ?? {};
  if (!keeper || !body || !anchor || stash?.epoch !== epoch?.epoch || !stash) return null;
  const { authority } = anchor;
  const { invitation } = parseEpochInvitationLink(body.invite);
  const { winnerId } = epoch;
  const held = records.held.map(({ event }) => event);
  const since = Math.max(0, now - TOLD_SECONDS);
  const move = await readMove(rows, counters.boardId);
  return {
    relays: body.relays,
    left: move ? relaysLeft(move, clock).map(({ relay }) => relay) : [],
    filters: [
      { kinds: [KINDS.GROUP_INVITATION], authors: [authority], '#d': [deriveInvitationId(invitation)] },
      { kinds: [KINDS.INVITATION_RETIREMENT, KINDS.ROOM_REKEY], authors: [authority], since },
      { ids: [...held.map(({ id }) => id), ...(winnerId ? [winnerId] : [])] },
    ],
    known: held,
    signWelcome: () =>
      signLinkEvent({
        body,
        authoritySecretKey: keeper.authoritySecretKey,
        roomId: boardRoomId(anchor, epochs),
        current: { epoch: epoch.epoch, secret: stash.secret },
        checkpoint: checkpointOf(epoch),
        at: now,
      }),
  };
}
