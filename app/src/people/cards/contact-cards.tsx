import { useState } from 'preact/hooks';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import { formatDate } from '../../../../lib/ui/dates.ts';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import { npubOf, shortNpub } from '../../account/short-npub.ts';
import type { BoxChecker } from '../boxes/checker.ts';
import type { Contact, ContactBook, ContactBox } from '../contact-book.ts';

export type ContactCardsNeeds = {
  readonly book: Pick<ContactBook, 'list' | 'forget'>;
  readonly boxes: Pick<BoxChecker, 'isOn' | 'setOn' | 'messageOf'>;
  now(): Seconds;
  isBlocked(pubkey: string): boolean;
  confirm(question: Question): Promise<boolean>;
};

/** Who has handed this person their card, with the machines that keep messages for them. */
export function ContactCards(needs: ContactCardsNeeds) {
  const { book, isBlocked } = needs;
  const cards = book.list.filter(({ pubkey }) => !isBlocked(pubkey));
  if (cards.length === 0) return null;
  return (
    <section aria-labelledby="contactCardsTitle">
      <h3 id="contactCardsTitle">Contact cards</h3>
      <ul id="contactList" aria-labelledby="contactCardsTitle">
        {cards.map((card) => (
          <Card key={card.pubkey} card={card} {...needs} />
        ))}
      </ul>
    </section>
  );
}

type CardProps = ContactCardsNeeds & { readonly card: Contact & { readonly pubkey: string } };

function Card({ card, ...needs }: CardProps) {
  const { pubkey, expires, readAt, boxes } = card;
  const isOver = expires <= needs.now();
  const name = card.name ?? shortNpub(pubkey);

  async function forget(): Promise<void> {
    const message =
      'Their card and saved box details will be removed from this device. Their key is not blocked; a new card adds them back.';
    const question = { title: `Forget ${name}’s card?`, message, confirmLabel: 'Forget card', danger: true };
    if (await needs.confirm(question)) await needs.book.forget(pubkey);
  }

  return (
    <li>
      <div class="row">
        <PersonAvatar pubkey={pubkey} name={name} picture={null} />
        <span class="row-title" dir="auto" title={npubOf(pubkey)}>
          {name}
        </span>
        <span class="row-line">
          {shortNpub(pubkey)} · card {isOver ? `expired ${formatDate(expires)}` : `read ${formatDate(readAt)}`}
        </span>
        <button class="row-end" type="button" aria-label={`Forget ${name}’s card`} onClick={() => void forget()}>
          Forget
        </button>
      </div>
      {boxes.map((box) => (
        <Box key={box.p} {...needs} box={box} isOver={isOver} contact={pubkey} />
      ))}
    </li>
  );
}

type BoxProps = Pick<ContactCardsNeeds, 'boxes' | 'confirm'> & {
  readonly box: ContactBox;
  readonly contact: string;
  readonly isOver: boolean;
};

const CHECK_BOX = {
  title: 'Check this box?',
  message:
    'Your default read relays will see this box’s key and its keeper’s claim. Checking continues on this device until you stop or replace the contact card. A verified endpoint can label messages using an existing relay connection; checking does not change where your room sends messages.',
  confirmLabel: 'Check box',
};

function Box({ boxes, confirm, box, contact, isOver }: BoxProps) {
  const [problem, setProblem] = useState<string | null>(null);
  const isOn = boxes.isOn(box);

  async function toggle(): Promise<void> {
    if (!isOn && !(await confirm(CHECK_BOX))) return;
    setProblem(await boxes.setOn(contact, box, !isOn).then(() => null, messageOf));
  }

  return (
    <div class="contact-box">
      <p class={problem ? 'error' : 'hint'} role="status">
        Box {shortNpub(box.p)}. {problem ?? boxes.messageOf(box)}
      </p>
      <button type="button" disabled={isOver && !isOn} onClick={() => void toggle()}>
        {isOn ? 'Stop checking box' : 'Check box status'}
      </button>
    </div>
  );
}
