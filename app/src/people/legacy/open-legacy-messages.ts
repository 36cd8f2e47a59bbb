/*
 * Shows the NIP-04 messages that others have sent to the account in a sheet and has the browser
 * extension decrypt one when the person opens it. Events come from the default relay pool and are
 * screened by isReadable. open() passes a chosen one to the signer, and wordsOf and statusOf turn
 * the resulting states into text.
 */
import { utf8 } from '../../../../lib/crypto/bytes.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { shortNpub } from '../../account/short-npub.ts';
import type { Page } from '../../open/page.ts';
import type { ExtensionAccount } from '../messages-dialog/extension-account.ts';
import { createSealedMessages, type SealedMessage, type SealedMessages } from '../messages-dialog/sealed-messages.ts';
import { openMessagesSheet } from '../messages-dialog/sealed-messages-sheet.tsx';
import { isLegacyMessage, LEGACY_MESSAGE_KIND } from './legacy-message.ts';

/**
 * `expiresAt` can hold no value, so content of this kind never carries an expiry.
 */
type Content = { readonly text: string; readonly expiresAt?: never };

/**
 * Counts UTF-8 bytes of the decrypted text, whereas isLegacyMessage limits the characters of the
 * encrypted content.
 */
const LONGEST_TEXT_BYTES = 32_768;
const WARNING =
  'Legacy NIP-04 encryption. Relays can see the sender and recipient. Use a modern private conversation for sensitive ' +
  'messages.';

const LINES: Readonly<Record<SealedMessage<Content>['state'], string>> = {
  sealed: 'Encrypted. Open only if you want to ask your signer.',
  opening: 'Waiting for your signer…',
  opened: 'Opened on this device.',
  refused: 'Your signer did not open this message. You can choose to try again.',
};

/** Lets the person read what others have written to them in the old way. Nothing of it is kept. */
export function openLegacyMessages(
  { window, clock, relays }: Page,
  { pubkey: account, life: signedIn, capture }: ExtensionAccount,
  isBlocked: (pubkey: string) => boolean,
): void {
  async function open({ pubkey, content }: NostrEvent, isWanted: () => boolean): Promise<Content> {
    // The signer is captured anew for each message, and capture() throws once it no longer serves
    // the account. The answer stays `unknown` until the next line has checked its type and size.
    const text: unknown = await capture().decryptNip04(pubkey, content, isWanted);
    if (typeof text !== 'string' || utf8(text).length > LONGEST_TEXT_BYTES) throw new Error('That is no message.');
    return { text };
  }

  openMessagesSheet<Content>({
    document: window.document,
    clock,
    life: signedIn,
    id: 'legacyMessages',
    title: 'Legacy messages',
    lead: 'Choose Load legacy messages to read your configured account relays. Nothing is opened automatically.',
    note: WARNING,
    loadLabel: 'Load legacy messages',
    find: (life, onChange) =>
      createSealedMessages<Content>(life, {
        clock,
        openPool: () => relays.pool('default'),
        onChange,
        filter: { kinds: [LEGACY_MESSAGE_KIND], '#p': [account] },
        kept: [],
        // Asked with the current blocks at each call; a blocked sender is dropped before the event
        // is parsed.
        isReadable: (event) => !isBlocked(event.pubkey) && isLegacyMessage(event, account),
        // `life` is the one handed to `find`, not `signedIn`; its `current` reaches the signer as
        // `isWanted`.
        open: (event) => open(event, life.current),
      }),
    statusOf,
    wordsOf: ({ pubkey, createdAt, state, content }) => ({
      from: shortNpub(pubkey),
      sentAt: createdAt,
      line: LINES[state],
      ...(content && { text: content.text }),
    }),
  });
}

/**
 * A failed load hides every other status, and a waiting signer hides the count. One message with
 * `reading` at 'full' gives “1 legacy message received.”, then the note on sending and the hint to
 * load again.
 */
function statusOf({ reading, isOpening, all }: SealedMessages<Content>): string {
  if (reading === 'failed') return 'Legacy messages could not be loaded. Check your account and relay connection.';
  if (isOpening) return 'Waiting for your signer…';
  const count = `${all.length} legacy ${all.length === 1 ? 'message' : 'messages'} received.`;
  return `${count} No messages are sent from this view.${reading === 'full' ? ' Load again for older ones.' : ''}`;
}
