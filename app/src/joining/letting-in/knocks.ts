import type { Clock } from '../../../../lib/flow/clock.ts';
import { shortNpub } from '../../account/short-npub.ts';
import type { MetInRoom } from '../../people/pane/host.ts';

/** A guest who asks to come into the room. */
export type Guest = {
  /** The id of the request. A guest who knocks again with the same one takes the place of their first card. */
  readonly id: string;
  /** The name that the guest gives, or null. */
  readonly name: string | null;
  /** The public key of their device. */
  readonly device: string;
  /** Who they say they are. */
  readonly account: string | null;
  readonly proof: keyof typeof EVIDENCE;
  /** A yes counts for this device, and for no other of the same person. */
  readonly isForDevice?: boolean;
  /** What they are called in another room of the member’s, where they gave no name here. */
  readonly met?: MetInRoom | null;
  /** Why the member may not want them here. */
  readonly warning?: string | null;
  /** Refuses the guest, who may be waiting for an answer. */
  refuse(): Promise<void>;
};

export type Knock = {
  readonly guest: Guest;
  readonly name: string;
  readonly evidence: string;
  readonly status: string;
  /** The buttons that stand on the card, in their order. */
  readonly answers: readonly KnockAnswer[];
  /** An answer is on its way. */
  readonly busy: boolean;
};

export type KnockAnswer = 'letIn' | 'decline' | 'retryDecline' | 'dismiss';

/** The guests who knock at the door of a room, until a member has decided about them. */
export interface Knocks {
  /** The cards that are to be shown. */
  readonly cards: readonly Knock[];
  /** Resolves with the decision. No answer is a no. */
  ask(guest: Guest): Promise<boolean>;
  /** They go on asking, so that their card stays. Gives whether they have one. */
  stay(id: string): boolean;
  /** Answers a guest. One "Let in" is for the person, on whichever of their cards it stands. */
  answer(id: string, answer: KnockAnswer): void;
  /** Whether the invitation for a guest who was let in has left this device. */
  settle(id: string, sent: boolean): void;
  /** Drops a request by which no guest can be let in any more. */
  drop(id: string): void;
  close(): void;
}

/** What speaks for a guest being who they say. */
const EVIDENCE = {
  credential: 'Account verified by this room’s device credential.',
  signature: 'Account verified by a signature for this request.',
  claim: 'Account claimed by the guest; not verified for this request.',
  none: 'Name supplied by the guest.',
} as const;

type State = 'waiting' | 'sending' | 'sendingRefusal' | 'notSent' | 'notRefused';

const STATES: Readonly<Record<State, Pick<Knock, 'status' | 'answers' | 'busy'>>> = {
  waiting: { status: '', answers: ['decline', 'letIn'], busy: false },
  sending: { status: 'Sending invitation…', answers: ['decline', 'letIn'], busy: true },
  sendingRefusal: { status: 'Sending refusal…', answers: ['decline', 'letIn'], busy: true },
  notSent: {
    status: 'Invitation could not be sent. Check your connection and ask the guest to retry.',
    answers: ['dismiss'],
    busy: false,
  },
  notRefused: {
    status: 'Refusal was not confirmed. The guest may still have received it.',
    answers: ['dismiss', 'retryDecline'],
    busy: false,
  },
};

type Card = { readonly guest: Guest; state: State; decide(isLetIn: boolean): void; stopWaiting: () => void };

/** A card goes after this time, unless its guest goes on asking. */
export const CARD_MS = 90_000;
const DEVICE_DIGITS = 12;
/** Cards lie over the conversation, and a person with the link can knock a hundred times. The others show as these go. */
const MOST_SHOWN = 3;

export function createKnocks({ clock, onChange }: { readonly clock: Clock; onChange(): void }): Knocks {
  const cards = new Map<string, Card>();

  /** A late answer must not touch the card of a guest who has knocked again since. */
  const isCurrent = (card: Card) => cards.get(card.guest.id) === card;

  function show(card: Card, state: State): void {
    if (!isCurrent(card)) return;
    card.state = state;
    onChange();
  }

  function drop(card: Card): void {
    card.stopWaiting();
    card.decide(false);
    if (!isCurrent(card)) return;
    cards.delete(card.guest.id);
    onChange();
  }

  const waitFor = (card: Card) => clock.later(() => drop(card), CARD_MS);

  function letIn(card: Card): void {
    card.decide(true);
    show(card, 'sending');
  }

  function cardsOfSame(card: Card): readonly Card[] {
    const person = provedPerson(card.guest);
    if (person === null) return [card];
    return [...cards.values()].filter(({ guest, state }) => state === 'waiting' && provedPerson(guest) === person);
  }

  async function decline(card: Card): Promise<void> {
    card.decide(false);
    show(card, 'sendingRefusal');
    try {
      await card.guest.refuse();
      drop(card);
    } catch (error) {
      console.warn('A refusal could not be sent:', error);
      show(card, 'notRefused');
    }
  }

  return {
    get cards() {
      return [...cards.values()].slice(0, MOST_SHOWN).map(({ guest, state }) => ({
        guest,
        name: guest.name ?? 'Somebody',
        evidence: evidenceOf(guest),
        ...STATES[state],
      }));
    },
    ask: (guest) =>
      new Promise((decide) => {
        const before = cards.get(guest.id);
        if (before) drop(before);
        const card: Card = { guest, state: 'waiting', decide, stopWaiting() {} };
        card.stopWaiting = waitFor(card);
        cards.set(guest.id, card);
        onChange();
      }),
    stay(id) {
      const card = cards.get(id);
      if (!card) return false;
      card.stopWaiting();
      card.stopWaiting = waitFor(card);
      return true;
    },
    answer(id, answer) {
      const card = cards.get(id);
      if (!card || STATES[card.state].busy || !STATES[card.state].answers.includes(answer)) return;
      if (answer === 'letIn') for (const each of cardsOfSame(card)) letIn(each);
      else if (answer === 'dismiss') drop(card);
      else void decline(card);
    },
    settle(id, sent) {
      const card = cards.get(id);
      // an invitation that failed once may still get through
      if (!card || (card.state !== 'sending' && card.state !== 'notSent')) return;
      if (sent) drop(card);
      else show(card, 'notSent');
    },
    drop(id) {
      const card = cards.get(id);
      if (card) drop(card);
    },
    close() {
      for (const card of [...cards.values()]) drop(card);
    },
  };
}

/** The person whose identity is proved. Null for a guest who only says who they are, and where each device is decided about. */
const provedPerson = ({ account, proof, isForDevice = false }: Guest): string | null =>
  isForDevice || proof === 'claim' || proof === 'none' ? null : account;

/** The line below a guest's name. Any name can be typed, so the account itself stands there, too. */
function evidenceOf({ account, device, proof }: Guest): string {
  const words = `Device ${device.slice(0, DEVICE_DIGITS)}… · ${EVIDENCE[proof]}`;
  return account === null ? words : `${shortNpub(account)} · ${words}`;
}
