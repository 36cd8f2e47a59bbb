import type { LargeRecords } from '../../../../lib/storage/large-records.ts';
import type { AccountContext } from '../../account/account-context.ts';
import type { Page } from '../../open/page.ts';
import { INBOX_SCOPE } from '../../relays/identity-grants.ts';
import { createNostrDirectory, type NostrDirectory } from './directory.ts';
import { createKeptLists } from './kept-lists.ts';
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

/** `listsOf` gives what this device keeps of people's lists for an account. Without it, they end with the window. */
export function createMessageRelays(
  { clock, relays, profileRelays }: Page,
  account: AccountContext,
  listsOf?: (pubkey: string) => LargeRecords,
): MessageRelays {
  const isPublicRelay = (url: string) => !relays.circle.has(url);
  function openDirectory(use: 'read' | 'write') {
    const own = relays.configuration('default').flatMap((relay) => (relay[use] ? [relay.url] : []));
    return relays.pool('nostr-directory', [...new Set([...own, ...profileRelays])].filter(isPublicRelay));
  }
  const kept =
    listsOf &&
    createKeptLists({
      clock,
      current() {
        const { pubkey } = account.remembered ?? {};
        return pubkey === undefined ? null : { account: pubkey, records: listsOf(pubkey) };
      },
      openPool: () => openDirectory('write'),
    });

  return {
    directory: createNostrDirectory({ clock, openPool: () => openDirectory('read'), kept }),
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
