import type { OrdinaryMessage } from '../../../../lib/gift-wrap/ordinary-message.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';

/** What is known of an own message: nothing yet, that it was sent, or that the person's other devices can read it too. */
export type SendStatus = 'unconfirmed' | 'copy-unconfirmed' | 'sent';

export type ThreadMessage = OrdinaryMessage & { readonly sendStatus?: SendStatus };

/** What the person and somebody else have written to each other, the oldest first. */
export type InboxThread = {
  readonly peer: string;
  readonly messages: readonly ThreadMessage[];
  /** Messages of the other one that the person has not seen. */
  readonly unread: number;
  /** How many the person has written. */
  readonly sent: number;
};

/** Why the inbox does not bring everything at the moment. Buttons go by the code, people read the text. */
export type InboxStatus = {
  readonly code:
    | 'networkOff'
    | 'off'
    | 'offline'
    | 'connecting'
    | 'otherWindow'
    | 'noRelays'
    | 'relaysUnchecked'
    | 'signerRefused'
    | 'signerCannot'
    | 'moreWaiting'
    | 'incomplete'
    | 'notSaved';
  readonly text: string;
};

/** A message that the person has written, and the copy of it for their own devices. */
export type OutgoingMessage = {
  readonly message: OrdinaryMessage;
  readonly copy: NostrEvent;
  readonly status: SendStatus;
};

/** The private messages of one account. It lives as long as the account acts here. */
export interface PeopleInbox {
  /** Those with unread messages come first. */
  readonly threads: readonly InboxThread[];
  /** Null when all is well. */
  readonly status: InboxStatus | null;
  onChange(listener: () => void): () => void;
  recordOutgoing(outgoing: OutgoingMessage): void;
  /** By their ids. Gives whether it could be kept. */
  markRead(messages: ReadonlySet<string>): Promise<boolean>;
  refresh(): void;
}
