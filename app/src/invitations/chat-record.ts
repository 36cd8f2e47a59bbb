import { isRecord, isWholeNumber } from '../../../lib/check.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { type Rumor, readRumor } from '../../../lib/gift-wrap/layers.ts';
import { type NostrEvent, readEvent } from '../../../lib/nostr/event.ts';
import { type ChatInvitation, parseInvitationRumor } from './chat-invitation.ts';

/** What this device knows of a private chat, from its invitation on. */
export type ChatRecord = {
  readonly rumor: Rumor;
  /** The invitation is not sealed yet. The other person does not know of the room. */
  readonly isBegun: boolean;
  readonly isDeclined: boolean;
  /** When each of the two was first seen there by the other, or has written there. */
  readonly usedAt: ReadonlyMap<string, Seconds>;
  /** Sealed copies that no relay has yet. */
  readonly unsent: { readonly theirs: NostrEvent | null; readonly mine: NostrEvent | null };
};

export const NOTHING_UNSENT: ChatRecord['unsent'] = { theirs: null, mine: null };

export const newChatRecord = (rumor: Rumor, unsent = NOTHING_UNSENT): ChatRecord => ({
  rumor,
  unsent,
  isBegun: false,
  isDeclined: false,
  usedAt: new Map(),
});

/** What was kept for an account. */
export const chatRecordReader =
  (account: string, now: () => Seconds) =>
  (value: unknown): ChatRecord | null => {
    if (!isRecord(value) || !isRecord(value.rumor)) return null;
    const { isBegun, isDeclined, usedAt, unsent } = value;
    const rumor = readRumor(value.rumor, String(value.rumor.pubkey), account, now());
    if (!rumor || !parseInvitationRumor(rumor, account)) return null;
    return {
      rumor,
      isBegun: isBegun === true,
      isDeclined: isDeclined === true,
      usedAt: new Map(isRecord(usedAt) ? Object.entries(usedAt).filter(isUse) : []),
      unsent: isRecord(unsent) ? { theirs: readEvent(unsent.theirs), mine: readEvent(unsent.mine) } : NOTHING_UNSENT,
    };
  };

const isUse = (entry: [string, unknown]): entry is [string, number] => isWholeNumber(entry[1]);

/** Gives the record in the form in which it is kept. */
export const writeChatRecord = ({ usedAt, ...record }: ChatRecord): unknown => ({
  ...record,
  usedAt: Object.fromEntries(usedAt),
});

export const invitationIn = ({ rumor }: ChatRecord, account: string): ChatInvitation =>
  parseInvitationRumor(rumor, account) as ChatInvitation;
