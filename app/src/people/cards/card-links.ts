import { readContactCard } from '../../../../lib/contact-cards/contact-card.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { shortNpub } from '../../account/short-npub.ts';
import type { Page } from '../../open/page.ts';
import type { KnownPeople } from '../known-people.ts';
import { cardOutcome } from './card-sheets.tsx';

const SIGNED_OUT = 'Sign in with Nostr to add contacts.';

/** Whether a link carries a contact card, also one that can't be used. */
export function isCardLink(link: string, now: number): boolean {
  const answer = readContactCard(link, now);
  return answer.ok || answer.step > 1;
}

/** Gives what takes a link by which somebody becomes a contact, and tells whether it is one. */
export function createCardLinks(
  { clock, dialogs, showStatus }: Pick<Page, 'clock' | 'dialogs' | 'showStatus'>,
  known: Pick<KnownPeople, 'current'>,
): (link: string) => boolean {
  let isAsking = false;

  /** Any page on the web can open a link, and whoever is a contact is shown with name and picture: the person says so first. */
  async function askToAdd(link: string): Promise<void> {
    const people = known.current;
    if (!people) return showStatus({ kind: 'problem', text: SIGNED_OUT });
    const answer = readContactCard(link, nowSeconds(clock));
    if (answer.ok) {
      const { p, name = 'this person' } = answer.card;
      const isWanted = await dialogs.confirmAction({
        title: `Add ${name} to your contacts?`,
        message: `Their key is ${shortNpub(p)}. The name is what they call themselves.`,
        confirmLabel: 'Add contact',
      });
      if (!isWanted || known.current !== people) return;
    }
    const stored = await people.cards.storeContactCard(link);
    const text = stored.ok
      ? `${stored.contact.name ?? shortNpub(stored.pubkey)} is in your contacts on this device.`
      : cardOutcome(stored);
    showStatus({ kind: stored.ok ? 'done' : 'problem', text });
  }

  return (link) => {
    const isCard = isCardLink(link, nowSeconds(clock));
    // whoever opens many has one question before them
    if (!isCard || isAsking) return isCard;
    isAsking = true;
    void askToAdd(link).finally(() => {
      isAsking = false;
    });
    return true;
  };
}
