import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { outerLink } from '../../../../lib/links/own-links.ts';
import type { SignedInPerson } from '../../account/while-signed-in.ts';
import { accountSigner } from '../../account/who-goes-in.ts';
import type { Page } from '../../open/page.ts';
import type { KnownPeople } from '../known-people.ts';
import type { PeopleOffers } from '../pane/host.ts';
import { openMyCard, openPasteCard } from './card-sheets.tsx';
import { writeMyCard } from './own-card.ts';

export type OfferCardsNeeds = { readonly known: KnownPeople; readonly offers: PeopleOffers };

/** The cards that people hand to each other: this person's own, and those of others. */
export function offerContactCards(person: SignedInPerson, page: Page, { known, offers }: OfferCardsNeeds): void {
  const { pubkey: account, records } = person;
  const { clock, relays, linkBase, webOrigin } = page;
  const { document } = page.window;
  const { signEvent: sign } = accountSigner(person.account, account);

  async function writeCard(): Promise<string> {
    if (!person.account.current) await person.reconnect();
    const link = await writeMyCard({
      account,
      records,
      clock,
      linkBase,
      name: person.name(),
      sign,
      relays: relays.configuration('default').flatMap(({ url, read, write }) => (read && write ? [url] : [])),
    });
    return outerLink(link, webOrigin);
  }

  offers.add(person, {
    showMyCard: () => openMyCard(document, writeCard),
    pasteCard() {
      const people = known.current;
      if (!people) return;
      openPasteCard(document, {
        book: people.cards,
        boxes: people.boxes,
        isBlocked: known.isBlocked,
        life: person,
        confirm: (question) => page.dialogs.confirmInRoom(person, question),
        now: () => nowSeconds(clock),
      });
    },
  });
}
