import type { AccountContext } from '../../account/account-context.ts';
import type { Page } from '../../open/page.ts';
import { INBOX_SCOPE } from '../../relays/identity-grants.ts';
import { createNostrDirectory, type NostrDirectory } from './directory.ts';
import type { InboxPool } from './read-relay.ts';

/** The relays that carry private messages. */
export type MessageRelays = {
  /** Who reads on which. */
  readonly directory: NostrDirectory;
  /** False for what the person's own circle runs: strangers are not to hear of it. */
  isPublicRelay(url: string): boolean;
  /** Opens a relay on which the account reads its messages. */
  openPool(url: string): InboxPool;
};

export function createMessageRelays({ clock, relays, profileRelays }: Page, account: AccountContext): MessageRelays {
  const isPublicRelay = (url: string) => !relays.circle.has(url);
  const directoryRelays = () => {
    const own = relays.configuration('default').flatMap(({ url, read }) => (read ? [url] : []));
    return [...new Set([...own, ...profileRelays])].filter(isPublicRelay);
  };

  return {
    directory: createNostrDirectory({ clock, openPool: () => relays.pool('nostr-directory', directoryRelays()) }),
    isPublicRelay,
    openPool(url) {
      const scope = INBOX_SCOPE + account.generation;
      const relay = [{ url, read: true, write: false }];
      return Object.assign(relays.pool(scope, relay), {
        identify() {
          const identity = account.current?.signer;
          const isUnheard = relays.grants.get(scope, url) === undefined;
          if (identity?.capabilities.canSignEvents && isUnheard) relays.grants.set(scope, url, identity, relay);
        },
      });
    },
  };
}
