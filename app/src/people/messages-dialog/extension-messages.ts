import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { type CapturedAccountSigner, captureAccountSigner } from '../../account/account-signer.ts';
import type { ActingPerson } from '../../account/acting-person.ts';
import type { Page } from '../../open/page.ts';
import type { NostrMessagesNeeds } from './open-nostr-messages.ts';
import type { SealedMessagesNeeds } from './sealed-messages.ts';

export type ExtensionMessagesNeeds = Pick<SealedMessagesNeeds<unknown>, 'openPool'> & {
  readonly document: Document;
  readonly clock: Clock;
  /** Whose messages they are, and how long that account is signed in. */
  readonly account: string;
  readonly life: Pick<Life, 'signal'>;
  /** For one message. Throws when the extension no longer serves the account. */
  capture(): CapturedAccountSigner;
  isBlocked(pubkey: string): boolean;
};

/** Messages that somebody can look for, and have opened one by one. */
export type ExtensionMessages = { readonly id: string; readonly label: string; open(): void };

export type ConnectNeeds = Pick<ExtensionMessagesNeeds, 'isBlocked'> &
  Pick<NostrMessagesNeeds, 'keepInvitation' | 'reply' | 'reviewInvitations'> & {
    inbox(): NostrMessagesNeeds['inbox'] | null;
  };

/** Gives what the account's browser extension can open: nothing for whoever signs in another way. */
export function connectExtensionMessages(
  { window, clock, relays }: Page,
  { account }: Pick<ActingPerson, 'account'>,
  { inbox, isBlocked, keepInvitation, reply, reviewInvitations }: ConnectNeeds,
): () => readonly ExtensionMessages[] {
  return () => {
    const { current, life } = account;
    if (current?.method !== 'nip07') return [];
    const { nip04, nip44 } = current.signer;
    const needs: ExtensionMessagesNeeds = {
      document: window.document,
      clock,
      account: current.pubkey,
      life,
      isBlocked,
      openPool: () => relays.pool('default'),
      capture() {
        const signer = captureAccountSigner(current, {
          current: () => account.current,
          nowMs: clock.nowMs,
          encrypts: nip44 !== undefined,
        });
        if (!signer) throw new Error('The account’s signer has gone.');
        return signer;
      },
    };
    const nostr: ExtensionMessages = {
      id: 'nostrAccountInboxEntry',
      label: 'Nostr messages…',
      async open() {
        const [{ openNostrMessages }, own] = [await import('./open-nostr-messages.ts'), inbox()];
        if (own) openNostrMessages({ ...needs, inbox: own, keepInvitation, reply, reviewInvitations });
      },
    };
    const legacy: ExtensionMessages = {
      id: 'legacyMessagesEntry',
      label: 'Legacy messages…',
      open: async () => (await import('../legacy/open-legacy-messages.ts')).openLegacyMessages(needs),
    };
    return [...(nip44 ? [nostr] : []), ...(nip04 ? [legacy] : [])];
  };
}
