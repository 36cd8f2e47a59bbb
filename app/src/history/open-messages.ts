import { type Clock, nowSeconds, pause } from '../../../lib/flow/clock.ts';
import { readGiftWrap } from '../../../lib/gift-wrap/layers.ts';
import type { OpenedCopy } from '../../../lib/gift-wrap/open-copy.ts';
import type { OrdinaryMessage } from '../../../lib/gift-wrap/ordinary-message.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { INBOX_SECONDS } from '../people/inbox/kept-copies.ts';
import type { PeopleInbox } from '../people/inbox/people-inbox.ts';
import { openedMessage } from './index-events.ts';

type MessageOpenerNeeds = {
  readonly account: string;
  readonly clock: Clock;
  readonly inbox: Pick<PeopleInbox, 'copies' | 'createOpener' | 'take'>;
};

/** By the copy in which it came. What is missing holds no message that can be kept. */
export type OpenedMessages = ReadonlyMap<string, OrdinaryMessage>;

const AT_ONCE = 256;
const PATIENCE_MS = [2000, 5000, 10_000];
const SIGNER_AWAY = 'Your signer did not open all messages. Check that it is on and online, then go on.';

/**
 * Opens old private messages, and takes from People what is open there. Rejects when the signer is in trouble: that says nothing
 * about the messages, so nothing of them may be given up.
 */
export function createMessageOpener({ account, clock, inbox }: MessageOpenerNeeds) {
  const opened = new Map<string, OpenedCopy>();
  const opener = inbox.createOpener({
    take(copy, content) {
      opened.set(copy.id, content);
      // older ones would stand there as unread
      if (copy.created_at > nowSeconds(clock) - INBOX_SECONDS) inbox.take(copy, content);
    },
    onChange() {},
  });

  async function openSome(copies: readonly NostrEvent[]): Promise<void> {
    for (const copy of copies) opener.add(copy);
    for (const wait of PATIENCE_MS) {
      await opener.settled();
      if (opener.isEmpty) return;
      if (opener.signer !== 'answers') throw new Error(SIGNER_AWAY);
      // it failed with some and opened others
      await pause(clock, wait);
    }
  }

  opener.start();
  return {
    async open(copies: readonly NostrEvent[]): Promise<OpenedMessages> {
      const known = inbox.copies;
      const closed = copies.filter((copy) => !known.has(copy.id) && readGiftWrap(copy, account, nowSeconds(clock)));
      for (let at = 0; at < closed.length; at += AT_ONCE) await openSome(closed.slice(at, at + AT_ONCE));
      const messages = new Map<string, OrdinaryMessage>();
      for (const { id } of copies) {
        const message = openedMessage(opened.get(id)) ?? known.get(id);
        if (message && message.expiresAt === undefined) messages.set(id, message);
      }
      opened.clear();
      return messages;
    },
    close: opener.stop,
  };
}
