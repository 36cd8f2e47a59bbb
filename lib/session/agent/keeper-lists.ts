import type { OperationOf } from '../../chat/control-message.ts';
import type { ChatMessage } from '../../chat/message.ts';
import { isSignedBy } from '../../chat/signed-statements.ts';
import type { Seconds } from '../../flow/clock.ts';
import { createListeners } from '../../flow/listeners.ts';
import type { RoomSession } from '../room-session.ts';

/** The lists that a program which keeps the room publishes for all members. Without such a program, both stay empty. */
export type KeeperLists = {
  /** The conversations beside the room's own. */
  readonly channels: readonly string[];
  /** The people who may act for the room's keeper. */
  readonly admins: readonly string[];
  /** The participant who publishes the lists. */
  readonly keeper: string | null;
  onChange(listener: () => void): () => void;
  readonly readers: {
    channels(list: OperationOf<'channels'>, said: Said): void;
    admins(list: OperationOf<'admins'>, said: Said): void;
  };
};

export type KeeperListsNeeds = {
  readonly session: Pick<RoomSession, 'roomId' | 'epoch' | 'leftAt'>;
  /** Null in a room without a keeper. */
  readonly authority: string | null;
};

/** The sender and time of a list. */
type Said = Pick<ChatMessage, 'participant' | 'sentAt'>;
type SignedList = OperationOf<'admins'> | OperationOf<'channels'>;
type ListInForce<List> = { readonly list: List; readonly sentAt: Seconds };

export function followKeeperLists({ session, authority }: KeeperListsNeeds): KeeperLists {
  const changes = createListeners('keeper');
  let channels: ListInForce<OperationOf<'channels'>> | null = null;
  let admins: ListInForce<OperationOf<'admins'>> | null = null;

  /**
   * Lists are signed for a key of the room, and the keeper signs them again for each new key. An old one that is published
   * again gives nobody their rights back.
   */
  function isInTime({ epoch }: SignedList, { sentAt }: Said): boolean {
    return epoch >= session.epoch || sentAt <= (session.leftAt(epoch) ?? Number.NEGATIVE_INFINITY);
  }

  function holds<List extends SignedList>(list: List, said: Said, before: ListInForce<List> | null): boolean {
    if (!authority || list.host !== said.participant || !isInTime(list, said)) return false;
    const isOlder = before && (list.epoch - before.list.epoch || said.sentAt - before.sentAt) < 0;
    return !isOlder && isSignedBy(authority, list, session.roomId);
  }

  return {
    get channels() {
      return channels?.list.channels ?? [];
    },
    get admins() {
      return admins?.list.admins ?? [];
    },
    get keeper() {
      return admins?.list.host ?? null;
    },
    onChange: changes.add,
    readers: {
      channels(list, said) {
        if (!holds(list, said, channels)) return;
        channels = { list, sentAt: said.sentAt };
        changes.tell();
      },
      admins(list, said) {
        if (!holds(list, said, admins)) return;
        admins = { list, sentAt: said.sentAt };
        changes.tell();
      },
    },
  };
}
