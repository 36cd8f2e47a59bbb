import { type Attempt, type Owner, runAttempt } from '../../../../lib/flow/attempt.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { type Rumor, readOrdinaryText } from '../../../../lib/gift-wrap/layers.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { CapturedAccountSigner } from '../../account/account-signer.ts';
import type { SendStatus } from '../inbox/kept-copies.ts';
import type { PeopleInbox } from '../inbox/people-inbox.ts';
import { type CopyDelivery, createCopyDelivery, type DeliveryNeeds } from './deliver-copy.ts';
import { createSealing, NotSentError, type SealedMessage } from './seal-message.ts';
import { type UnconfirmedMessage, type UnconfirmedMessages, wouldBeFound } from './unconfirmed-messages.ts';

/** How far a message has come. */
export type WrittenPhase =
  /** On its way: where to, through the signer, to their relays, to the writer's own. */
  | 'checking'
  | 'preparing'
  | 'sending'
  | 'syncing'
  /** It goes no further by itself. */
  | 'not-sent'
  | SendStatus;

/** A message that was written here, and how far it has come. */
export type WrittenMessage = {
  /** The thread knows it by the same. */
  readonly id: string;
  readonly text: string;
  readonly sentAt: Seconds;
  readonly phase: WrittenPhase;
  /** What it waits for, or why it was not sent. */
  readonly status: string;
  /** They have not said where they read private messages. */
  readonly isUnreachable: boolean;
  /** Null until they are found. */
  readonly relays: InboxRelays | null;
  /** Relays of theirs that did not take it. */
  readonly unconfirmed: readonly string[];
};

type InboxRelays = { readonly theirs: readonly string[]; readonly mine: readonly string[] };

export type SendNeeds = {
  readonly clock: Clock;
  readonly random: () => number;
  readonly signer: Pick<CapturedAccountSigner, 'pubkey' | 'encrypt' | 'signEvent'>;
  readonly unconfirmed: Pick<UnconfirmedMessages, 'keep' | 'remove'>;
  readonly directory: {
    /** The relays on which people read private messages. Null for a person of whom no relay knows any. */
    lookUp(pubkeys: readonly string[]): Promise<ReadonlyMap<string, { readonly relays: readonly string[] } | null>>;
  };
  /** Private messages go to no relay that only the person's own circle knows. */
  isPublicRelay(url: string): boolean;
  /** Brings an event to relays, as long as `isCurrent` says so. */
  publish(event: NostrEvent, relays: readonly string[], on: PublishWatch): Promise<unknown>;
  readonly inbox: Pick<PeopleInbox, 'recordOutgoing'>;
};

type PublishWatch = { isCurrent(): boolean; onAccepted(url: string): void };

/** One message, and what can be done for it. */
export interface MessageOnItsWay {
  readonly peer: string;
  readonly rumor: Rumor;
  readonly shown: WrittenMessage;
  /** The message is sealed: it changes no more, and this device keeps it until it has arrived. */
  readonly isSealed: boolean;
  /** Its readers would not find it any more, so it is not sent again. */
  readonly isTooLate: boolean;
  /** Goes on from where it stopped. Gives false when its owner has ended. */
  send(): Promise<boolean>;
  /** It has arrived, and the relays on which its readers read are certain. */
  readonly isDone: boolean;
  /** Sends the message to further relays, because one of the two turned out to read there. */
  follow(): Promise<void>;
}

const CHECKING = 'Looking up both accounts’ published inbox relays.';
const UNCHECKED = 'Inbox relays could not be checked. Try again when connected.';
const NO_INBOX = 'This person needs usable inbox relays published in their Nostr app.';
const NO_OWN_INBOX =
  'Publish your inbox relays in Settings › Account › Inbox relays so you can keep an encrypted copy.';
const NOT_KEPT =
  'Your encrypted message copy could not be kept on this device. Check browser storage and close other inbox tabs.';
const NOT_PREPARED = 'Quendle could not prepare the encrypted message.';

/** Relays that are slow to say where a person reads have done so within this time. */
const FOLLOWED_SECONDS = 300;

type Copies = { readonly sealed: SealedMessage; readonly toThem: CopyDelivery; readonly toMe: CopyDelivery };
type State = Pick<WrittenMessage, 'phase' | 'status' | 'relays' | 'isUnreachable'>;

/** `owner` is the account, until it ends or blocks the other one. */
export function createMessageOnItsWay(
  owner: Owner,
  { rumor, peer, kept }: { readonly rumor: Rumor; readonly peer: string; readonly kept?: UnconfirmedMessage },
  needs: SendNeeds,
  onChange: () => void,
): MessageOnItsWay {
  const { clock, random, signer, unconfirmed, inbox } = needs;
  const me = signer.pubkey;
  const message = readOrdinaryText(rumor, me);
  const seal = createSealing(rumor, peer);
  let copies = kept ? copiesOf(kept) : null;
  let state: State = { phase: 'checking', status: '', relays: null, isUnreachable: false };
  let isUnderWay = false;
  if (copies) {
    state = { ...state, phase: statusOf(copies) };
    // in case the program ended before the inbox had kept it
    record(copies);
  }

  const isRecent = () => message.sentAt > nowSeconds(clock) - FOLLOWED_SECONDS;

  function change(next: Partial<State>): void {
    state = { ...state, ...next };
    onChange();
  }

  function copiesOf(sealed: SealedMessage): Copies {
    const publish: DeliveryNeeds['publish'] = (event, relays, onAccepted) =>
      needs.publish(event, relays, { isCurrent: owner.current, onAccepted });
    const [toThem, toMe] = [sealed.theirs, sealed.mine].map((copy) => createCopyDelivery(copy, { publish, onChange }));
    return { sealed, toThem, toMe } as Copies;
  }

  function statusOf({ toThem, toMe }: Copies): SendStatus {
    if (!toThem.isAccepted && !kept?.isDelivered) return 'unconfirmed';
    return toMe.isAccepted ? 'sent' : 'copy-unconfirmed';
  }

  function record(copies: Copies): void {
    inbox.recordOutgoing({ message, copy: copies.sealed.mine, status: statusOf(copies) });
  }

  /** Nothing more is under way. */
  function settle(copies: Copies): void {
    const status = statusOf(copies);
    change({ phase: status, status: '' });
    record(copies);
    const isDelivered = status !== 'unconfirmed';
    const written = status === 'sent' ? unconfirmed.remove(rumor) : unconfirmed.keep({ ...copies.sealed, isDelivered });
    written.catch((error) => console.warn('How far a message has come could not be kept:', error));
  }

  async function findRelays(): Promise<InboxRelays> {
    const inboxes = await needs.directory.lookUp([peer, me]).catch(() => null);
    // an address without encryption leads to this computer alone, and any person may publish one
    const isUsable = (url: string) => url.startsWith('wss:') && needs.isPublicRelay(url);
    const relaysOf = (pubkey: string) => inboxes?.get(pubkey)?.relays.filter(isUsable);
    const [theirs, mine] = [relaysOf(peer), relaysOf(me)];
    if (theirs?.length === 0) throw new NotSentError(NO_INBOX, true);
    if (mine?.length === 0) throw new NotSentError(NO_OWN_INBOX);
    if (!theirs || !mine) throw new NotSentError(UNCHECKED);
    return { theirs, mine };
  }

  async function prepare(): Promise<Copies> {
    const { current } = owner;
    const asked = {
      pubkey: me,
      encrypt: (to: string, text: string) => signer.encrypt(to, text, current),
      signEvent: (event: Parameters<typeof signer.signEvent>[0]) => signer.signEvent(event, current),
    };
    const tell = (status: string) => change({ phase: 'preparing', status });
    const sealed = await seal({ signer: asked, now: nowSeconds(clock), random }, tell);
    await unconfirmed.keep({ ...sealed, isDelivered: false }).catch(() => {
      throw new NotSentError(NOT_KEPT);
    });
    return copiesOf(sealed);
  }

  async function deliver(copies: Copies, { theirs, mine }: InboxRelays, { step }: Attempt): Promise<void> {
    if (statusOf(copies) === 'unconfirmed') {
      change({ phase: 'sending', status: '' });
      record(copies);
      await step(copies.toThem.bring(theirs));
    }
    if (statusOf(copies) === 'copy-unconfirmed') {
      change({ phase: 'syncing', status: '' });
      record(copies);
    }
    // the writer's other devices show it in any case
    await step(copies.toMe.bring(mine));
  }

  return {
    peer,
    rumor,
    get isSealed() {
      return copies !== null;
    },
    get isTooLate() {
      return copies !== null && !wouldBeFound(copies.sealed, nowSeconds(clock));
    },
    get shown() {
      const { id, text, sentAt } = message;
      return { id, text, sentAt, ...state, unconfirmed: copies?.toThem.unconfirmed ?? [] };
    },
    async send() {
      isUnderWay = true;
      change({ phase: 'checking', status: CHECKING, isUnreachable: false });
      try {
        const isOver = await runAttempt(owner, async (attempt) => {
          const relays = await attempt.step(findRelays());
          change({ relays });
          copies ??= await attempt.step(prepare());
          await deliver(copies, relays, attempt);
          return true;
        });
        if (!isOver) {
          if (copies) change({ phase: statusOf(copies), status: '' });
          return false;
        }
      } catch (error) {
        const isKnown = error instanceof NotSentError;
        if (!isKnown) console.warn('A private message could not be prepared:', error);
        const status = isKnown ? error.message : NOT_PREPARED;
        if (!copies) change({ phase: 'not-sent', status, isUnreachable: isKnown && error.isUnreachable });
      } finally {
        isUnderWay = false;
      }
      if (copies) settle(copies);
      return true;
    },
    get isDone() {
      return state.phase === 'sent' && !isRecent();
    },
    async follow() {
      if (!copies || !isRecent()) return;
      const relays = await findRelays().catch(() => null);
      if (!relays || !owner.current()) return;
      change({ relays });
      await Promise.all([copies.toThem.bring(relays.theirs), copies.toMe.bring(relays.mine)]);
      if (!isUnderWay && owner.current()) settle(copies);
    },
  };
}
