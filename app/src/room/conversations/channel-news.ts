import type { Conversation } from '../../conversation/conversation.ts';
import type { News } from '../../conversation/news.ts';
import { createUnreadList, createUnreadSearch, type UnreadMessage } from '../../conversation/unread.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { loadChannelReads, markChannelRead, NOTHING_READ } from '../../records/channel-reads.ts';
import type { ReadUpTo } from '../../records/late-messages.ts';

/** What is new in the conversations beside a room's own. This device alone notes how far they were read. */
export type ChannelNews = {
  /** Those in which the person has been, on earlier visits too. */
  readonly known: readonly string[];
  in(name: string): News;
  unread(conversation: Pick<Conversation, 'name' | 'log'>): readonly UnreadMessage[];
  /** The newest message that was seen, by the second in which it was sent, with the ids of that second. */
  read(name: string, at: number, ids: readonly string[]): void;
};

export function createChannelNews({ session, access, person, guest }: OpenRoom): ChannelNews {
  const { roomId, participant, participants } = session;
  const { records } = person;
  const policy = access?.policy ?? undefined;
  const reader = { participant, guest, name: person.name(session) };
  const listUnread = { usual: createUnreadList(reader, policy), minutes: createUnreadList(reader, policy, true) };
  const findUnread = createUnreadSearch(reader, policy);
  let marks = loadChannelReads(records, roomId);
  const markOf = (name: string): ReadUpTo => marks.get(name) ?? NOTHING_READ;

  return {
    get known() {
      return [...marks.keys()];
    },
    in: (name) => ({
      hasRead: markOf(name).readAt > 0,
      first: (messages) => findUnread(messages, participants(), markOf(name)),
    }),
    unread: ({ name, log }) =>
      listUnread[name === 'minutes' ? 'minutes' : 'usual'](log.messages(), participants(), markOf(name)),
    read(name, readAt, readIds) {
      try {
        markChannelRead(records, roomId, name, { readAt, readIds });
      } catch (error) {
        console.warn('How far a conversation was read could not be kept:', error);
      }
      marks = loadChannelReads(records, roomId);
    },
  };
}
