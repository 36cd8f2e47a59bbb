import type { AssignmentLog } from '../../../lib/assignments/assignment-log.ts';
import type { AgentRoom } from '../../../lib/board/agents/agent-room.ts';
import type { CardSnapshot } from '../../../lib/board/view.ts';
import { BOARD_LINKS } from '../../../lib/config/endpoints.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { readLink } from '../../../lib/home-node/any-link.ts';
import { linkInChat } from '../../../lib/links/own-links.ts';
import type { Composer } from '../conversation/composer/composer.ts';
import { sayWithKey } from '../conversation/send/say-with-key.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { isRoomOver, type SavedRoom } from '../records/saved-room.ts';
import { roomTitle } from '../records/saved-rooms.ts';
import type { BoardScope } from './board-contexts.ts';
import type { SharedBoard } from './shared-here.ts';

/** The chats to which the person's own boards can belong. */
export type BoardChats = {
  projects(): readonly BoardScope[];
  /** All, or those of one project. */
  rooms(project?: string): readonly BoardScope[];
  /** Goes there, behind what is on screen. Rejects with the sentence to show. */
  agentRoom(roomId: string): Promise<AgentRoom>;
  /** Puts a card into the message that is being written there. Rejects with the sentence to show. */
  discuss(roomId: string, boardId: string, card: Pick<CardSnapshot, 'id' | 'title'>): Promise<void>;
  /** Whether people can share a board with a chat from where their own boards are. A chat’s own board is found in the chat. */
  readonly offersRoomSharing: boolean;
  /** The one on screen. */
  current(): BoardScope | null;
  /** Shares a board with a chat, whose members can open it then. Rejects with the sentence to show. */
  shareBoard(chat: BoardScope, board: SharedBoard): Promise<void>;
  /** The person is in that room. */
  entered(here: RoomHere): void;
};

type RoomHere = {
  readonly room: OpenRoom;
  /** Rejects with the sentence to show. */
  openTasks(): Promise<AssignmentLog>;
  /** Turns to the room's own conversation. */
  showChat(): void;
};

export type BoardChatsNeeds = {
  readonly clock: Clock;
  rooms(): readonly SavedRoom[];
  /** The projects that have some of these rooms. */
  projectsOf(rooms: readonly SavedRoom[]): readonly (BoardScope & { readonly rooms: ReadonlySet<string> })[];
  openSaved(roomId: string): void;
  /** Whatever else is on screen gives way to the rooms. */
  showChats(): void;
  readonly composer: Pick<Composer, 'draft' | 'focus'>;
  readonly offersRoomSharing?: boolean;
};

const ENTERS_WITHIN_MS = 15_000;

export function createBoardChats(needs: BoardChatsNeeds): BoardChats {
  const { clock, openSaved, showChats, composer, offersRoomSharing = false } = needs;
  const here = new Map<string, RoomHere>();
  const entered = createListeners('board chats');

  /** A board outlives a chat that ends, and one that few can enter is not the place where it is worked on. */
  function eligible(): readonly SavedRoom[] {
    const now = nowSeconds(clock);
    return needs.rooms().filter((room) => {
      const link = readLink(room.link);
      const isLasting = !link?.invitation || link.invitation.persistent;
      return link !== null && isLasting && !room.endsAt && !room.destruct && !isRoomOver(room, now);
    });
  }
  const isEligible = (roomId: string) => eligible().some((room) => room.roomId === roomId);

  function enter(roomId: string, problem: string): Promise<RoomHere> {
    return new Promise((resolve, reject) => {
      const look = () => {
        const found = here.get(roomId);
        if (!found) return;
        stopHearing();
        stopWaiting();
        resolve(found);
      };
      const stopHearing = entered.add(look);
      const stopWaiting = clock.later(() => {
        stopHearing();
        reject(new Error(problem));
      }, ENTERS_WITHIN_MS);
      look();
    });
  }

  const scopeOf = (room: SavedRoom): BoardScope => ({ id: room.roomId, name: roomTitle(room) });

  return {
    offersRoomSharing,
    projects: () => needs.projectsOf(eligible()),
    rooms(project) {
      const all = eligible();
      const inProject = needs.projectsOf(all).find(({ id }) => id === project)?.rooms;
      return all.filter(({ roomId }) => !project || inProject?.has(roomId)).map(scopeOf);
    },
    current() {
      const shown = [...here.values()].find(({ room }) => room.page.stage.shown === room);
      const saved = eligible().find(({ roomId }) => roomId === shown?.room.session.roomId);
      return saved ? scopeOf(saved) : null;
    },
    async shareBoard({ id, name }, board) {
      const { room } = here.get(id) ?? {};
      if (!room || room.session.participant !== room.person.pubkey) {
        throw new Error(`Open ${name} and join the chat before sharing this board.`);
      }
      const { shareWithChat } = await import('./share-with-chat.ts');
      await sayWithKey(room.session, () => shareWithChat(room.session, board, room.page.webOrigin));
    },
    async agentRoom(roomId) {
      if (!isEligible(roomId)) throw new Error('This board’s linked chat is no longer available');
      if (!here.has(roomId)) openSaved(roomId);
      const { room, openTasks } = await enter(
        roomId,
        'Complete admission in this board’s linked chat before assigning a card',
      );
      const log = await openTasks();
      if (!room.current()) throw new Error('Your account or this board’s linked chat changed');
      const { boardChatBridge } = await import('./agent-room.ts');
      return boardChatBridge(room, log);
    },
    async discuss(roomId, boardId, { id, title }) {
      if (!isEligible(roomId)) {
        throw new Error('Use this board’s labels to choose an admitted chat before discussing a card.');
      }
      showChats();
      openSaved(roomId);
      const { room, showChat } = await enter(roomId, 'Complete admission in the linked chat before sharing a card.');
      showChat();
      const draft = composer.draft(roomId);
      if (draft.text.trim()) {
        throw new Error('Your chat draft is still here. Send or save it before adding this card.');
      }
      draft.write(`${title}\n${linkInChat(`${BOARD_LINKS}#/b/${boardId}/c/${id}`, room.page.webOrigin)}`);
      composer.focus();
      const text = `Card title and link added to your draft in ${room.title}. Review it before sending to the room.`;
      room.say({ kind: 'done', text });
    },
    entered(next) {
      const { roomId } = next.room.session;
      here.set(roomId, next);
      next.room.onClose(() => here.get(roomId) === next && here.delete(roomId));
      entered.tell();
    },
  };
}
