import { type NodePairing, readPairing } from '../../../../lib/call-relay-node/call-access.ts';
import { isRecord } from '../../../../lib/check.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { createTurns } from '../../../../lib/flow/turns.ts';
import { isNewer, isSameTags, type NostrEvent } from '../../../../lib/nostr/event.ts';
import { copiesFilter, eventsInCopy } from '../../../../lib/nostr/event-copies.ts';
import { signExactly } from '../../../../lib/nostr/sign-exactly.ts';
import type { Transport } from '../../../../lib/nostr/transport.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { Signer } from '../../../../obrin-login/src/signer.ts';
import {
  nextSyncTime,
  type PairingSyncState,
  pairingSyncState,
  savePairingSyncState,
} from '../../records/call-relay-pairing.ts';
import type { PersonStore } from '../../records/stores.ts';

/** Brings the pairing to the person's other devices, sealed to their own key, and takes over the changes of those. */
export type PairingSync = {
  /** False when no relay took the pairing. It is sent later then. */
  save(pairing: NodePairing): Promise<boolean>;
  /** Sends the last change again if no relay has it, also when that was to unpair the node. */
  retry(): Promise<void>;
  close(): void;
};

export type PairingSyncNeeds = {
  readonly signer: Pick<Signer, 'pubkey' | 'signEvent'> & Required<Pick<Signer, 'nip44'>>;
  /** The connection to the account's own relays. */
  readonly transport: Pick<Transport, 'publish' | 'subscribe' | 'close'>;
  readonly records: PersonStore;
  readonly clock: Clock;
  /** The pairing on this device. While there is one, the signer need not open the account's copy again. */
  current(): NodePairing | null;
  /** Another device has paired a node, or with null unpaired it. */
  adopt(pairing: NodePairing | null): void;
  /** Shows the person how the sync stands. */
  say(text: string): void;
};

const KIND = 30_078;
const NAME = 'quendle.connections.v1';
const TAGS = [
  ['d', NAME],
  ['l', 'quendle.private-settings.v1'],
];
const LONGEST_CONTENT = 16_000;
const LONGEST_TEXT = 8192;
const AHEAD_SECONDS = 60;

const SAID = {
  loaded:
    'Wirrel loaded from your encrypted Nostr account. Your calls use it, and it is shared automatically in rooms you make.',
  unpaired: 'Wirrel was unpaired for your Nostr account.',
  accepted:
    'Wirrel settings accepted by your account relays, encrypted to your Nostr key. Your other signed-in devices can load them.',
  notOpened: 'Wirrel account data could not be opened. Your local pairing is kept.',
  notSent: 'Wirrel account sync is waiting for your relays. Choose Sync to my other devices to retry.',
  notSigned: 'Wirrel account sync needs your signer and relays; choose Sync to my other devices to retry.',
};

export function createPairingSync(needs: PairingSyncNeeds): PairingSync {
  const { signer, transport, records, clock, current, adopt, say } = needs;
  const { pubkey, nip44 } = signer;
  const opened = new Set<string>();
  let isClosed = false;

  // the state is read anew each time: another window may have written it
  const state = () => pairingSyncState(records, pubkey);
  const change = (next: Partial<PairingSyncState>) => savePairingSyncState(records, pubkey, { ...state(), ...next });

  /** One change after the other: a removal on this device must not end a newer pairing that it is just reading. */
  const inTurn = createTurns();

  function isOvertaken(event: NostrEvent): boolean {
    const { latest, pending, removalAt } = state();
    const isOlder = [latest, pending].some((each) => each && isNewer(each, event));
    return isClosed || isOlder || event.created_at < (removalAt ?? 0);
  }

  async function take(event: NostrEvent): Promise<void> {
    const { latest, pending } = state();
    if (event.id === pending?.id) {
      arrived(event);
      return;
    }
    const isKnown = event.id === latest?.id && current() !== null;
    if (isKnown || opened.has(event.id) || !isCopy(event) || isOvertaken(event)) return;
    opened.add(event.id);
    const said = readCopy(await nip44.decrypt(pubkey, event.content), event.created_at);
    if (isOvertaken(event)) return;
    if (!said) throw new Error('The account holds something else under this name.');
    const isNews = said.pairing !== null || current() !== null;
    if (isNews) adopt(said.pairing);
    settle(event);
    if (isNews) say(said.pairing ? SAID.loaded : SAID.unpaired);
  }

  const isCopy = ({ kind, pubkey: author, tags, content, created_at }: NostrEvent) =>
    kind === KIND &&
    author === pubkey &&
    isSameTags(tags, TAGS) &&
    content.length <= LONGEST_CONTENT &&
    created_at <= nowSeconds(clock) + AHEAD_SECONDS;

  /** The person may have unpaired the node while this event was on its way. */
  function settle(event: NostrEvent): void {
    const { removalAt } = state();
    const isRemoved = removalAt !== null && removalAt > event.created_at;
    change({ latest: event, pending: null, removalAt: isRemoved ? removalAt : null });
  }

  function arrived(event: NostrEvent): void {
    settle(event);
    say(SAID.accepted);
  }

  async function send(event: NostrEvent): Promise<boolean> {
    try {
      await transport.publish(event);
    } catch (error) {
      console.warn('A pairing could not be sent to the account’s relays:', error);
      if (!isClosed) say(SAID.notSent);
      return false;
    }
    if (!isClosed && state().pending?.id === event.id) arrived(event);
    return true;
  }

  async function write(pairing: NodePairing | null): Promise<boolean> {
    let event: NostrEvent;
    try {
      const now = nowSeconds(clock);
      const created_at = nextSyncTime(state(), now);
      if (created_at > now + AHEAD_SECONDS) throw new Error('Too many changes');
      const content = await nip44.encrypt(pubkey, JSON.stringify({ v: 1, at: created_at, pairing }));
      const template = { kind: KIND, created_at, tags: TAGS, content };
      event = await signExactly(signer, template, 'Signer returned another event');
      if (isClosed) return false;
      change({ pending: event });
    } catch (error) {
      console.warn('A pairing could not be sealed for the account:', error);
      if (!isClosed) say(SAID.notSigned);
      return false;
    }
    return send(event);
  }

  const retry = () =>
    inTurn(async () => {
      const { pending, removalAt } = state();
      if (isClosed) return;
      if (pending && pending.created_at >= (removalAt ?? 0)) await send(pending);
      else if (removalAt !== null) await write(current()); // this device may have another pairing since
    });

  function receive(event: NostrEvent): void {
    void inTurn(() => take(event)).catch((error) => {
      console.warn('A pairing that the account keeps could not be taken over:', error);
      if (!isClosed) say(SAID.notOpened);
    });
  }

  const filter = { kinds: [KIND], authors: [pubkey], '#d': [NAME] };
  /** The account’s devices copy it for relays that delete what is old, together with its rooms. */
  const copies = { account: pubkey, subject: 'calls' } as const;
  const unsubscribe = transport.subscribe(
    [filter, copiesFilter(copies)],
    (event) => {
      if (event.pubkey === pubkey) receive(event);
      else for (const each of eventsInCopy(event, copies, (inside) => !isOvertaken(inside))) receive(each);
    },
    () => void retry(),
  );
  return {
    save: (pairing) => inTurn(async () => !isClosed && write(pairing)),
    retry,
    close() {
      isClosed = true;
      unsubscribe();
      transport.close();
    },
  };
}

function readCopy(text: string, createdAt: number): { readonly pairing: NodePairing | null } | null {
  const value = text.length <= LONGEST_TEXT ? parseJson(text) : null;
  if (!isRecord(value) || value.v !== 1 || value.at !== createdAt) return null;
  const pairing = readPairing(value.pairing);
  return pairing || value.pairing === null ? { pairing } : null;
}
