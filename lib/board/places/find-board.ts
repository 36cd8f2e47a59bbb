import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { CHANGE_STORES, type InstalledChange, installRecordChange } from '../epochs/install-change.ts';
import { JOURNAL_STORES, noteObservations } from '../epochs/journal.ts';
import { isNewsOfKeeper, type KeeperStream, readKeeperStream } from '../epochs/keeper-stream.ts';
import { checkRelayAdmission, RelaySizeAdmissionError } from '../link/admission.ts';
import type { BoardPerson, BoardRelays, BoardSession } from '../ports.ts';
import { catchUpUpdates, readStreams } from '../receive/catch-up.ts';
import { drainReceiverInbox } from '../receive/drain.ts';
import { receiveUpdateEvent } from '../receive/receive.ts';
import { canonicalEndpoint } from '../record/endpoints.ts';

export type FollowNeeds = {
  readonly session: BoardSession;
  readonly person: Pick<BoardPerson, 'pubkey'>;
  readonly clock: Clock;
  readonly signal: AbortSignal;
  /** Opens relays. The caller closes them. */
  openRelays(addresses: readonly string[]): BoardRelays;
};

export type FoundBoard =
  | { readonly status: 'invalid-address' | 'unreachable' }
  /** The relay takes small messages only. */
  | { readonly status: 'admission' }
  /** `count` says how much the relay had of the board's keeper that was new. */
  | { readonly status: 'searched'; readonly count: number; readonly change: InstalledChange };

/** Goes on with the newest record that has come, and reads what relays still hold that the board has left by it. */
export async function followRecordChange(needs: FollowNeeds): Promise<InstalledChange> {
  const { session, person, clock, signal } = needs;
  const owner = { boardId: session.boardId, person: person.pubkey, device: session.device };
  const change = await session.turn(CHANGE_STORES, (turn) => installRecordChange(turn, owner, nowSeconds(clock)));
  if (change.status !== 'installed') return change;
  for (const relay of change.dropped) {
    signal.throwIfAborted();
    await readLastUpdates(needs, relay).catch((error) => {
      signal.throwIfAborted();
      console.warn('boards: a relay that the board has left gives nothing more:', error);
    });
  }
  await drainReceiverInbox(needs);
  return change;
}

/** Looks for a board on a relay that the person names, as when all known ones have closed down. */
export async function findBoardOnRelay(
  needs: FollowNeeds & { readonly fetch: typeof fetch },
  address: string,
): Promise<FoundBoard> {
  const { session, clock, signal, fetch } = needs;
  const relay = canonicalEndpoint(address, 'relay');
  if (!relay) return { status: 'invalid-address' };
  try {
    await checkRelayAdmission([relay], { fetch, clock, signal });
  } catch (error) {
    if (error instanceof RelaySizeAdmissionError) return { status: 'admission' };
    throw error;
  }
  const stream = await session.turn(JOURNAL_STORES, readKeeperStream);
  if (!stream) throw new Error('This board is on no relay');

  const { isReached, count } = await searchRelays(needs, [relay], stream);
  if (!isReached && count === 0) return { status: 'unreachable' };
  return { status: 'searched', count, change: await followRecordChange(needs) };
}

/** Writes down what relays have of the board's keeper that is new here. */
export async function searchRelays(
  { session, person, signal, openRelays }: FollowNeeds,
  addresses: readonly string[],
  stream: KeeperStream,
): Promise<{ readonly isReached: boolean; readonly count: number }> {
  const relays = openRelays(addresses);
  const found = new Map<string, NostrEvent>();
  const take = (event: NostrEvent) => void (isNewsOfKeeper(event, stream) && found.set(event.id, event));
  const { eosed } = await relays.stored(stream.filters, take, signal).finally(relays.close);
  const { epoch } = stream.epoch;
  const owner = { boardId: session.boardId, person: person.pubkey, device: session.device };
  const isRecord = ({ kind }: NostrEvent) => kind === BOARD_RECORD_KIND;
  const events = [...found.values()];
  const records = events.filter(isRecord).map((event) => ({ epoch, event }));
  const rekeys = events.filter((event) => !isRecord(event));
  if (events.length > 0) {
    await session.turn(JOURNAL_STORES, (turn) => noteObservations(turn, owner, { rekeys, records }));
  }
  return { isReached: eosed.length > 0, count: events.length };
}

async function readLastUpdates(needs: FollowNeeds, relay: string): Promise<void> {
  const relays = needs.openRelays([relay]);
  try {
    const receive = (event: NostrEvent, { epoch }: { readonly epoch: number }) =>
      receiveUpdateEvent(needs, event, { epoch, relay, isVerified: true });
    await catchUpUpdates({ ...needs, relays, receive }, relay, await readStreams(needs), { signal: needs.signal });
  } finally {
    relays.close();
  }
}
