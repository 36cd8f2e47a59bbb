/*
 * Works out which message dialogs the signed-in account can open, as a list of at most two
 * entries. The returned function builds the list anew on each call, so it follows the account as
 * it stands then. The code behind a dialog is imported when its entry is opened, and the extension
 * account found for the list is handed on to it.
 */
import type { ActingPerson } from '../../account/acting-person.ts';
import type { Page } from '../../open/page.ts';
import type { PeopleInbox } from '../inbox/people-inbox.ts';
import { extensionAccount } from './extension-account.ts';
import type { NostrMessagesNeeds } from './open-nostr-messages.ts';

/** Messages that somebody can look for, and have opened one by one. */
export type ExtensionMessages = { readonly id: string; readonly label: string; open(): void };

export type ConnectNeeds = NostrMessagesNeeds & { inbox(): PeopleInbox | null };

/** Gives what the account's browser extension can open: nothing for whoever signs in another way. */
export function connectExtensionMessages(
  page: Page,
  { account }: Pick<ActingPerson, 'account'>,
  needs: ConnectNeeds,
): () => readonly ExtensionMessages[] {
  return () => {
    const extension = extensionAccount(account, page.clock);
    if (!extension) return [];
    const nostr: ExtensionMessages = {
      id: 'nostrAccountInboxEntry',
      label: 'Nostr messages…',
      async open() {
        // Array elements are evaluated in order, so the inbox is asked for after the import has
        // settled; if it is null by then, nothing opens.
        const [{ openNostrMessages }, inbox] = [await import('./open-nostr-messages.ts'), needs.inbox()];
        if (inbox) openNostrMessages(page, extension, inbox, needs);
      },
    };
    const legacy: ExtensionMessages = {
      id: 'legacyMessagesEntry',
      label: 'Legacy messages…',
      open: async () =>
        (await import('../legacy/open-legacy-messages.ts')).openLegacyMessages(page, extension, needs.isBlocked),
    };
    return [...(extension.opensNostr ? [nostr] : []), ...(extension.opensLegacy ? [legacy] : [])];
  };
}
