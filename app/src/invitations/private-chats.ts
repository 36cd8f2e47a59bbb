import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { Rumor } from '../../../lib/gift-wrap/layers.ts';
import { readersOf } from '../../../lib/gift-wrap/strict-event.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { backoffDelay } from '../../../lib/nostr/relay-backoff.ts';
import { parseRoomLink } from '../../../lib/room/links/room-link.ts';
import type { InvitationKept } from '../people/inbox/people-inbox.ts';
import type { KeptMap } from '../records/kept-map.ts';
import { isRoomOver, type SavedRoom } from '../records/saved-room.ts';
import { buildInvitationRumor, type ChatInvitation, otherInChat, parseInvitationRumor } from './chat-invitation.ts';
import { type ChatRecord, invitationIn, newChatRecord } from './chat-record.ts';
import { type ChatCandidate, chooseChat } from './which-chat.ts';

/** Where this person and another one write to each other, both in Quendle. */
export type PrivateChat = {
  readonly roomId: string;
  readonly link: string;
  /** Whole seconds. */
  readonly sentAt: number;
  /** It stands in the list of rooms. */
  readonly isSaved: boolean;
};

export interface PrivateChats {
  readonly opened: Promise<void>;
  /** The one that both choose, if the person wants it: null after they have declined or forgotten it. */
  with(peer: string): PrivateChat | null;
  /** All that stand in the list of rooms, by the other person. */
  people(): readonly (readonly [peer: string, chat: PrivateChat])[];
  /** Whether the person knows of it, whatever they have made of it. */
  knows(roomId: string): boolean;
  /** What others have sent, and the person has not answered. Those of strangers come last. */
  readonly invitations: readonly ChatInvitation[];
  /** Some of their own have not reached any relay. */
  readonly isSending: boolean;
  /**
   * Gives the chat that there is, or makes one and invites the other. It is called like them: `name` counts where this person knows no
   * better. Rejects with the sentence to show.
   */
  start(peer: string, name?: string): Promise<PrivateChat>;
  decline(roomId: string): Promise<void>;
  /** An invitation out of a sealed message. */
  keep(rumor: Rumor): Promise<InvitationKept>;
  /** One of the two was seen in the chat by the other, or has written there. In whole seconds. */
  noteUse(roomId: string, who: string, at: number): void;
  /** There may be a connection again. */
  wake(): void;
  onChange(listener: () => void): () => void;
}

export type PrivateChatsNeeds = {
  readonly account: string;
  readonly clock: Clock;
  readonly lock: Lock;
  readonly kept: KeptMap<ChatRecord>;
  /** Settles when it is known who is blocked. */
  readonly ready: Promise<unknown>;
  savedRooms(): readonly SavedRoom[];
  /** The same, as the list has them at hand: a moment old. */
  listedRooms(): readonly SavedRoom[];
  /** The person has forgotten it, on any of their devices. */
  isForgotten(roomId: string): boolean;
  isBlocked(pubkey: string): boolean;
  /** Whether somebody is more than a stranger. */
  isKnown(pubkey: string): boolean;
  /** Makes a room for two. */
  createRoom(peer: string, name?: string): Promise<Pick<PrivateChat, 'roomId' | 'link'>>;
  /** Leaves nothing of a room to which nobody was invited. */
  discardRoom(roomId: string): void;
  /** A copy for each of the two. */
  seal(rumor: Rumor, peer: string): Promise<{ readonly theirs: NostrEvent; readonly mine: NostrEvent }>;
  /** Rejects when none of that person's relays takes it. */
  publish(event: NostrEvent, reader: string): Promise<void>;
};

const MOST_KEPT = 256;
const FIRST_PAUSE_MS = 10_000;
const LONGEST_PAUSE_MS = 3_600_000;
const STARTING = 'A private conversation is already opening.';
const BLOCKED = 'The room or contact permission changed.';

type Candidate = ChatCandidate & PrivateChat & { readonly isForgotten: boolean };

export function createPrivateChats(life: Life, needs: PrivateChatsNeeds): PrivateChats {
  const { account, clock, lock, kept, savedRooms, listedRooms, isForgotten, isBlocked, isKnown } = needs;
  const { createRoom, discardRoom, seal, publish } = needs;
  const changes = createListeners('private chats');
  const now = () => nowSeconds(clock);
  /** With whom the rooms of these links are private chats. */
  const others = new Map<string, string | null>();
  let isStarting = false;
  let isDelivering = false;
  let failures = 0;
  let stopWaiting = () => {};
  const opened = Promise.all([kept.opened, needs.ready]).then(() => {});

  const invitations = () => Array.from(kept.all.values(), (record) => invitationIn(record, account));
  const otherOf = ({ sender, recipient }: ChatInvitation) => (sender === account ? recipient : sender);
  const recordOf = (roomId: string) => kept.all.get(roomId);
  const inTurn = <T>(work: () => Promise<T>) => lock(`quendle.private-chats.${account}`, work);

  function otherIn(link: string): string | null {
    const known = others.get(link);
    if (known !== undefined) return known;
    const other = readOther(link, account);
    others.set(link, other);
    return other;
  }

  /** By the other person. Also those that this one has forgotten: the other one knows nothing of that. */
  function chatsIn(saved: readonly SavedRoom[]): ReadonlyMap<string, readonly Candidate[]> {
    const rooms = new Map(saved.map((room) => [room.roomId, room]));
    const invited = invitations().flatMap((invitation): readonly (readonly [string, Candidate])[] => {
      const { roomId, link, sentAt, sender } = invitation;
      const room = rooms.get(roomId);
      const peer = otherOf(invitation);
      // anybody can name a room in which this person is with others
      if (room && otherIn(room.link) !== peer) return [];
      const { usedAt, isBegun } = recordOf(roomId) as ChatRecord;
      if (isBegun) return [];
      const standing = { isSaved: room !== undefined, isForgotten: !room && isForgotten(roomId) };
      return [[peer, { roomId, sentAt, usedAt, inviter: sender, link: room?.link ?? link, ...standing }]];
    });
    const known = new Set(invited.map(([, { roomId }]) => roomId));
    const fromElsewhere = saved.flatMap(
      ({ roomId, link, startsAt, openedAt }): readonly (readonly [string, Candidate])[] => {
        const other = known.has(roomId) || recordOf(roomId)?.isBegun ? null : otherIn(link);
        const standing = { isSaved: true, isForgotten: false };
        const chat = { roomId, link, sentAt: startsAt ?? openedAt, inviter: null, usedAt: new Map(), ...standing };
        return other ? [[other, chat]] : [];
      },
    );
    const all = new Map<string, Candidate[]>();
    for (const [peer, chat] of [...invited, ...fromElsewhere]) {
      const room = rooms.get(chat.roomId);
      if (!room || !isRoomOver(room, now())) all.set(peer, [...(all.get(peer) ?? []), chat]);
    }
    return all;
  }

  /** The one that both choose. */
  const chatIn = (saved: readonly SavedRoom[], peer: string) => chooseChat(chatsIn(saved).get(peer) ?? []);

  function isOffered({ sender, roomId }: ChatInvitation, chat: Candidate | null): boolean {
    if (sender === account || isBlocked(sender) || recordOf(roomId)?.isDeclined || isForgotten(roomId)) return false;
    return chat?.roomId === roomId && !chat.isSaved;
  }

  /** Strangers may send as many as they like. */
  async function makeSpace(): Promise<void> {
    if (kept.all.size < MOST_KEPT) return;
    const saved = new Set(savedRooms().map(({ roomId }) => roomId));
    const rank = ({ sender, roomId }: ChatInvitation) =>
      sender !== account && !isKnown(sender) && !saved.has(roomId) ? 0 : saved.has(roomId) ? 1 : 2;
    const [first] = invitations().sort((a, b) => rank(a) - rank(b) || a.sentAt - b.sentAt);
    if (first) await kept.set(first.roomId, null);
  }

  async function add(roomId: string, record: ChatRecord): Promise<void> {
    await makeSpace();
    await kept.set(roomId, record);
  }

  const update = async (roomId: string, change: Partial<ChatRecord>) => {
    const record = recordOf(roomId);
    if (record) await kept.set(roomId, { ...record, ...change });
  };

  /** Tries all that waits. One whose relays are gone holds up no other. */
  async function deliver(): Promise<void> {
    if (isDelivering || !life.current()) return;
    isDelivering = true;
    stopWaiting();
    for (const [roomId, { unsent }] of kept.all) {
      const { recipient } = invitationIn(recordOf(roomId) as ChatRecord, account);
      for (const [copy, reader] of [
        ['theirs', recipient],
        ['mine', account],
      ] as const) {
        const event = unsent[copy];
        if (!event || (copy === 'theirs' && isBlocked(recipient))) continue;
        const isOut = await publish(event, reader).then(
          () => true,
          () => false,
        );
        const left = recordOf(roomId)?.unsent;
        if (isOut && left) await update(roomId, { unsent: { ...left, [copy]: null } });
      }
    }
    isDelivering = false;
    if (!isSending()) failures = 0;
    else if (life.current()) {
      stopWaiting = clock.later(deliverOrWarn, backoffDelay(++failures, FIRST_PAUSE_MS, LONGEST_PAUSE_MS));
    }
  }
  const deliverOrWarn = () => {
    deliver().catch((error) => {
      isDelivering = false;
      console.warn('That an invitation was sent could not be kept:', error);
    });
  };
  const isSending = () => [...kept.all.values()].some(({ unsent }) => unsent.theirs || unsent.mine);

  async function make(peer: string, name?: string): Promise<PrivateChat> {
    const { roomId, link } = await createRoom(peer, name);
    const sentAt = now();
    try {
      const rumor = buildInvitationRumor({ sender: account, recipient: peer, roomId, link, sentAt });
      // a signer may take minutes, and the program may end meanwhile
      await add(roomId, { ...newChatRecord(rumor), isBegun: true });
      const unsent = await seal(rumor, peer);
      if (!life.current() || isBlocked(peer)) throw new Error(BLOCKED);
      await kept.set(roomId, newChatRecord(rumor, unsent));
    } catch (error) {
      await discard(roomId);
      throw error;
    }
    deliverOrWarn();
    return { roomId, link, sentAt, isSaved: true };
  }

  async function open(peer: string, name?: string): Promise<PrivateChat> {
    const chat = chatIn(savedRooms(), peer);
    // the other one only learns by another invitation that this person reads there no more
    const hasLeft = chat?.isForgotten && recordOf(chat.roomId)?.usedAt.has(account);
    if (!chat) return await make(peer, name);
    if (hasLeft) {
      await make(peer, name);
      // they may have invited this person meanwhile
      return chatIn(savedRooms(), peer) as PrivateChat;
    }
    // one that was declined as well: the other one writes there
    if (recordOf(chat.roomId)?.isDeclined) await update(chat.roomId, { isDeclined: false });
    return chat;
  }

  async function discard(roomId: string): Promise<void> {
    discardRoom(roomId);
    await kept.set(roomId, null).catch((error) => console.warn('A chat without an invitation is still kept:', error));
  }

  /** Another window may be at it just now. */
  const discardBegun = () =>
    inTurn(async () => {
      for (const [roomId, { isBegun }] of kept.all) if (isBegun) await discard(roomId);
    });

  void opened.then(deliverOrWarn);
  opened.then(discardBegun).catch((error) => console.warn('Chats without an invitation are still there:', error));
  life.onClose(kept.onChange(changes.tell));
  life.onClose(() => stopWaiting());
  return {
    opened,
    with(peer) {
      const chat = chatIn(listedRooms(), peer);
      const isWanted =
        chat && (chat.isSaved || isOffered(invitationIn(recordOf(chat.roomId) as ChatRecord, account), chat));
      return isWanted ? chat : null;
    },
    people() {
      return [...chatsIn(listedRooms())].flatMap(([peer, chats]) => {
        const chat = chooseChat(chats);
        return chat?.isSaved ? [[peer, chat] as const] : [];
      });
    },
    knows: (roomId) =>
      recordOf(roomId) !== undefined || isForgotten(roomId) || savedRooms().some((room) => room.roomId === roomId),
    get invitations() {
      const all = chatsIn(listedRooms());
      const offered = invitations().filter((invitation) =>
        isOffered(invitation, chooseChat(all.get(otherOf(invitation)) ?? [])),
      );
      const isStranger = ({ sender }: ChatInvitation) => Number(!isKnown(sender));
      return offered.sort((a, b) => isStranger(a) - isStranger(b) || b.sentAt - a.sentAt);
    },
    get isSending() {
      return isSending();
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
    decline: (roomId) => update(roomId, { isDeclined: true }),
    async keep(rumor) {
      await opened;
      // somebody else may have acted here when it came
      if (![rumor.pubkey, ...(readersOf(rumor) ?? [])].includes(account)) return 'later';
      const invitation = parseInvitationRumor(rumor, account);
      if (!invitation) return 'unreadable';
      const { roomId } = invitation;
      if (!recordOf(roomId)) await add(roomId, newChatRecord(rumor));
      return recordOf(roomId)?.isDeclined || isForgotten(roomId) ? 'declined' : 'open';
    },
    noteUse(roomId, who, at) {
      const { usedAt } = recordOf(roomId) ?? {};
      if (!usedAt || (usedAt.get(who) ?? Number.POSITIVE_INFINITY) <= at) return;
      update(roomId, { usedAt: new Map(usedAt).set(who, at) }).catch((error) =>
        console.warn('That somebody was in a private chat could not be kept:', error),
      );
    },
    wake() {
      failures = 0;
      void opened.then(deliverOrWarn);
    },
    onChange: changes.add,
  };
}

function readOther(link: string, account: string): string | null {
  try {
    return otherInChat(parseRoomLink(link), account);
  } catch {
    return null;
  }
}
