import { isHexKey, isHexKeyInAnyCase } from '../../check.ts';
import { type NostrEvent, tagValue } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import type { Transport } from '../../nostr/transport.ts';
import { assertCompleteStoredQuery, type StoredQuery, type StoredQueryOutcome } from '../events/stored-query.ts';
import { KINDS } from '../kinds.ts';
import { type EpochKey, isEpoch } from '../room-keys.ts';
import { RekeyCandidates } from './rekey-candidates.ts';
import type { RekeySource } from './rekey-reader.ts';
import { decodeRekeyEnvelope, isRekeyCandidate, type StrictRekey } from './strict-rekey-reader.ts';

export type EpochFollowerNeeds = RekeySource & {
  /** The owner's present epoch, and the rekey that opened it. */
  readonly initial: { readonly epoch: number; readonly winningRekeyId?: string | undefined };
  readonly transport: Pick<Transport, 'subscribe'>;
  readonly query: StoredQuery;
  // The epoch keys that the owner has stored. The follower itself stores nothing.
  epochKeys(epoch: number): EpochKey | null | undefined;
  winningRekeyId(epoch: number): string | null | undefined;
  /** Returns the next secret if the rekey has a copy for this device. */
  openSecret(event: NostrEvent, rekey: StrictRekey): Promise<Uint8Array | null | undefined>;
  /** The next step waits for this. When it fails, the follower stays at its epoch. */
  onTransition(transition: EpochTransition): unknown;
  /** Called with the reason why received rekeys could not be followed. */
  onError?(error: unknown): void;
};

export type EpochTransition = {
  /** The epoch whose key opened the rekey. */
  readonly parentEpoch: number;
  readonly event: NostrEvent;
  /** Without `secret`, this device was removed or left out. */
  readonly notice: StrictRekey['notice'] & { readonly secret?: Uint8Array };
} & (
  | { readonly kind: 'advance' }
  /** This device entered the epoch by another rekey before. Everything that came after that one is invalid. */
  | { readonly kind: 'replace'; readonly previousWinnerId: string; readonly invalidateFromEpoch: number }
);

const SECRET_BYTES = 32;
const MOST_PASSES = 256;

/**
 * Moves a board from epoch to epoch, by the rekeys of its authority. Two devices of the authority may write one for the same
 * epoch. Then the one with the lowest id wins on every device, whichever arrived first. To see all of them, the follower relies
 * only on complete answers, and asks again when a rekey arrived meanwhile.
 */
export class EpochFollower {
  readonly #needs: EpochFollowerNeeds;
  readonly #source: RekeySource;
  #epoch: number;
  readonly #winners = new Map<number, string>();
  /** Epochs for whose rekeys there were keys. These keys must not be missing later. */
  readonly #entered = new Set<number>();

  #live = new RekeyCandidates();
  /** How many rekeys have arrived live. */
  #heard = 0;
  /** The value of `#heard` when the latest pass began. */
  #seen = 0;
  /** The relays that sent more rekeys than could be held. Null when nothing was missed. */
  #missedFrom: Set<string> | null = null;

  readonly #closing = new AbortController();
  #running: Promise<StoredQueryOutcome> | null = null;
  #unsubscribe: (() => void) | null = null;

  constructor(needs: EpochFollowerNeeds) {
    const { roomId, authority, initial } = needs;
    const { epoch, winningRekeyId = null } = initial;
    if (!isEpoch(epoch) || ![roomId, authority, winningRekeyId ?? roomId].every(isHexKeyInAnyCase)) {
      throw new TypeError('invalid epoch follower context');
    }
    this.#needs = needs;
    this.#source = { roomId: roomId.toLowerCase(), authority: authority.toLowerCase() };
    this.#epoch = epoch;
    if (winningRekeyId !== null) this.#winners.set(epoch, winningRekeyId.toLowerCase());
  }

  /** Follows rekeys that arrive from now on. Without this, the follower advances only when `catchUp` is called. */
  start(): void {
    if (this.#isClosed) throw new Error('epoch follower is closed');
    this.#unsubscribe ??= this.#needs.transport.subscribe([this.#filter], (event, relay) => this.#hear(event, relay));
  }

  /** Resolves once the epochs agree with all rekeys that the relays hold. */
  catchUp(): Promise<StoredQueryOutcome> {
    if (this.#isClosed) return Promise.reject(new Error('epoch follower is closed'));
    this.#running ??= this.#run();
    return this.#running;
  }

  close(): void {
    this.#closing.abort();
    this.#unsubscribe?.();
    this.#unsubscribe = null;
  }

  get #isClosed(): boolean {
    return this.#closing.signal.aborted;
  }

  get #filter() {
    return { kinds: [KINDS.ROOM_REKEY], authors: [this.#source.authority], '#d': [this.#source.roomId] };
  }

  #hear(event: NostrEvent, relay: string | undefined): void {
    if (this.#isClosed || !this.#isNews(event, this.#live)) return;
    if (!this.#live.hold(event)) {
      this.#missedFrom ??= new Set();
      if (relay !== undefined) this.#missedFrom.add(relay);
    }
    this.#heard++;
    if (!this.#running) this.#followUp();
  }

  #followUp(): void {
    this.catchUp()
      .catch((error) => this.#needs.onError?.(error))
      .catch(() => {}); // errors were already reported to `onError`
  }

  async #run(): Promise<StoredQueryOutcome> {
    try {
      return await this.#settle();
    } catch (error) {
      throw this.#isClosed ? new Error('epoch follower cancelled') : error;
    } finally {
      this.#running = null;
      if (!this.#isClosed && this.#heard !== this.#seen) this.#followUp();
    }
  }

  async #settle(): Promise<StoredQueryOutcome> {
    const { signal } = this.#closing;
    for (let pass = 0; pass < MOST_PASSES; pass++) {
      this.#seen = this.#heard;
      // removes rekeys that were followed, to make room
      this.#live = new RekeyCandidates(this.#live.all().filter((event) => this.#mayCount(event)));
      const candidates = new RekeyCandidates(this.#live.all());
      let isComplete = true;
      const take = (event: NostrEvent) => {
        if (this.#isNews(event, candidates) && !candidates.hold(event)) isComplete = false;
      };
      const outcome = await this.#needs.query([this.#filter], take, signal);
      signal.throwIfAborted();
      assertCompleteStoredQuery(outcome);
      if (!isComplete) throw new Error('stored rekey result is incomplete: candidate bound exceeded');
      if (this.#hasNews) continue;
      this.#makeUpForMissed(outcome);
      if (await this.#reconcile(candidates.all())) return outcome;
    }
    throw new Error('stored rekey result changed during reconciliation; refetch needed');
  }

  get #hasNews(): boolean {
    return this.#heard !== this.#seen;
  }

  /** A rekey that could not be held is among the stored ones, if its relay has sent all of them. */
  #makeUpForMissed({ eosed, unavailable }: StoredQueryOutcome): void {
    if (!this.#missedFrom) return;
    if (unavailable.length > 0 || ![...this.#missedFrom].every((relay) => eosed.includes(relay))) {
      throw new Error('live rekey overflow needs a complete stored refetch');
    }
    this.#missedFrom = null;
  }

  /** The signature is checked last, because that is the most expensive part. */
  #isNews(event: NostrEvent, held: RekeyCandidates): boolean {
    return (
      isRekeyCandidate(event, this.#source) && this.#mayCount(event) && !held.has(event) && verifyEventUncached(event)
    );
  }

  /**
   * Relays keep every rekey that a board ever had. Rekeys that can change nothing are not held, or the history of an old board
   * would leave no room for others.
   */
  #mayCount(event: NostrEvent): boolean {
    const epoch = epochOf(event);
    if (epoch > this.#epoch) return true;
    const winner = this.#winnerOf(epoch);
    if (winner !== null && event.id >= winner) return false;
    return this.#entered.has(epoch) || Boolean(this.#needs.epochKeys(epoch - 1));
  }

  /** False when everything has to be checked again. */
  async #reconcile(candidates: readonly NostrEvent[]): Promise<boolean> {
    const { signal } = this.#closing;
    const epochs = [...new Set(candidates.map(epochOf))].sort((a, b) => a - b);
    for (const epoch of epochs) {
      // rekeys after a gap cannot be opened
      if (epoch > this.#epoch + 1) return true;
      const isNext = epoch > this.#epoch;
      const previous = isNext ? null : this.#winnerOf(epoch);
      if (previous !== null && !isHexKey(previous)) throw new TypeError('invalid persisted winner id');
      const parent = this.#parentKeys(epoch);
      if (!parent) continue;
      this.#entered.add(epoch);
      const winner = lowestThatOpens(candidates, this.#source, parent);
      if (!winner || !(isNext || (previous !== null && winner.event.id < previous))) continue;

      const { event, rekey } = winner;
      const secret = await this.#needs.openSecret(event, rekey);
      signal.throwIfAborted();
      if (this.#hasNews) return false;
      if (secret && secret.length !== SECRET_BYTES) throw new TypeError('opened epoch secret must be 32 bytes');

      const notice = secret ? { ...rekey.notice, secret } : rekey.notice;
      const step = { parentEpoch: parent.epoch, event, notice };
      await this.#needs.onTransition(
        previous === null
          ? { kind: 'advance', ...step }
          : { kind: 'replace', ...step, previousWinnerId: previous, invalidateFromEpoch: epoch + 1 },
      );
      signal.throwIfAborted();
      this.#enter(epoch, event.id);
      if (previous !== null || this.#hasNews) return false;
    }
    return true;
  }

  #enter(epoch: number, winner: string): void {
    this.#epoch = epoch;
    for (const later of [...this.#winners.keys(), ...this.#entered].filter((each) => each > epoch)) {
      this.#winners.delete(later);
      this.#entered.delete(later);
    }
    this.#winners.set(epoch, winner);
  }

  #winnerOf(epoch: number): string | null {
    return (this.#winners.get(epoch) ?? this.#needs.winningRekeyId(epoch))?.toLowerCase() ?? null;
  }

  /** Null when this device never had them. */
  #parentKeys(epoch: number): EpochKey | null {
    const keys = this.#needs.epochKeys(epoch - 1) ?? null;
    if (keys && keys.epoch !== epoch - 1) {
      throw new TypeError(`parent keys for entered epoch ${epoch} are malformed`);
    }
    if (!keys && this.#entered.has(epoch)) {
      throw new Error(`parent keys for entered epoch ${epoch} are unavailable`);
    }
    return keys;
  }
}

const epochOf = (event: NostrEvent): number => Number(tagValue(event, 'epoch'));

function lowestThatOpens(candidates: readonly NostrEvent[], source: RekeySource, parent: EpochKey) {
  for (const event of candidates) {
    const rekey = decodeRekeyEnvelope(event, source, parent);
    if (rekey) return { event, rekey };
  }
  return null;
}
