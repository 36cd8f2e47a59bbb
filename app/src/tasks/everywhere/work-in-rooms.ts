import type { AssignmentLog, openAssignmentLog } from '../../../../lib/assignments/assignment-log.ts';
import type { Assignment } from '../../../../lib/assignments/transitions.ts';
import { ASSIGNMENTS_CHANNEL } from '../../../../lib/chat/message.ts';
import { everybodyIn } from '../../../../lib/session/people-view.ts';
import type { RoomChannel } from '../../../../lib/session/room-channel.ts';
import type { BlockList } from '../../../../lib/session/session-options.ts';
import type { LargeRecordStore } from '../../../../lib/storage/large-records.ts';
import type { SentMessage } from '../../conversation/log/find-message.ts';
import { labelPeople } from '../../conversation/log/person-label.ts';
import { roomCollection } from '../../records/room-collections.ts';
import { isRoomOver, type SavedRoom } from '../../records/saved-room.ts';
import { roomTitle } from '../../records/saved-rooms.ts';
import type { RoomList } from '../../rooms/list/room-list.ts';
import type { RoomTasks } from '../room-tasks.tsx';
import { type Mention, workspaceMentions } from './mentions.ts';

/** The tasks and mentions of one room. */
export type WorkInRoom = {
  readonly roomId: string;
  readonly title: string;
  readonly me: string;
  nameOf(person: string): string;
  readonly assignments: readonly Assignment[];
  readonly mentions: readonly Mention[];
  readonly isLoading: boolean;
  /** Why the person has to open the room to see them. Null when all of them are here. */
  readonly reason: string | null;
};

/** The task or message at which a room opens. */
export type PlaceInRoom = { readonly taskId: string } | { readonly message: SentMessage };

export type WorkInRoomsNeeds = {
  readonly list: Pick<RoomList, 'rooms' | 'look'>;
  readonly records: LargeRecordStore;
  readonly blocked: BlockList;
  readonly open: typeof openAssignmentLog;
  /** The person's key in rooms that have no other one saved for them. */
  me(): string;
  /** The tasks of a room in which the person is. */
  tasksIn(roomId: string): RoomTasks | undefined;
  now(): number;
  onChange(): void;
};

const QUIET = 'Open this quiet conversation to read its messages and work.';
const NOT_WATCHED = 'Open this room to refresh your account’s admission before viewing its work.';
const UNSENT = 'Saved updates need checking in this room.';

/** Reads the rooms that are open or that this device watches anyway, so no relay gets another connection for it. */
export function createWorkInRooms(needs: WorkInRoomsNeeds): () => readonly WorkInRoom[] {
  const { list, records, blocked, open, tasksIn, onChange } = needs;
  const logs = new WeakMap<RoomChannel, AssignmentLog>();

  /** The task log of a room that is only watched. It ends with the watch. */
  function watched(channel: RoomChannel, participant: string): AssignmentLog {
    const known = logs.get(channel);
    if (known) return known;
    const log = open({
      channel,
      records: roomCollection(records, 'tasks', channel.roomId, participant),
      participant,
      device: '',
      signer: null,
      blocked,
    });
    log.onChange(onChange);
    logs.set(channel, log);
    return log;
  }

  function workIn(room: SavedRoom): WorkInRoom {
    const { roomId, joinedAs: me = needs.me() } = room;
    const watch = list.look(roomId);
    const channel = watch?.chat ? watch.dataChannel?.(ASSIGNMENTS_CHANNEL) : undefined;
    const log = tasksIn(roomId)?.log ?? (channel ? watched(channel, me) : null);
    const now = log?.snapshot();
    const here = watch?.present() ?? [];
    const label = labelPeople(everybodyIn(here, watch?.chat?.messages() ?? []), { participant: me });
    const agents = new Set(here.flatMap(({ participant, agent }) => (agent ? participant : [])));
    const reason = !watch ? NOT_WATCHED : watch.chat ? (now?.error ?? (now?.unsent.length ? UNSENT : null)) : QUIET;
    return {
      roomId,
      title: watch?.name ?? roomTitle(room),
      me,
      nameOf(person) {
        if (person === me) return 'You';
        return agents.has(person) ? `${label(person)}, an agent` : label(person);
      },
      assignments: now?.assignments ?? [],
      mentions: watch ? workspaceMentions(watch.unread(room)) : [],
      isLoading: now ? !now.isReady || now.incomplete.length > 0 : false,
      reason,
    };
  }

  const mayHaveWork = (room: SavedRoom) =>
    room.openedAt > 0 &&
    !room.left &&
    !room.invited &&
    !room.endsAt &&
    !room.destruct &&
    !isRoomOver(room, needs.now());

  return () => list.rooms.filter(mayHaveWork).map(workIn);
}
