import type { PublicWay } from '../../../../lib/mls/revocation/outbox.ts';
import type { AccountContext } from '../../account/account-context.ts';
import type { Person } from '../../account/person.ts';
import { sealingSigner } from '../../account/sealing-signer.ts';
import type { Page } from '../../open/page.ts';
import { actingPerson } from '../../open/page-parts.ts';
import type { PageInbox } from '../../people/inbox/connect-inbox.ts';
import { peopleInbox } from '../../people/page-parts.ts';
import { canSeal } from '../../people/rules.ts';
import { publishToPublicRelays } from '../../relays/public-publish.ts';

/** How the signed-in account asks keepers, over relays, to take out its lost devices. */
export interface RequestWay {
  /** False when the account's signer cannot seal a request. */
  readonly isPossible: boolean;
  /** The way ends when the account may no longer use public relays. Throws the sentence that is shown. */
  open(): PublicWay;
}

export const CANNOT_SEAL = 'This account needs a signer with private-message encryption to send the request.';

type WayNeeds = {
  readonly page: Pick<Page, 'clock' | 'random' | 'relays' | 'network'>;
  readonly people: { readonly account: AccountContext; readonly current: Pick<Person, 'reconnect'> };
  readonly inbox: Pick<PageInbox, 'directory' | 'isPublicRelay'>;
};

export const requestWayOf = (page: Page): RequestWay =>
  createRequestWay({ page, people: actingPerson.of(page), inbox: peopleInbox.of(page) });

export function createRequestWay({ page, people, inbox }: WayNeeds): RequestWay {
  const { clock, random, relays, network } = page;
  const { account } = people;
  const isPossible = () => account.current !== null && canSeal(account.current);
  return {
    get isPossible() {
      return isPossible();
    },

    open() {
      const { current } = account;
      if (!current || !isPossible()) throw new Error(CANNOT_SEAL);
      network.requireNostr();
      const isCurrent = network.current();
      const signer = sealingSigner(current.pubkey, { clock, account, reconnect: () => people.current.reconnect() });
      return {
        signer: {
          pubkey: signer.pubkey,
          encrypt: (reader, text) => signer.encrypt(reader, text, isCurrent),
          signEvent: (event) => signer.signEvent(event, isCurrent),
        },
        random,
        async relaysOf(keeper) {
          const published = (await inbox.directory.lookUp([keeper])).get(keeper);
          if (published) return published.relays.filter(inbox.isPublicRelay);
          throw new Error('The keeper directory lookup did not complete. No revocation request was sent.');
        },
        async publish({ event, relays: urls }) {
          const openPool = (url: string) => relays.pool('nostr-message', [{ url, read: false, write: true }]);
          await publishToPublicRelays({ event, relays: urls, isCurrent, openPool });
        },
      };
    },
  };
}
