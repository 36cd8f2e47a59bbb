/*
 * Links an account to its signer application and keeps the contacts that the application shares,
 * so that callers can read them at once from `view`. Pairing saves a grant, `follow` subscribes to
 * its copies, `receive` opens and merges each one, and `changed` derives the view anew. Proposals
 * go the other way, as one signed batch on the grant's relay. All windows share the records:
 * whoever writes holds the lock, and `save` then tells the others to load again. Loading has to
 * come before following, which needs the grant's relay and key.
 */
import { isHexKey, isRecord } from '../../../lib/check.ts';
import { randomBytes, toHex } from '../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds, pause } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { createTurns } from '../../../lib/flow/turns.ts';
import type { NostrEvent, UnsignedEvent } from '../../../lib/nostr/event.ts';
import { backoffDelay } from '../../../lib/nostr/relay-backoff.ts';
import { normalizeRelayUrlOrText } from '../../../lib/nostr/relay-url.ts';
import { signAsAccount } from '../../../lib/nostr/sign-exactly.ts';
import { parseJson } from '../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../lib/storage/large-records.ts';
import type { CapturedAccountSigner } from '../account/account-signer.ts';
import type { PoolView } from '../relays/pool-view.ts';
import {
  acknowledgementTag,
  buildPairingUri,
  type ContactsPairing,
  pairingCode,
  parsePairingAck,
  projectionTag,
  readPairing,
} from './pairing.ts';
import { nextBatch, readPending, type WantedChange, withoutTaken } from './pending-proposals.ts';
import { LONGEST_PROJECTION, openProjection } from './projection.ts';
import { type Proposal, writeBatch } from './proposals.ts';
import { BLOCKS, DIRECTORY, type Scope } from './scopes.ts';
import {
  type ContactsState,
  contactsView,
  isGranted,
  mergeProjection,
  NO_CONTACTS,
  type SignerContact,
  type SignerContactsView,
  UNAVAILABLE,
} from './view.ts';

/** The contacts that an account's signer application shares with it. */
export interface SignerContacts {
  /** `unavailable` until `opened`. */
  readonly view: SignerContactsView;
  /**
   * Null for a blocked key too, since the view leaves those out of its contacts. Ask
   * `view.blocked` about them.
   */
  find(pubkey: string): SignerContact | null;
  /**
   * Settles after the first reading of the records, without waiting for the relay, and also when
   * they cannot be read.
   */
  readonly opened: Promise<void>;
  onChange(listener: () => void): () => void;
  /** Asks once more for the newest copy. */
  refresh(): void;
  /** The one before ends. */
  pair(relay: string, optional: readonly Scope[]): Pairing;
  /**
   * Proposes changes to the application, which decides about them. Gives whether its relay has them. They go along with later ones
   * until the application has taken them.
   */
  propose(changes: readonly WantedChange[]): Promise<boolean>;
  /** What the application has not taken yet. */
  pendingProposals(): Promise<readonly Proposal[]>;
}

/**
 * `noApproval`: no fitting answer came within ten minutes, or the attempt was ended.
 * `notConfirmed`: the code was found wrong, or the attempt ended while the person compared it.
 * Only `paired` has saved anything.
 */
export type PairingEnd = 'paired' | 'noApproval' | 'notConfirmed';

export type Pairing = {
  /** For the application, as a link or a code. */
  readonly uri: string;
  /**
   * Waits for its answer. `confirm` gets six digits and gives whether the application found them right. Rejects with the sentence
   * to show.
   */
  wait(confirm: (code: string) => Promise<boolean>): Promise<PairingEnd>;
  /**
   * Has no effect once the code is confirmed and saving has begun.
   */
  cancel(): void;
};

export type SignerContactsNeeds = {
  readonly account: string;
  readonly records: LargeRecords;
  readonly clock: Clock;
  /**
   * Must be shared by the windows, because each change reads the records, works on them and writes
   * them back.
   */
  readonly lock: Lock;
  readonly signer: Pick<CapturedAccountSigner, 'encrypt' | 'decrypt' | 'signEvent'>;
  /**
   * Whoever opens a pool closes it.
   */
  openPool(relays: readonly string[]): Pick<PoolView, 'subscribe' | 'publishQuietly' | 'close'>;
  /** Between the windows of the program. */
  readonly channel: Pick<BroadcastChannel, 'postMessage' | 'addEventListener'>;
};

/**
 * Relays do not have to keep kinds from 20000 to 29999. Of kinds from 30000 to 39999 they keep the
 * newest event for each author and `d` tag, so a new copy replaces the old one.
 */
const KINDS = { ANSWER: 21_237, STORED: 30_078 } as const;
const STATE = 'state';
const PENDING = 'pending';
const FIRST_PAUSE_MS = 30_000;
const LONGEST_PAUSE_MS = 3_600_000;
const ANSWER_MS = 600_000;
const LOOK_AGAIN_MS = 24 * 3_600_000;
/** Everybody can write to the account: the signer is not asked about more than this. */
const MOST_ANSWERS = 32;
/**
 * Counts in both directions, as the clocks of two devices may differ.
 */
const ANSWER_AGE_SECONDS = 300;
const OTHER_ACCOUNT = 'The signer signed for another account, or changed the proposals.';
const NO_DIRECTORY =
  'Obrin did not share names and keys, so nothing was linked. Start again and tick that box in Obrin.';
const NO_BLOCKS =
  'Obrin did not share who you have blocked, which Quendle needs to hide them. Nothing was linked. Start again and tick that box in Obrin.';

/** Follows them as long as the given life lasts. */
export function createSignerContacts(life: Life, needs: SignerContactsNeeds): SignerContacts {
  const { account, records, clock, lock, signer, openPool, channel } = needs;
  const changes = createListeners('signer contacts');
  const now = () => nowSeconds(clock);
  let state: ContactsState | null = null;
  /** Only what this device cannot read or write makes contacts unavailable: a relay that is away changes nothing. */
  let isHealthy = false;
  // These three do nothing at first, so they can be called without asking whether there is
  // something to stop.
  let stopFollowing = () => {};
  let stopTimer = () => {};
  let cancelPairing = () => {};
  const inOrder = createTurns();
  let failures = 0;
  /** Every message of a room asks it who is blocked. */
  let view: SignerContactsView = UNAVAILABLE;
  let byKey: ReadonlyMap<string, SignerContact> = new Map();

  // To be called after each change of `state` or `isHealthy`, as `view` and `byKey` are derived
  // from them only here.
  function changed(): void {
    stopTimer();
    // Those blocked in the state last read stay blocked although the records can no longer be
    // read.
    if (!isHealthy) view = { ...UNAVAILABLE, blocked: new Set(state?.blocked) };
    else view = state ? contactsView(state, now()) : NO_CONTACTS;
    byKey = new Map(view.contacts.map((contact) => [contact.pubkey, contact]));
    // parts of it count only for a time
    const expiresIn = (state?.projection?.expiresAt ?? 0) - now();
    // A copy that expires in 600 seconds is looked at again after 600,000 ms. One that expires in
    // two days, or has expired already, is looked at after one day, which is how its lapse is
    // noticed.
    const next = expiresIn > 0 ? Math.min(expiresIn * 1000, LOOK_AGAIN_MS) : LOOK_AGAIN_MS;
    if (view.issuedAt !== null) stopTimer = clock.later(changed, next);
    changes.tell();
  }

  // When the record cannot be read this throws before assigning, so `state` keeps its former
  // value.
  async function load(): Promise<void> {
    const text = await records.get(STATE);
    state = text === null ? null : readState(parseJson(text));
  }

  // Call it only within `inTurn`. Both records go in one write, and memory and the other windows
  // follow only when that has succeeded.
  async function save(next: ContactsState): Promise<void> {
    const { pairing, projection } = next;
    // Asks with the pairing that is about to be saved, which differs from the one in `state` when
    // a new link is made.
    const pending = await pendingOf(pairing);
    const left = projection ? withoutTaken(pending, projection, now()) : pending;
    await records.write(
      new Map([
        [STATE, JSON.stringify(next)],
        [PENDING, left.length > 0 ? JSON.stringify(left) : null],
      ]),
    );
    state = next;
    channel.postMessage('changed');
  }

  async function pendingOf({ grantId }: ContactsPairing): Promise<readonly Proposal[]> {
    const text = await records.get(PENDING).catch((error) => {
      // a damaged list must not keep the contacts from being saved
      console.warn('What the signer application has not taken yet cannot be read:', error);
      return null;
    });
    return readPending(text, grantId);
  }

  /** Waits for other windows: one of them asks the signer, and all have the answer. */
  const inTurn = async (work: () => Promise<void>) => {
    // The name contains the account, so windows with different accounts do not wait for each
    // other.
    await lock(`quendle.contacts.v2.${account}.`, work);
  };

  async function receive(event: NostrEvent): Promise<void> {
    await inTurn(async () => {
      // Another window may have opened this very copy while this one waited for the lock. Loading
      // first shows its `eventId`, and the signer is not asked twice.
      await load();
      if (!life.current() || !state || event.id === state.eventId || event.pubkey !== state.pairing.railPubkey) return;
      const { pairing } = state;
      const projection = await openProjection(event.content, (payload) =>
        signer.decrypt(pairing.railPubkey, payload, life.current),
      );
      // The signer may have taken long, so life is checked again. A copy that was not granted ends
      // here without an error and is therefore not tried again, unlike one whose decryption fails.
      if (!life.current() || !projection || !isGranted(projection, pairing)) return;
      const next = mergeProjection(state, projection, event.id);
      // `mergeProjection` gives back the same object for an older copy, and then nothing is
      // written.
      if (next !== state) await save(next);
    });
    // Needed even when nothing was saved: `load` may have brought in what another window wrote.
    changed();
  }

  // Takes the place of the subscription before, so there is one at a time. Without a grant it only
  // stops.
  function follow(): void {
    stopFollowing();
    const { pairing } = state ?? {};
    if (!pairing || !life.current()) return;
    const pool = openPool([pairing.relay]);
    const filter = {
      kinds: [KINDS.STORED],
      authors: [pairing.railPubkey],
      limit: 1,
      '#d': [projectionTag(pairing.grantId)],
    };
    pool.subscribe([filter], (event) => {
      // One copy after the other, so that two events do not ask the signer at the same time.
      inOrder(() => receive(event))
        .then(() => {
          failures = 0;
        })
        .catch((error) => {
          // the signer may sleep: the relay gives the same copy once more
          console.warn('A copy of the signer’s contacts could not be opened yet:', error);
          // Subscribing anew is what makes the relay send the copy again. The first failure counts
          // as 1, the pauses stay between 30 seconds and an hour, and one success resets the
          // count.
          const stopWaiting = clock.later(follow, backoffDelay(++failures, FIRST_PAUSE_MS, LONGEST_PAUSE_MS));
          life.signal.addEventListener('abort', stopWaiting, { once: true });
        });
    });
    stopFollowing = () => pool.close();
  }

  // Also serves `refresh` and messages from other windows. A later reading that succeeds ends
  // `unavailable`.
  async function open(): Promise<void> {
    try {
      await load();
      isHealthy = true;
    } catch (error) {
      console.error('The contacts of the signer application cannot be read:', error);
      isHealthy = false;
    }
    follow();
    changed();
  }

  function pair(relay: string, optional: readonly Scope[]): Pairing {
    cancelPairing();
    const over = new AbortController();
    cancelPairing = () => over.abort();
    const isOver = () => over.signal.aborted || !life.current();
    // 16 random bytes, so 32 hex digits. They tie an answer to this attempt: the tag of a stored
    // answer and the six digits are both derived from them.
    const challenge = toHex(randomBytes(16));
    // The first two are asked for every time, because `contactsView` shows nothing without them.
    const scopes: readonly Scope[] = [DIRECTORY, BLOCKS, ...optional];
    return {
      uri: buildPairingUri({ account, scopes, relay, challenge, now: now() }),
      cancel: () => over.abort(),
      async wait(confirm) {
        const pairing = await awaitAnswer(relay, challenge, scopes, over.signal);
        if (!pairing || isOver()) return 'noApproval';
        // Checked before the code is shown, so nobody has to compare digits for a link that cannot
        // be made.
        if (!pairing.scopes.includes(DIRECTORY)) throw new Error(NO_DIRECTORY);
        if (!pairing.scopes.includes(BLOCKS)) throw new Error(NO_BLOCKS);
        const isRight = await confirm(pairingCode({ account, challenge, ...pairing }));
        if (!isRight || isOver()) return 'notConfirmed';
        // The blocked keys of an earlier link stay until the first copy replaces them. Starting
        // with an empty list would let those people in meanwhile.
        await inTurn(() => save({ pairing, projection: null, eventId: null, blocked: state?.blocked ?? [] }));
        // The record has just been written whole, so linking again also mends one that could not
        // be read.
        isHealthy = true;
        follow();
        changed();
        return 'paired';
      },
    };
  }

  function awaitAnswer(
    relay: string,
    challenge: string,
    scopes: readonly Scope[],
    signal: AbortSignal,
  ): Promise<ContactsPairing | null> {
    const pool = openPool([relay]);
    let examined = 0;
    // Separate from `inOrder`, so that answers do not wait for copies of the contacts.
    const inOrderOfArrival = createTurns();
    return new Promise<ContactsPairing | null>((resolve) => {
      async function examine({ pubkey, content, created_at }: NostrEvent): Promise<void> {
        if (signal.aborted || Math.abs(created_at - now()) > ANSWER_AGE_SECONDS) return;
        // An overlong answer is dropped before it is counted. The counter lets 32 through, and the
        // 33rd no longer reaches the signer.
        if (content.length > LONGEST_PROJECTION || examined++ >= MOST_ANSWERS) return;
        const pairing = parsePairingAck(await signer.decrypt(pubkey, content, life.current), challenge, now());
        // Fewer scopes than asked for are accepted here and judged in `wait`. A single one that
        // was not asked for rules the answer out.
        const isAsked = pairing?.scopes.every((scope) => scopes.includes(scope));
        if (pairing && isAsked && pairing.railPubkey !== account) resolve(pairing);
      }
      // The answer may come addressed to the account, or stored under a tag that follows from the
      // challenge.
      const filters = [
        { kinds: [KINDS.ANSWER], '#p': [account], limit: 10 },
        { kinds: [KINDS.STORED], '#d': [acknowledgementTag(challenge)], limit: 10 },
      ];
      pool.subscribe(filters, (event) => {
        // one that is none, or that the signer refuses, holds up no other
        inOrderOfArrival(() => examine(event)).catch(() => {});
      });
      const end = () => resolve(null);
      for (const each of [signal, life.signal]) each.addEventListener('abort', end, { once: true });
      // This timer runs on after an answer, but a promise settles only once, so its late null
      // changes nothing.
      void pause(clock, ANSWER_MS).then(end);
    }).finally(() => pool.close());
  }

  async function propose(changes: readonly WantedChange[]): Promise<boolean> {
    try {
      // other windows wait: each batch takes the place of the one before
      await inTurn(async () => {
        // The grant may have been replaced in another window, and the pending list belongs to one
        // grant.
        await load();
        if (!state) throw new Error('obrin-contacts: no grant');
        const { pairing } = state;
        const { proposals, createdAt, pending } = nextBatch(changes, await pendingOf(pairing), pairing, clock);
        const encrypt = (peer: string, text: string) => signer.encrypt(peer, text, life.current);
        const batch = await writeBatch(proposals, { account, pairing, createdAt, encrypt });
        const current = { pubkey: account, signEvent: (event: UnsignedEvent) => signer.signEvent(event, life.current) };
        // Published before the pending list is written: when signing or sending fails, the list
        // stays as it was and the caller gets false.
        await publishTo(pairing.relay, await signAsAccount(current, batch, OTHER_ACCOUNT));
        await records.write(new Map([[PENDING, JSON.stringify(pending)]]));
      });
      return true;
    } catch (error) {
      console.warn('The signer application could not be told of the changes:', error);
      return false;
    }
  }

  async function publishTo(relay: string, event: NostrEvent): Promise<void> {
    // A pool for this one event, closed whether or not the relay took it.
    const pool = openPool([relay]);
    try {
      await pool.publishQuietly(normalizeRelayUrlOrText(relay), event);
    } finally {
      pool.close();
    }
  }

  life.onClose(() => {
    stopFollowing();
    stopTimer();
    cancelPairing();
  });
  // The message carries no data: the records are read again, and the subscription follows the
  // grant found there.
  channel.addEventListener('message', () => life.current() && void open());
  const opened = open();
  return {
    // A getter, because `changed` replaces the object. A view kept by a caller does not change.
    get view() {
      return view;
    },
    find: (pubkey) => byKey.get(pubkey) ?? null,
    opened,
    onChange: changes.add,
    refresh: () => void open(),
    pair,
    propose,
    pendingProposals: async () => (state ? pendingOf(state.pairing) : []),
  };
}

/** Throws for what cannot be read: who was blocked would be let in. */
function readState(value: unknown): ContactsState {
  // Only the pairing and the blocked list must be sound. A missing copy or event id becomes null,
  // which costs no more than asking the signer again.
  const pairing = isRecord(value) ? readPairing(value.pairing) : null;
  if (!isRecord(value) || !pairing || !Array.isArray(value.blocked)) throw new Error('Contact cache is corrupt');
  const { projection, eventId, blocked } = value;
  return {
    pairing,
    projection: isRecord(projection) ? (projection as ContactsState['projection']) : null,
    eventId: isHexKey(eventId) ? eventId : null,
    blocked: blocked.filter(isHexKey),
  };
}
