/*
 * Keeps the list of a room's conversations, their unread counts and drafts, and which of them is
 * on screen. Changes from the keeper, the agent hosts, the session, the composer, the outbox and
 * the message logs all go to lookSoon, which gathers them into one run of look. That run follows
 * newly listed conversations, corrects the choice on screen, passes on news and tells the
 * listeners, who then ask for rows() again. Until the control channel has given its first answer,
 * the list counts as incomplete: nothing is treated as closed, and nobody is sent away from a
 * conversation missing in it.
 */
import { CONTROL_CHANNEL } from '../../../../lib/chat/logo-image.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { KeeperLists } from '../../../../lib/session/agent/keeper-lists.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import type { Composer } from '../../conversation/composer/composer.ts';
import { agentModels } from '../../conversation/composer/model-shortcuts.ts';
import { openRoomDraft } from '../../conversation/composer/room-draft.ts';
import type { Conversation } from '../../conversation/conversation.ts';
import { labelsInRoom } from '../../conversation/log/person-label.ts';
import { noteWhatIsRead, type ReadMarkNeeds } from '../../conversation/log/read-marks.ts';
import type { News } from '../../conversation/news.ts';
import type { OpenConversation } from '../../conversation/open-conversation.ts';
import { createUnreadList } from '../../conversation/unread.ts';
import type { RoomNews } from '../../notifications/notices.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { lastChannel } from '../../records/channel-reads.ts';
import { loadSavedRoom } from '../../records/saved-room.ts';
import type { AgentHosts } from '../control/agent-hosts.ts';
import { createChannelNews } from './channel-news.ts';
import {
  asksForMinutes,
  type ConversationRow,
  closedNote,
  conversationIntro,
  conversationKey,
  conversationNames,
  isAgentChannel,
  MAIN_CONVERSATION,
  minutesAnswer,
  wordsOf,
} from './conversation-list.ts';
import { type RoomConversations, type RoomConversationsNeeds, roomConversations } from './room-conversations.ts';
import { type ConversationChoice, chooseConversation } from './select-conversation.ts';

/** All conversations of a room, and the one of them that is on screen. */
export type FollowedConversations = Pick<ConversationChoice, 'current' | 'selectConversation'> &
  Pick<RoomConversations, 'note' | 'invite'> & {
    /** The conversations in their order. Empty where there is only the room's own. */
    rows(): readonly ConversationRow[];
    readonly hasAgents: boolean;
    /** Where the person writes now. */
    readonly shown: OpenConversation;
    /** Asks first. */
    discardDraft(name: string): Promise<void>;
    onChange(listener: () => void): () => void;
  };

export type FollowConversationsNeeds = Pick<
  RoomConversationsNeeds,
  'files' | 'photos' | 'showPerson' | 'addressOf' | 'giveTask' | 'waitsFor'
> & {
  readonly composer: Pick<Composer, 'draft' | 'bringBack' | 'hasDraft' | 'onDrafts' | 'discard'>;
  readonly keeper: Pick<KeeperLists, 'channels' | 'keeper' | 'onChange'>;
  readonly hosts: Pick<AgentHosts, 'catalogues' | 'onChange'>;
  /** What is new in the room's own. */
  news(): News;
  /** Shows a conversation until its time on screen ends. */
  show(open: OpenConversation, shown: Life): void;
  /** Notes how far the room's own is read. */
  noteReading(shown: Life, onRead: () => void): void;
  /** What they are read in. */
  readonly viewport: HTMLElement;
  /** Tells a person who looks elsewhere what is new in the other conversations. */
  tellNews(news: readonly RoomNews[]): void;
};

const DISCARD_DRAFT: Question = {
  title: 'Discard this draft?',
  message:
    'Your unsent text and files will be removed from this conversation. Files still being added will stop. ' +
    'Uploaded encrypted files are not deleted from their store.',
  confirmLabel: 'Discard draft',
  danger: true,
};

/** A burst of messages is looked at once. */
const TOGETHER_MS = 40;
/** A person who has begun to read or write is not taken to another conversation after this time. */
const COME_BACK_WITHIN_MS = 5000;

export function followConversations(room: OpenRoom, needs: FollowConversationsNeeds): FollowedConversations {
  const { session, person, page } = room;
  const { composer, keeper, hosts } = needs;
  const { roomId, participant } = session;
  const { clock } = page;
  const changes = createListeners('conversations of a room');
  const news = createChannelNews(room);
  const listUnread = createUnreadList(
    { participant, guest: room.guest, name: person.name(session) },
    room.access?.policy ?? undefined,
  );
  const followed = new Set<string>();
  const enteredAt = clock.steadyMs();
  // The conversation to return to after entering. It is set to null once the return has happened,
  // once it is too late, or once the person chooses for themselves.
  let comeBackTo = lastChannel(person.records, roomId);
  let isKeeperHeard = false;
  /** The note of the conversation on screen, as it was drawn. */
  let shownNote: string | null = null;
  // Cancels the planned look; null means that none is planned.
  let stopWaiting: (() => void) | null = null;

  const hasAgents = () => session.participants().some(({ agent }) => agent) || hosts.catalogues().length > 0;
  /** Whether a conversation is closed. None counts as closed before the keeper's list has been heard. */
  const isClosed = (name: string) =>
    isKeeperHeard && name !== MAIN_CONVERSATION && !isAgentChannel(name) && !keeper.channels.includes(name);
  // Whether minutes can be expected: some have been written already, or an agent that listens is
  // running on one of the hosts. An agent that is listed as listening but not running does not
  // count.
  const hasWriter = () =>
    conversations.named('minutes').conversation.log.messages().length > 0 ||
    hosts.catalogues().some(({ agents, running }) => {
      const listening = new Set(agents.filter(({ listens }) => listens).map(({ id }) => id));
      return running.some(({ id }) => listening.has(id));
    });

  const readingOf = (name: string): ReadMarkNeeds => ({
    viewport: needs.viewport,
    clock,
    attendance: page.attendance,
    // Reading changes the unread counts, so the list has to be looked at again.
    onRead(at, ids) {
      news.read(name, at, ids);
      lookSoon();
    },
    late: () => [],
    onSeen() {},
  });

  const conversations = roomConversations(room, {
    files: needs.files,
    photos: needs.photos,
    showPerson: needs.showPerson,
    addressOf: needs.addressOf,
    giveTask: needs.giveTask,
    waitsFor: needs.waitsFor,
    composer,
    // The room's own conversation has its news from outside; the others share the store made by
    // createChannelNews.
    news: (name) => (name === MAIN_CONVERSATION ? needs.news() : news.in(name)),
    standing: (name) => {
      const models = agentModels(hosts.catalogues(), session.participants());
      if (name === MAIN_CONVERSATION) return { models };
      const intro = conversationIntro(name, name === 'minutes' && hasWriter());
      return { models, intro, closedNote: closedNote(name, isClosed(name)) };
    },
    sent(name, text) {
      // Asking for minutes in the room's own conversation gets a local answer at once, which
      // depends on whether there is a writer.
      if (name === MAIN_CONVERSATION && asksForMinutes(text)) {
        conversations.note(minutesAnswer(hasWriter()), nowSeconds(clock));
      }
    },
  });
  const choice = chooseConversation(room, {
    conversations,
    show(open, shown) {
      // A missing note becomes null here and in look, so that the two compare as equal where there
      // is none.
      const { name, closedNote: note = null } = open.conversation;
      shownNote = note;
      needs.show(open, shown);
      // How far the room's own is read is noted by the caller. For the others it is noted here,
      // until their time on screen ends.
      if (name === MAIN_CONVERSATION) needs.noteReading(shown, lookSoon);
      else {
        // a draft there is found again by the name, also where no member has written yet
        news.read(name, 0, []);
        shown.onClose(noteWhatIsRead(open.conversation.log, readingOf(name)));
      }
    },
  });

  const hasDraft = (name: string) => composer.hasDraft(conversationKey(roomId, name));
  const hasUnsent = (name: string) => conversations.main.outbox.messages(name).length > 0;

  // Besides the keeper's channels, a conversation that is known or was opened is listed while it
  // holds a draft or unsent messages. So one that has closed stays reachable until the person has
  // dealt with what they left there.
  const names = () =>
    conversationNames({
      channels: keeper.channels,
      hasAgents: keeper.keeper !== null || keeper.channels.length > 0 || hasAgents(),
      others: [...news.known, ...conversations.opened()].filter((name) => hasDraft(name) || hasUnsent(name)),
    });

  function unreadIn(conversation: Conversation) {
    if (conversation.name !== MAIN_CONVERSATION) return news.unread(conversation);
    // Unread messages of the room's own are worked out against the saved record of the room;
    // without such a record none count as unread.
    const read = loadSavedRoom(person.records, roomId);
    return read ? listUnread(conversation.log.messages(), session.participants(), read) : [];
  }

  function rows(): readonly ConversationRow[] {
    const all = names();
    // most rooms have no other, and it has its own place
    if (all.length === 1) return [];
    return all.map((name): ConversationRow => {
      const { conversation } = conversations.named(name);
      const unread = unreadIn(conversation);
      // What is not by a person counts as from agents: of 5 unread messages with 3 by people, the
      // tab shows 3 and a quiet 2.
      const people = unread.filter(({ by }) => by === 'person').length;
      return {
        name,
        isClosed: isClosed(name),
        unread: { people, agents: unread.length - people },
        hasMessages: conversation.log.messages().length > 0 || hasUnsent(name),
        hasDraft: hasDraft(name),
      };
    });
  }

  function newsBeside(): readonly RoomNews[] {
    return names().flatMap((name) => {
      // The room's own conversation and the transcript are left out of the news told here.
      if (name === MAIN_CONVERSATION || name === 'transcript') return [];
      const { conversation } = conversations.named(name);
      const nameOf = labelsInRoom({
        participants: session.participants,
        known: session.known,
        seenPeople: session.seenPeople,
        chat: conversation.log,
      });
      const title = `${room.title} · ${wordsOf(name).label}`;
      return [{ roomId, channel: name, title, unread: news.unread(conversation), nameOf }];
    });
  }

  /** Follows each conversation from when it is first listed, so that what is new in it is known before the person looks. */
  function follow(): void {
    for (const name of names()) {
      // look calls this every time, so a conversation followed before is skipped; otherwise its
      // log would get one more listener with each look.
      if (followed.has(name)) continue;
      followed.add(name);
      const { conversation, draftStore } = conversations.named(name);
      composer.bringBack(conversation.key, draftStore);
      room.onClose(conversation.log.onChange(lookSoon));
    }
  }

  function look(): void {
    // Cleared first, because lookSoon plans nothing while this is set. A change that arrives
    // during the look can so plan the next one; left set, no look would ever follow.
    stopWaiting = null;
    // Comes before the choices below, as drafts brought back here can add to what names() gives.
    follow();
    if (comeBackTo && choice.current === MAIN_CONVERSATION) comeBack(comeBackTo);
    // Someone in a conversation that is no longer listed is taken to the room's own, but not
    // before the keeper was heard: until then the name may be missing just because the channels
    // are not known yet.
    if (isKeeperHeard && !names().includes(choice.current)) choice.selectConversation(MAIN_CONVERSATION);
    const { closedNote = null } = conversations.named(choice.current).conversation;
    // The note is part of the conversation as it was drawn, so it takes a new drawing when the
    // conversation closes or opens again. show then stores the new note, which keeps the next look
    // from doing this once more.
    if (closedNote !== shownNote) choice.showAgain();
    if (followed.size > 1) needs.tellNews(newsBeside());
    changes.tell();
  }

  function comeBack(name: string): void {
    // A draft that was there on entering does not count as writing; one that has appeared since
    // does.
    const isWriting = hasDraft(MAIN_CONVERSATION) && !hadDraft;
    // For someone who entered at 1000 on the steady clock, 6000 is still in time and 6001 is not.
    const isTooLate = clock.steadyMs() > enteredAt + COME_BACK_WITHIN_MS || isWriting;
    if (isTooLate) comeBackTo = null;
    else if (names().includes(name)) {
      // Forgotten before the selection, so the return happens once. If the name is not listed yet,
      // it is kept and the next look tries again.
      comeBackTo = null;
      choice.selectConversation(name);
    }
  }

  function lookSoon(): void {
    // The first change of a burst sets the timer and later ones don't move it: changes at 0, 10
    // and 35 ms lead to one look at 40 ms, and a steady stream cannot put it off.
    stopWaiting ??= clock.later(look, TOGETHER_MS);
  }

  // Has to be taken before a look can run, since comeBack compares with it. Looks come from a
  // timer, so this line has run by then.
  const hadDraft = hasDraft(MAIN_CONVERSATION);
  // All of these end with the room. The last two cancel a look that is still planned and take back
  // the news that was told.
  for (const end of [
    keeper.onChange(lookSoon),
    hosts.onChange(lookSoon),
    session.onChange(lookSoon),
    composer.onDrafts(lookSoon),
    conversations.main.outbox.onChange(lookSoon),
    () => stopWaiting?.(),
    () => needs.tellNews([]),
  ]) {
    room.onClose(end);
  }
  void session.channel(CONTROL_CHANNEL).firstAnswer.then(() => {
    // The answer can come after the person has left the room.
    if (!room.current()) return;
    isKeeperHeard = true;
    // what was begun in one that has closed since is found again
    for (const name of news.known) {
      // The stored draft is handed to the composer because names() lists a closed conversation by
      // its draft; without this it would not show up.
      const draft = openRoomDraft({ records: person.records, clock }, session, name);
      composer.bringBack(conversationKey(roomId, name), draft);
    }
    lookSoon();
  });

  return {
    note: conversations.note,
    invite: conversations.invite,
    rows,
    // Getters, so that holders of this object see the present choice and not the one from when it
    // was made.
    get current() {
      return choice.current;
    },
    selectConversation(name) {
      // The person's own choice ends the wish to return. comeBack calls choice.selectConversation
      // directly and does not pass through here.
      comeBackTo = null;
      choice.selectConversation(name);
      // Told at once rather than after the usual wait, so that the tabs answer the press without
      // delay.
      changes.tell();
    },
    get hasAgents() {
      return hasAgents();
    },
    get shown() {
      return conversations.named(choice.current);
    },
    async discardDraft(name) {
      if (await page.dialogs.confirmInRoom(room, DISCARD_DRAFT)) composer.discard(conversationKey(roomId, name));
    },
    onChange: changes.add,
  };
}
