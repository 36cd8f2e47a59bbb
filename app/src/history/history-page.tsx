import { useEffect, useLayoutEffect, useState } from 'preact/hooks';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import type { ActingPerson } from '../account/acting-person.ts';
import { shortNpub } from '../account/short-npub.ts';
import type { Page } from '../open/page.ts';
import { ContactCards } from '../people/cards/contact-cards.tsx';
import type { KnownPeople } from '../people/known-people.ts';
import type { WindowHistory } from './connect-history.ts';
import { RecoveryPanel } from './recovery-panel.tsx';
import { SearchPanel } from './search-panel.tsx';

type HistoryPageProps = Pick<Page, 'clock' | 'dialogs'> & {
  readonly people: Pick<ActingPerson, 'account'>;
  readonly known: KnownPeople;
  history(): Promise<WindowHistory>;
};

/** What somebody can do with all that their Nostr account has written, and what was written to it. */
export function HistoryPage({ history, people, known, clock, dialogs }: HistoryPageProps) {
  const [opened, setOpened] = useState<WindowHistory | null>(null);
  const [, redraw] = useState({});
  useEffect(() => void history().then(setOpened), []);
  // before anybody can press what is drawn
  useLayoutEffect(() => opened?.onChange(() => redraw({})), [opened]);
  const here = opened?.current;
  const account = people.account.remembered?.pubkey;
  if (!here || account === undefined) return null;

  const cards = known.current?.cards;
  const own = cards?.list.filter(({ pubkey }) => pubkey === account) ?? [];
  return (
    <>
      <RecoveryPanel
        recovery={here.recovery}
        canSeal={people.account.current?.signer.capabilities.hasNip44 !== false}
      />
      {cards && known.current && (
        <ContactCards
          book={{ list: own, forget: cards.forget }}
          boxes={known.current.boxes}
          now={() => nowSeconds(clock)}
          isBlocked={() => false}
          confirm={dialogs.confirmAction}
        />
      )}
      <SearchPanel
        history={here.search}
        nameOf={(pubkey) => (pubkey === account ? 'You' : (known.nameOf(pubkey) ?? shortNpub(pubkey)))}
      />
    </>
  );
}
