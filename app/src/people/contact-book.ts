import { isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import {
  CARD_WORDS,
  type CardBox,
  type CardStep,
  type ContactCard,
  readContactCard,
} from '../../../lib/contact-cards/contact-card.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import type { KeptMap } from '../records/kept-map.ts';

/** A contact who has handed this person their card. */
export type Contact = Omit<ContactCard, 'p' | 'boxes'> & {
  readonly boxes: readonly ContactBox[];
  /** When the card was added. */
  readonly readAt: Seconds;
};

/** One of their machines, as far as it is known. */
export type ContactBox = Pick<CardBox, 'p' | 'claim' | 'card'> & {
  readonly nodeId: string;
  readonly highestSerial: number;
  readonly cardExpiresAt: Seconds;
};

type NewerNodeCard = Pick<ContactBox, 'card' | 'highestSerial' | 'cardExpiresAt'>;

export type CardStored =
  | { readonly ok: true; readonly pubkey: string; readonly contact: Contact; readonly isReplaced: boolean }
  /** `step` and `reason` say what was wrong with it, `words` what people read. */
  | { readonly ok: false; readonly step: CardStep; readonly reason: string; readonly words: string };

export interface ContactBook {
  find(pubkey: string): Contact | null;
  /** Whose card was added last comes first. */
  readonly list: readonly (Contact & { readonly pubkey: string })[];
  /** Takes a card, or a link that ends with one. */
  storeContactCard(text: string): Promise<CardStored>;
  /** Notes that a contact's machine has told a newer card of its own: no older one counts any more. */
  noteNodeCard(pubkey: string, box: string, newer: NewerNodeCard): Promise<void>;
  forget(pubkey: string): Promise<void>;
  onChange(listener: () => void): () => void;
}

const MOST = 500;
const FULL = 'This browser keeps at most 500 contacts. Forget one to add another.';
const NOT_SAVED = 'This contact could not be saved on this device.';

export function readContact(value: unknown): Contact | null {
  if (!isRecord(value) || !isHexKey(value.rz) || !isHexKey(value.eph)) return null;
  const { relays, boxes, issued, expires, readAt } = value;
  const areTimes = [issued, expires, readAt].every(isWholeNumber);
  return areTimes && Array.isArray(relays) && Array.isArray(boxes) && boxes.every(isBox) ? (value as Contact) : null;
}

const isBox = (value: unknown): value is ContactBox =>
  isRecord(value) &&
  [value.p, value.nodeId, value.claim].every(isHexKey) &&
  typeof value.card === 'string' &&
  isWholeNumber(value.highestSerial) &&
  isWholeNumber(value.cardExpiresAt);

export function createContactBook(kept: KeptMap<Contact>, clock: Clock): ContactBook {
  return {
    find: (pubkey) => kept.all.get(pubkey) ?? null,
    get list() {
      return Array.from(kept.all, ([pubkey, contact]) => ({ pubkey, ...contact })).sort((a, b) => b.readAt - a.readAt);
    },
    async storeContactCard(text) {
      const refuse = (step: CardStep, reason: string, words = CARD_WORDS[step]): CardStored => ({
        ok: false,
        step,
        reason,
        words,
      });
      const now = nowSeconds(clock);
      const answer = readContactCard(text.trim(), now);
      if (!answer.ok) return refuse(answer.step, answer.reason);
      const { p: pubkey, boxes, ...card } = answer.card;
      const known = kept.all.get(pubkey);
      if (!known && kept.all.size >= MOST) return refuse(2, 'contact book is full', FULL);
      // a contact may hand over a card that is long out of date
      if (known && known.issued > card.issued) {
        return { ok: true, pubkey, contact: known, isReplaced: false };
      }
      const contact = { ...card, boxes: boxes.map((box) => mergeBox(box, known)), readAt: now };
      try {
        await kept.set(pubkey, contact);
      } catch (error) {
        console.warn('A contact card could not be kept:', error);
        return refuse(2, 'storage', NOT_SAVED);
      }
      return { ok: true, pubkey, contact, isReplaced: known !== undefined };
    },
    async noteNodeCard(pubkey, p, { card, highestSerial, cardExpiresAt }) {
      const contact = kept.all.get(pubkey);
      if (!contact?.boxes.some((box) => box.p === p && box.highestSerial < highestSerial)) return;
      const boxes = contact.boxes.map((box) => (box.p === p ? { ...box, card, highestSerial, cardExpiresAt } : box));
      await kept.set(pubkey, { ...contact, boxes });
    },
    forget: (pubkey) => kept.set(pubkey, null),
    onChange: kept.onChange,
  };
}

/** The newest of the machine's own cards counts, whichever way it came. */
function mergeBox({ p, claim, card, node }: ContactCard['boxes'][number], known: Contact | undefined): ContactBox {
  const before = known?.boxes.find((box) => box.p === p && box.nodeId === node.nodeId);
  const found = { p, claim, card, nodeId: node.nodeId, highestSerial: node.serial, cardExpiresAt: node.expiresAt };
  if (!before || before.highestSerial < node.serial) return found;
  const { highestSerial, cardExpiresAt } = before;
  return { ...found, card: before.card, highestSerial, cardExpiresAt };
}
