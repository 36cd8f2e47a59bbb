import type { KeptMap } from '../records/kept-map.ts';
import type { SavedRoom } from '../records/saved-room.ts';
import type { ChatInvitation } from './chat-invitation.ts';
import { type ChatRecord, invitationIn } from './chat-record.ts';

/** What this device knows of an account's private chats. */
export interface KeptChats {
  /** All private chats, by room. */
  readonly all: ReadonlyMap<string, ChatRecord>;
  save(roomId: string, record: ChatRecord): Promise<void>;
  /** Does nothing when the chat has gone. */
  change(roomId: string, change: Partial<ChatRecord>): Promise<void>;
  remove(roomId: string): Promise<void>;
}

export type KeptChatsNeeds = {
  readonly account: string;
  readonly records: Pick<KeptMap<ChatRecord>, 'all' | 'set'>;
  savedRooms(): readonly SavedRoom[];
  /** Whether a person is more than a stranger. */
  isKnown(pubkey: string): boolean;
};

const MOST_KEPT = 256;

export function createKeptChats({ account, records, savedRooms, isKnown }: KeptChatsNeeds): KeptChats {
  /** Strangers may send as many invitations as they like: theirs go first, and the oldest of them before the others. */
  async function makeSpace(): Promise<void> {
    if (records.all.size < MOST_KEPT) return;
    const saved = new Set(savedRooms().map(({ roomId }) => roomId));
    const rank = ({ sender, roomId }: ChatInvitation) =>
      sender !== account && !isKnown(sender) && !saved.has(roomId) ? 0 : saved.has(roomId) ? 1 : 2;
    const [first] = Array.from(records.all.values(), (record) => invitationIn(record, account)).sort(
      (a, b) => rank(a) - rank(b) || a.sentAt - b.sentAt,
    );
    if (first) await records.set(first.roomId, null);
  }

  return {
    get all() {
      return records.all;
    },
    async save(roomId, record) {
      if (!records.all.has(roomId)) await makeSpace();
      await records.set(roomId, record);
    },
    async change(roomId, change) {
      const record = records.all.get(roomId);
      if (record) await records.set(roomId, { ...record, ...change });
    },
    remove: (roomId) => records.set(roomId, null),
  };
}
