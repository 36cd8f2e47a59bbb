import { createRef } from 'preact';
import { leaveLabel, menuKey, type RoomMenuState } from '../../../lib/menu-commands.ts';
import { isPrivateChat } from '../../../lib/room/access/room-policy.ts';
import { showBoardsInChat } from '../boards/panel/boards-in-chat.tsx';
import { followRoomBoard } from '../boards/room-board/room-board.ts';
import { followRoomRelay } from '../call-relay-node/room-relay.ts';
import { showCallLines } from '../calls/call-lines.tsx';
import { followCallRules } from '../calls/call-rules.ts';
import { CALL_BUTTONS } from '../calls/call-words.ts';
import type { JoinChoices } from '../calls/join-choices.ts';
import { openCallScreen } from '../calls/open-call-screen.ts';
import { createCallRecording } from '../calls/recording/record-call.ts';
import { showRing } from '../calls/ring/show-ring.ts';
import { createRoomCall } from '../calls/room-call.ts';
import type { SentMessage } from '../conversation/log/find-message.ts';
import type { Writer } from '../conversation/log/message-row.tsx';
import { followMove } from '../home-node/move/move-room.ts';
import { tellOfRoute } from '../home-server/tell-of-route.ts';
import { takeInvitationsInRoom } from '../invitations/invitations-in-room.ts';
import { mayInviteToRoom, openInviteToRoom } from '../invitations/invite-to-room.tsx';
import { privateMessages } from '../invitations/message-privately.ts';
import { quietMessages } from '../invitations/message-quietly.ts';
import { noteChatUse } from '../invitations/note-chat-use.ts';
import { tellOfInvitation } from '../invitations/tell-of-invitation.ts';
import { tellOfPass } from '../joining/enter/tell-of-pass.ts';
import { openInviteDialog } from '../joining/invite/invite-dialog.tsx';
import { answerGuests } from '../joining/letting-in/answer-guests.ts';
import { letsInByHand } from '../joining/letting-in/knock-setting.ts';
import { followLink } from '../joining/link/follow-link.ts';
import { hearLinkEnd } from '../joining/link/hear-link-end.ts';
import { keepChoice } from '../joining/link/keep-choice.ts';
import { keepLinkWorking } from '../joining/link/keep-link-working.ts';
import { createLinkChanges } from '../joining/link/link-changes.ts';
import { keysToEndRoom } from '../joining/link/link-rights.ts';
import type { RoomNotifications } from '../notifications/room-notifications.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { createApprovedRooms } from '../records/approved-rooms.ts';
import { loadSavedRoom } from '../records/saved-room.ts';
import { showMovingLine } from '../room/bar/moving-line.tsx';
import { roomBar } from '../room/bar/room-bar.tsx';
import { showCheckCards } from '../room/checks/check-cards.tsx';
import { followKeyChecks, type KeyChecks } from '../room/checks/key-checks.ts';
import { showQuestions } from '../room/control/agent-questions-view.tsx';
import { followRoomControl } from '../room/control/room-control.ts';
import { stopOwnMedia } from '../room/control/stop-own-media.ts';
import { MAIN_CONVERSATION } from '../room/conversations/conversation-list.ts';
import { showConversationTabs } from '../room/conversations/conversation-tabs.tsx';
import { followConversations } from '../room/conversations/follow-conversations.ts';
import { leaveRoom } from '../room/details/leave-room.ts';
import { createRoomDetails } from '../room/details/show-details.tsx';
import { endingOf } from '../room/endings/countdown.ts';
import { createEndRoom } from '../room/endings/end-room.tsx';
import { scheduleRoomEnd } from '../room/endings/end-timer.ts';
import { showRoomFuse } from '../room/endings/room-fuse.tsx';
import { reseedRoomArchive } from '../room/facts/reseed-room-archive.ts';
import { followRoomFacts, type RoomFacts } from '../room/facts/room-facts.ts';
import { openParticipantCard } from '../room/people/participant-card.tsx';
import { createRoomPhotos } from '../room/people/room-photos.ts';
import { shareOwnProfile } from '../room/people/share-own-profile.ts';
import { openShareProfile } from '../room/people/share-profile-sheet.tsx';
import { roomNews } from '../rooms/list/room-news.ts';
import { followRoomTasks } from '../tasks/room-tasks.tsx';
import { byId } from './page-elements.ts';
import type { PageParts } from './page-parts.ts';
import type { PersonParts } from './person-parts.ts';

/** What menus can do with the room on screen. Each opens its dialog. */
export type RoomCommands = {
  call(): void;
  joinCall(choices: JoinChoices): void;
  readonly compareWords: KeyChecks['compare'];
  inviteToRoom(participant: string, name: string): void;
  readonly callLabel: RoomMenuState['call'];
  search(): void;
  /** Null in rooms for listed people alone. */
  readonly invite: (() => void) | null;
  details(): void;
  /** Leads to those that people here offer. Null where nobody does. */
  readonly addAgent: (() => void) | null;
  leaveRoom(): void;
  readonly leaveLabel: RoomMenuState['leaveLabel'];
  readonly notifications: RoomNotifications;
  /** Null for whoever does not keep the room. */
  readonly shareRelays: RoomFacts['shareRelays'];
  pin(): void;
  readonly isPinned: boolean;
};

type RoomPartsNeeds = {
  /** Invites into the room on screen. */
  invite(): void;
  /** Null for whoever came in without a question. */
  readonly callChoices: JoinChoices | null;
  offer(commands: RoomCommands | null): void;
};

const MESSAGE_NOT_HERE =
  'The message is outside the room history currently available. Search or restore older history in this room.';

/** Everything that an open room has, on screen or not. A new subject adds a line. */
export function furnish(
  room: OpenRoom,
  parts: PageParts,
  here: PersonParts,
  { invite, callChoices, offer }: RoomPartsNeeds,
): void {
  const { person, page, access, session } = room;
  const { records } = person;
  const { stage, clock, lock } = page;
  const { people, known, offers, inbox, composer } = parts;
  const { list, notifications } = here;

  const ending = access && endingOf({ ...access, startsAt: loadSavedRoom(records, access.roomId)?.startsAt });
  if (ending) scheduleRoomEnd(room, ending);
  void tellOfPass(room);
  tellOfRoute(room);
  if (ending?.destruct) showRoomFuse(room, byId('roomLines'), ending);
  // before the conversation comes on screen: in a room that is new here, the account may know what was read
  const appearance = list.entered(room);
  const photos = createRoomPhotos(room.session, here.photos, known.onNames);
  shareOwnProfile(room, people);
  const isForListed = access?.policy?.members !== undefined;
  const links = createLinkChanges(room);
  const renewLink = keepLinkWorking(room, links.retired);
  hearLinkEnd(room, links.retired);
  const { storage, shareRelays, readers } = followRoomFacts(room, renewLink);
  const files = parts.files(room, storage, here.holds);
  const control = followRoomControl(room);
  const tasks = followRoomTasks(room, {
    element: byId('workAttention'),
    hosts: control.hosts,
    blocked: known.inRooms,
  });
  const move = followMove(room, {
    authoritySk: () => keysToEndRoom(room)?.authoritySk ?? null,
    isOnCall: () => call.own !== null || call.isStarting,
    reopen(link, text) {
      const tell = () => page.showStatus({ kind: 'done', text });
      if (stage.shown !== room) {
        stage.close(room);
        tell();
        return;
      }
      here.ways.open(link, room.title, true);
      const next = stage.shown;
      // whatever is said before somebody is in, goes as they come in
      next?.on('phase', () => next.phase.at === 'joined' && stage.shown === next && tell());
    },
  });
  showMovingLine(room, byId('roomMove'), move);
  const addressOf = (participant: string) => known.current?.profiles.of(participant)?.nip05 ?? null;
  const conversations = followConversations(room, {
    files,
    composer,
    photos,
    keeper: control.keeper,
    hosts: control.hosts,
    news: roomNews(room),
    showPerson: (writer) => showPerson(writer),
    addressOf,
    giveTask: tasks.offerMessage,
    waitsFor: move.waitsFor,
    show: (open, shown) => parts.conversation.show(open, shown, ending?.destruct ? ending.endsAt : undefined),
    noteReading: (shown, onRead) => list.reads(room, shown, onRead),
    viewport: byId('chatViewport'),
    tellNews: (news) => here.notices.follow(news, room),
  });
  showConversationTabs(room, byId('conversations'), conversations);
  const approved = createApprovedRooms({ store: records, clock, lock });
  if (here.chats) {
    noteChatUse(room, here.chats);
    tellOfInvitation(room, here.chats, conversations.note);
  }
  followLink(room);
  reseedRoomArchive(room);
  answerGuests(room, {
    element: byId('knocks'),
    approved,
    retired: links.retired,
    blocked: known.inRooms,
    knocked: (name) => here.notices.knocked({ roomId: session.roomId, title: room.title }, name),
  });

  const silence = () => stopOwnMedia(call);
  const { note } = conversations;
  const { meeting, notices, ...rules } = followCallRules(room, { sayToRoom: control.sayToRoom, note, silence });
  const roomRelays = followRoomRelay(room, {
    paired: parts.pairedNode,
    hosted: parts.hostedRelay,
    ask: parts.askNode,
  });
  const { publicRelays } = parts;
  const call = createRoomCall(room, parts.windowCall, { publicRelays, roomRelays }, callChoices, { meeting, notices });
  room.onClose(call.onChange(move.callChanged));
  const recording = createCallRecording(room, {
    call,
    meeting,
    notices,
    kept: here.recording,
    title: () => [room.title, ...here.projects.of(session.roomId).map(({ name }) => name)].join(' · '),
  });
  const checks = followKeyChecks(room, known);
  showCheckCards(room, byId('checkRequests'), checks);
  const chats = person.pubkey === session.participant ? here.chats : null;
  takeInvitationsInRoom(room, { chats, list, note, isContact: known.isContact });
  const messagePrivately = privateMessages(room, {
    chats,
    offers,
    directory: inbox.directory,
    invite: conversations.invite,
    isBlocked: known.isBlocked,
  });
  const messageQuietly = quietMessages(room, {
    list,
    ways: here.ways,
    inbox,
    conversations,
    isBlocked: known.isBlocked,
    isAdmin: () => control.keeper.admins.includes(session.participant),
  });
  const inviting = { list, conversations, isBlocked: known.isBlocked };
  const inviteToRoom = (writer: Writer) =>
    mayInviteToRoom(room, writer.participant) ? () => openInviteToRoom(room, inviting, writer) : null;
  const cardOf = (participant: string) => known.current?.cards.find(participant) ?? null;
  const { volumesFor } = call;
  const showPerson = (person: Writer) =>
    openParticipantCard(
      room,
      { photos, volumesFor, checks, cardOf, addressOf, messagePrivately, messageQuietly, inviteToRoom },
      person,
    );
  const callViews = createRef<HTMLDivElement>();
  openCallScreen(room, call, {
    pane: byId('callPane'),
    dock: byId('callDock'),
    views: callViews,
    speaking: call.speaking,
    photos,
    checks,
    composer,
    meeting,
    notices,
    recording,
    invite: () => (room.access?.policy?.members ? null : () => openInviteDialog(room, links)),
    board: () => board,
  });
  showCallLines(room, {
    element: byId('callLines'),
    meeting,
    notices,
    recording,
    kept: here.recording,
    composer,
    shown: () => conversations.shown,
  });
  const questions = control.read({ readers: { ...readers, ...rules.readers }, note, silence });
  showQuestions(room, byId('approvals'), questions, control);
  showRing(room, call, { element: byId('callNotice'), photos, incoming: here.incoming });

  const endRoom = createEndRoom(room, () => keysToEndRoom(room));
  const tidyUp = () => list.tidyUp(session.roomId, endRoom?.endNow);
  const leave = () => void leaveRoom(room, { leave: list.leave, tidyUp });
  const openRouting = async () =>
    (await import('../home-server/routing-dialog.tsx')).openRoutingDialog(room, parts.home, () => call.own !== null);
  const details = createRoomDetails(room, {
    leave,
    replaceKey: here.ways.replaceKey,
    openAccount: () => void parts.showSettingsPage('account'),
    invite: isForListed ? null : invite,
    files,
    photos,
    checks,
    showPerson,
    shareProfile: () => void openShareProfile(room, people),
    people,
    ending: endRoom,
    appearance,
    call,
    control,
    tasks,
    conversations,
    openRelays: () => parts.openRelays(),
    move,
    get openRouting() {
      return person.account.current && openRouting;
    },
    notifications,
    asks: () => room.access !== null && letsInByHand(records, room.access),
    keep: () => keepChoice(room),
    shareRelay: roomRelays.shareChoice,
  });
  const commands = {
    notifications: notifications.in(session.roomId),
    shareRelays,
    call: call.press,
    joinCall: call.join,
    compareWords: checks.compare,
    inviteToRoom: (participant: string, name: string) => openInviteToRoom(room, inviting, { participant, name }),
    get callLabel() {
      return CALL_BUTTONS[call.action].text;
    },
    search: parts.search.open,
    invite: isForListed ? null : () => openInviteDialog(room, links),
    details: () => details(),
    get addAgent() {
      return conversations.hasAgents ? () => details('agents') : null;
    },
    leaveRoom: leave,
    leaveLabel: leaveLabel(isPrivateChat(access?.policy, session.participant)),
    pin: () => list.pin(room.session.roomId),
    get isPinned() {
      return list.isPinned(room.session.roomId);
    },
  };
  const board = followRoomBoard(room, {
    place: byId('roomBoard'),
    files,
    composer,
    showChat: () => conversations.selectConversation(MAIN_CONVERSATION),
    assign: tasks.offerCard,
    invite: commands.invite,
    showOwnBoards: here.work.showOwnBoards,
  });
  showBoardsInChat(room, {
    element: byId('roomBoards'),
    open(link) {
      here.work.showOwnBoards();
      here.boards.open(link);
    },
  });
  const showChat = () => conversations.selectConversation(MAIN_CONVERSATION);
  here.boardChats.entered({ room, openTasks: tasks.open, showChat });
  const showMessage = async (message: SentMessage) => {
    // the person may have gone elsewhere while the room opened
    if (stage.shown !== room) return;
    showChat();
    const isFound = await parts.conversation.leadTo(message);
    if (!isFound && stage.shown === room) room.say({ kind: 'problem', text: MESSAGE_NOT_HERE });
  };
  here.work.entered(session.roomId, { tasks, showMessage }, room.signal);
  stage.whileShown(room, (shown) => {
    offer(commands);
    shown.onClose(call.onChange(() => offer(commands)));
    shown.onClose(notifications.onChange(() => offer(commands)));
    shown.onClose(list.onPinned(() => offer(commands)));
    shown.onClose(conversations.onChange(() => offer(commands)));
    shown.onClose(() => offer(null));
  });
  roomBar(room, byId('roomBar'), {
    ending,
    conversations,
    leave: () => stage.show(null),
    inRoom: {
      ...commands,
      board,
      keyOf: (command) => menuKey(command, page.window.quendleDesktop),
      call,
      callViews,
      isPinned: () => commands.isPinned,
      endRoom: endRoom && (() => void endRoom.endRoom(() => {})),
      addAgent: () => commands.addAgent,
      newTask: tasks.newTask,
      addToProject() {
        const { roomId } = session;
        const link = loadSavedRoom(records, roomId)?.link ?? room.link;
        here.projects.open({ roomId, link, title: room.title });
      },
    },
  });
  endWithPerson(room);
}

/** Whoever is in a room under another key than the one with which they sign in now cannot stay. */
function endWithPerson(room: OpenRoom): void {
  const { person, page, session } = room;
  const { account } = person;
  const { participant } = session;
  const leave = () => void page.stage.close(room);
  // whoever is in a room as the remembered person may sign in as that person again
  const mayChange = () => !account.current && participant === account.remembered?.pubkey;
  room.onClose(account.whileInRoom(() => !mayChange()));
  room.onClose(account.onChange(() => account.current && account.current.pubkey !== participant && leave()));
  person.signal.addEventListener('abort', leave, { signal: room.signal });
}
