import { useEffect, useRef, useState } from 'preact/hooks';
import type { Life } from '../../../../lib/flow/life.ts';
import { firstLinkIn } from '../../../../lib/links/text-links.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { copyLink } from '../../../../lib/ui/copy-link.ts';
import { LinkCode } from '../../../../lib/ui/link-code.tsx';
import { pasteLinesApart } from '../../../../lib/ui/paste-apart.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { BoxChecker } from '../boxes/checker.ts';
import type { CardStored, ContactBook } from '../contact-book.ts';
import { ContactCards, type ContactCardsNeeds } from './contact-cards.tsx';

/** What became of a card, in words. */
export function cardOutcome(stored: CardStored): string {
  if (!stored.ok) return `${stored.words} (step ${stored.step}: ${stored.reason})`;
  const { contact, isReplaced } = stored;
  const count = contact.boxes.length;
  const boxes = count === 0 ? 'no box' : count === 1 ? 'one box' : `${count} boxes`;
  const relays = `${contact.relays.length} public relay${contact.relays.length === 1 ? '' : 's'}`;
  return `${isReplaced ? 'Updated' : 'Added'} ${contact.name ?? 'somebody without a name'}: ${boxes}, ${relays}.`;
}

export type PasteCardNeeds = ContactCardsNeeds & {
  readonly book: ContactBook;
  readonly boxes: BoxChecker;
  /** The account that keeps the cards. */
  readonly life: Pick<Life, 'signal'>;
};

/** Takes the card that somebody has handed to this person, and shows those that are here. */
export function openPasteCard(document: Document, { life, ...needs }: PasteCardNeeds): void {
  openSheet(document, {
    id: 'peopleCardDialog',
    label: 'peopleCardTitle',
    focus: '#contactCard',
    closedBy: 'closerequest',
    life,
    view(sheet) {
      for (const { onChange } of [needs.book, needs.boxes]) sheet.onClose(onChange(sheet.redraw));
      return () => <PasteCard {...needs} close={sheet.close} />;
    },
  });
}

const CLOSE_MS = 900;

type PasteCardProps = Omit<PasteCardNeeds, 'life'> & { close(): void };

function PasteCard({ close, ...cards }: PasteCardProps) {
  const { book } = cards;
  const field = useRef<HTMLInputElement>(null);
  const [outcome, setOutcome] = useState<CardStored | null>(null);
  const [isBusy, setBusy] = useState(false);

  async function submit(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    setBusy(true);
    const stored = await book.storeContactCard(firstLinkIn(field.current?.value ?? ''));
    setOutcome(stored);
    setBusy(false);
    if (!stored.ok) return field.current?.focus();
    if (field.current) field.current.value = '';
    // long enough to be read
    setTimeout(close, CLOSE_MS);
  }

  return (
    <form autocomplete="off" noValidate onSubmit={(event) => void submit(event)}>
      <SheetPage
        id="peopleCardTitle"
        title="Add a contact"
        close={close}
        buttons={
          <button class="primary" type="submit" disabled={isBusy}>
            Add contact
          </button>
        }
      >
        <p>Paste the contact card or link the person gave you. Reading it needs nothing from the network.</p>
        <div class="field">
          <label for="contactCard">Contact card or its link</label>
          <input
            id="contactCard"
            ref={field}
            spellcheck={false}
            placeholder="Paste a contact card or its link"
            aria-invalid={outcome?.ok === false}
            aria-describedby="contactCardStatus"
            onPaste={pasteLinesApart}
            onInput={() => setOutcome(null)}
          />
          <p id="contactCardStatus" class={outcome?.ok === false ? 'error' : 'hint'} role="status">
            {outcome && cardOutcome(outcome)}
          </p>
        </div>
        <ContactCards {...cards} />
      </SheetPage>
    </form>
  );
}

/** Shows this person's own card. `write` rejects with the sentence to show. */
export function openMyCard(document: Document, write: () => Promise<string>): void {
  openSheet(document, {
    id: 'peopleMyCard',
    label: 'peopleMyCardTitle',
    view: ({ close }) => <MyCard write={write} close={close} />,
  });
}

const HAND_OVER =
  'Hand it to the person it is for. A card lets its holder reach you: never post it to a relay, a profile or a website.';

function MyCard({ write, close }: { write(): Promise<string>; close(): void }) {
  const field = useRef<HTMLInputElement>(null);
  const [link, setLink] = useState<string | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const [label, setLabel] = useState('Copy card');
  useEffect(() => {
    write().then(setLink, (error) => setProblem(messageOf(error)));
  }, []);
  const copy = async () => {
    if (field.current && (await copyLink(field.current))) setLabel('Copied');
  };
  return (
    <SheetPage
      id="peopleMyCardTitle"
      title="My card"
      close={close}
      buttons={
        <button class="primary" type="button" disabled={link === null} onClick={() => void copy()}>
          {label}
        </button>
      }
    >
      <p class={problem ? 'error' : undefined} role="status">
        {problem ?? HAND_OVER}
      </p>
      {link && (
        <>
          <LinkCode link={link} />
          <div class="field">
            <label for="myCardLink">My contact card link</label>
            <input
              id="myCardLink"
              ref={field}
              value={link}
              readOnly
              onFocus={(event) => event.currentTarget.select()}
            />
          </div>
        </>
      )}
    </SheetPage>
  );
}
