import type { Clock, Seconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { Rumor } from '../../../lib/gift-wrap/layers.ts';
import { readersOf } from '../../../lib/gift-wrap/strict-event.ts';
import type { InvitationKept } from '../people/inbox/people-inbox.ts';
import type { KeptMap } from '../records/kept-map.ts';
import type { SavedRoom } from '../records/saved-room.ts';
import { type ChatBeginnerNeeds, createChatBeginner, type RoomsForTwo } from './begin-chat.ts';
import { type ChatInvitation, parseInvitationRumor } from './chat-invitation.ts';
import { type ChatRecord, invitationIn, newChatRecord } from './chat-record.ts';
import { createChatFinder, type FoundChat, type PrivateChat } from './find-chats.ts';
import { createKeptChats } from './kept-chats.ts';
import { createInvitationSender, type InvitationSenderNeeds } from './send-invitations.ts';

export interface PrivateChats {
  readonly opened: Promise<void>;
  /** The one that both choose, if the person wants it: null after they have declined or forgotten it. */
  with(peer: string): PrivateChat | null;
  /** All that stand in the list of rooms, by the other person. */
  people(): readonly (readonly [peer: string, chat: PrivateChat])[];
  /** Whether the person knows of it, whatever they have made of it. */
  knows(roomId: string): boolean;
  /** What others have sent, and the person has not answered. Those of strangers come last. */
  readonly invitations: readonly Pick<ChatInvitation, 'roomId' | 'sender' | 'sentAt'>[];
  /** Whether the person has chosen to know that account, or has written to them. */
  isKnown(pubkey: string): boolean;
  /** Some of their own have reached no relay for a while. */
  readonly isLate: boolean;
  /** What became of the person's own invitation to this chat, while the other one has not been there. */
  sentTo(roomId: string): SentInvitation | null;
  /**
   * Gives the chat that there is, or makes one and invites the other. It is called like them: `name` counts where this person knows no
   * better. Rejects with the sentence to show.
   */
  start(peer: string, name?: string): Promise<PrivateChat>;
  decline(roomId: string): Promise<void>;
  /** An invitation out of a sealed message. */
  keep(rumor: Rumor): Promise<InvitationKept>;
  /** One of the two was seen in the chat by the other, or has written there. */
  noteUse(roomId: string, who: string, at: Seconds): void;
  /** There may be a connection again. */
  wake(): void;
  onChange(listener: () => void): () => void;
}

export type SentInvitation = { readonly state: 'sending' | 'late' | 'sent' } & Pick<ChatInvitation, 'sentAt'>;

export type PrivateChatsNeeds = {
  readonly account: string;
  readonly clock: Clock;
  readonly lock: Lock;
  readonly records: KeptMap<ChatRecord>;
  readonly people: {
    /** Settles when it is known who is blocked. */
    readonly ready: Promise<unknown>;
    isBlocked(pubkey: string): boolean;
    /** Whether a person is more than a stranger. */
    isKnown(pubkey: string): boolean;
  };
  readonly rooms: RoomsForTwo & {
    saved(): readonly SavedRoom[];
    /** The rooms that the list has at hand: a moment old. */
    listed(): readonly SavedRoom[];
    /** The person has forgotten it, on any of their devices. */
    isForgotten(roomId: string): boolean;
  };
  readonly seal: ChatBeginnerNeeds['seal'];
  readonly publish: InvitationSenderNeeds['publish'];
};

const STARTING = 'A private conversation is already opening.';

export function createPrivateChats(life: Life, needs: PrivateChatsNeeds): PrivateChats {
  const { account, clock, lock, records, rooms, seal, publish } = needs;
  const { ready, isBlocked, isKnown } = needs.people;
  const changes = createListeners('private chats');
  const opened = Promise.all([records.opened, ready]).then(() => {});
  const kept = createKeptChats({ account, records, isKnown, savedRooms: rooms.saved });
  const findChats = createChatFinder({ account, clock, kept, isForgotten: rooms.isForgotten });
  const sender = createInvitationSender(life, {
    account,
    clock,
    kept,
    isBlocked,
    publish,
    onLate: changes.tell,
  });
  const beginner = createChatBeginner(life, { account, clock, kept, rooms, isBlocked, seal });
  let isStarting = false;

  /** Another window may be at it just now. */
  const inTurn = <T>(work: () => Promise<T>) => lock(`quendle.private-chats.${account}`, work);

  /** The other one has invited this person, who has not answered. */
  const isOffered = (peer: string, { inviter, isSaved, isDeclined, isForgotten }: FoundChat) =>
    inviter === peer && !(isSaved || isDeclined || isForgotten || isBlocked(peer));

  async function begin(peer: string, name?: string): Promise<PrivateChat> {
    const chat = await beginner.begin(peer, name);
    sender.send();
    return chat;
  }

  async function open(peer: string, name?: string): Promise<PrivateChat> {
    const chat = findChats(rooms.saved()).get(peer);
    if (!chat) return begin(peer, name);
    // the other one only learns by another invitation that this person reads there no more
    if (chat.isForgotten && chat.usedAt.has(account)) {
      await begin(peer, name);
      // they may have invited this person meanwhile
      return findChats(rooms.saved()).get(peer) as PrivateChat;
    }
    // one that was declined as well: the other one writes there
    if (chat.isDeclined) await kept.change(chat.roomId, { isDeclined: false });
    return chat;
  }

  void opened.then(sender.send);
  opened
    .then(() => inTurn(beginner.discardBegun))
    .catch((error) => console.warn('Chats without an invitation are still there:', error));
  life.onClose(records.onChange(changes.tell));
  return {
    opened,
    with(peer) {
      const chat = findChats(rooms.listed()).get(peer);
      return chat && (chat.isSaved || isOffered(peer, chat)) ? chat : null;
    },
    people: () => [...findChats(rooms.listed())].filter(([, { isSaved }]) => isSaved),
    knows: (roomId) =>
      kept.all.has(roomId) || rooms.isForgotten(roomId) || rooms.saved().some((room) => room.roomId === roomId),
    get invitations() {
      const offered = [...findChats(rooms.listed())].filter(([peer, chat]) => isOffered(peer, chat));
      return offered
        .map(([peer, { roomId, sentAt }]) => ({ sender: peer, roomId, sentAt }))
        .sort((a, b) => Number(isKnown(b.sender)) - Number(isKnown(a.sender)) || b.sentAt - a.sentAt);
    },
    isKnown,
    get isLate() {
      return sender.late.size > 0;
    },
    sentTo(roomId) {
      const record = kept.all.get(roomId);
      if (!record || record.isBegun) return null;
      const { sender: inviter, recipient, sentAt } = invitationIn(record, account);
      if (inviter !== account || record.usedAt.has(recipient)) return null;
      if (!record.unsent.theirs) return { state: 'sent', sentAt };
      return { state: sender.late.has(roomId) ? 'late' : 'sending', sentAt };
    },
    async start(peer, name) {
      if (isStarting) throw new Error(STARTING);
      isStarting = true;
      try {
        await opened;
        return await inTurn(() => open(peer, name));
      } finally {
        isStarting = false;
      }
    },
    decline: (roomId) => kept.change(roomId, { isDeclined: true }),
    async keep(rumor) {
      await opened;
      // another person may have acted here when it came
      if (![rumor.pubkey, ...(readersOf(rumor) ?? [])].includes(account)) return 'later';
      const invitation = parseInvitationRumor(rumor, account);
      if (!invitation) return 'unreadable';
      const { roomId } = invitation;
      if (!kept.all.has(roomId)) await kept.save(roomId, newChatRecord(rumor));
      return kept.all.get(roomId)?.isDeclined || rooms.isForgotten(roomId) ? 'declined' : 'open';
    },
    noteUse(roomId, who, at) {
      const { usedAt } = kept.all.get(roomId) ?? {};
      if (!usedAt || (usedAt.get(who) ?? Number.POSITIVE_INFINITY) <= at) return;
      kept
        .change(roomId, { usedAt: new Map(usedAt).set(who, at) })
        .catch((error) => console.warn('That somebody was in a private chat could not be kept:', error));
    },
    wake: () => void opened.then(sender.wake),
    onChange: changes.add,
  };
}
