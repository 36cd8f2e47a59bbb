/*
 * Fills the shared messages sheet with gift-wrapped copies from the account's relays and with
 * those the inbox already holds. A press on a row runs `open`, which decrypts the copy through the
 * signer and then either keeps an invitation or puts the text into the inbox. What it returns
 * becomes the content of the row, which `wordsOf` turns into words and, for some, a button that
 * leads on to People. A throw on the way leaves the row refused, so it can be tried again.
 */
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { GIFT_WRAP_KIND, readGiftWrap } from '../../../../lib/gift-wrap/layers.ts';
import { openInboxCopy } from '../../../../lib/gift-wrap/open-copy.ts';
import type { OrdinaryMessage } from '../../../../lib/gift-wrap/ordinary-message.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { shortNpub } from '../../account/short-npub.ts';
import type { Page } from '../../open/page.ts';
import type { PeopleInbox, PeopleInboxNeeds } from '../inbox/people-inbox.ts';
import type { ExtensionAccount } from './extension-account.ts';
import { createSealedMessages, type SealedMessage, type SealedMessages } from './sealed-messages.ts';
import { type MessageWords, openMessagesSheet } from './sealed-messages-sheet.tsx';

export type NostrMessagesNeeds = Pick<PeopleInboxNeeds, 'isBlocked' | 'keepInvitation'> & {
  /** Shows what was written with somebody in People. */
  reply(pubkey: string): void;
  /** Shows the invitations that wait for an answer. */
  reviewInvitations(): void;
};

/**
 * The field that can never be set lets this type meet the bound of `createSealedMessages`. Having
 * no end, an invitation stays listed for as long as the sheet is open.
 */
type Invitation = { readonly isDeclined: boolean; readonly expiresAt?: never };
type Content = OrdinaryMessage | Invitation;

/**
 * `answered` is also the value before the first reading, but it is not shown then: the sheet
 * creates the list and starts reading in the same press, which sets `running` at once.
 */
const READING: Readonly<Record<SealedMessages<Content>['reading'], string>> = {
  running: 'Saved copies are available. Reading the selected account-message relays…',
  answered:
    'The relay query ended or timed out. This does not confirm that all inbox relays answered. Saved copies remain ' +
    'available; choose Open message to ask your signer.',
  silent:
    'Relay reading stopped after 30 seconds. Inbox completeness and authenticated-relay access are not confirmed. ' +
    'Saved copies remain available; refresh to read again.',
  full:
    'The inbox input limit was reached. Relay reading stopped; saved copies remain available. This is not a complete ' +
    'inbox history.',
  failed:
    'The selected relays could not be read. Saved copies remain available. Check the selected relay source before ' +
    'refreshing.',
};

const LINES: Readonly<Record<SealedMessage<Content>['state'], string>> = {
  sealed: 'Encrypted. Choose Open message to ask your signer.',
  opening: 'Waiting for your signer…',
  refused:
    'This copy could not be opened or kept. Your signer or invitation journal may be unavailable, or the copy may be ' +
    'blocked, expired or unsupported.',
  opened: '○ public. Message copy; this history does not record delivery or read receipts.',
};
const GROUP = 'Group text; group replies are not available here.';
const INVITED = 'Conversation invitation kept. Review it in People to open or dismiss it. No room has been joined.';
const DECLINED = 'This invitation was already dismissed. It has not been restored.';

/** Private messages also lie on relays that are not the account's inbox: here the person looks for them. */
export function openNostrMessages(
  { window, clock, relays }: Page,
  { pubkey: account, life: signedIn, capture }: ExtensionAccount,
  inbox: PeopleInbox,
  { isBlocked, keepInvitation, reply, reviewInvitations }: NostrMessagesNeeds,
): void {
  const now = () => nowSeconds(clock);

  async function open(copy: NostrEvent, isWanted: () => boolean): Promise<Content> {
    // Captured once for a press, so that the decryptions of one copy go through the same signer.
    // `isWanted` goes along with each of them and tells whether the sheet is still there.
    const signer = capture();
    const decrypt = (author: string, payload: string) => signer.decrypt(author, payload, isWanted);
    const opened = await openInboxCopy(copy, { account, decrypt, isBlocked, now });
    // False for anything but an invitation, so `keepInvitation` is not bothered with texts.
    const invitation = opened.kind === 'invitation' && (await keepInvitation(opened.rumor));
    if (invitation === 'open' || invitation === 'declined') return { isDeclined: invitation === 'declined' };
    // An invitation that was neither kept nor dismissed, such as one answered with `later`, ends
    // here too, since its kind is not `text`.
    if (opened.kind !== 'text') throw new Error(`It holds no message for this account: ${opened.kind}.`);
    // The inbox takes the message before it is marked as read. The person sees it here, so it
    // should not count as unread in People; the row does not wait for the marking.
    inbox.take(copy, opened);
    void inbox.markRead(new Set([opened.message.id]));
    return opened.message;
  }

  function wordsOf({ state, content }: SealedMessage<Content>): MessageWords {
    // There is no content while a copy is sealed, opening or refused, so the state alone chooses
    // the line.
    if (!content) return { from: 'Encrypted message or invitation copy', line: LINES[state] };
    if ('isDeclined' in content) {
      return content.isDeclined
        ? { from: 'Invitation', line: DECLINED }
        : { from: 'Invitation', line: INVITED, next: { label: 'Review invitation', run: reviewInvitations } };
    }
    // The group note needs more than two members: a message among three gets it, one between two
    // does not. Without a `peer` there is nobody to reply to, and the button is left out.
    const { author, sentAt, text, members, peer } = content;
    return {
      from: author === account ? 'You' : shortNpub(author),
      sentAt,
      text,
      line: members.length > 2 ? `${LINES.opened} ${GROUP}` : LINES.opened,
      ...(peer && { next: { label: 'Reply on Nostr', run: () => reply(peer) } }),
    };
  }

  openMessagesSheet<Content>({
    document: window.document,
    clock,
    life: signedIn,
    id: 'nostrInbox',
    title: 'Nostr messages',
    lead:
      'Account relay check. Choose Load account messages to read your configured account relays for older messages ' +
      'and invitations. This does not use or replace your published Nostr inbox list.',
    loadLabel: 'Load account messages',
    reloadLabel: 'Refresh account messages',
    find: (life, onChange) =>
      createSealedMessages<Content>(life, {
        clock,
        // A function rather than a pool, because every reading opens its own and closes it when it
        // ends.
        openPool: () => relays.pool('default'),
        onChange,
        filter: { kinds: [GIFT_WRAP_KIND], '#p': [account] },
        kept: Array.from(inbox.copies, ([id, content]) => {
          // Handed over as opened, so their text shows without a question to the signer. Reading
          // skips events whose id is already listed.
          const { author: pubkey, sentAt: createdAt } = content;
          return { id, pubkey, createdAt, state: 'opened', content };
        }),
        // Copies that fail this are passed over before they take one of the places that a reading
        // has.
        isReadable: (copy) => readGiftWrap(copy, account, now()) !== null,
        open: (copy) => open(copy, life.current),
      }),
    statusOf: ({ reading }) => `Account relay check. ${READING[reading]}`,
    wordsOf,
  });
}
