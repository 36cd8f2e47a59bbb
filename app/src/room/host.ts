import type { Life } from '../../../lib/flow/life.ts';
import { offer } from '../../../lib/flow/parts.ts';
import type { RoomEndKeys } from '../../../lib/session/keeper/end-notices.ts';
import type { News } from '../conversation/news.ts';
import type { GiveTask } from '../conversation/send/message-actions.ts';
import type { OpenRoom } from '../open/open-room.ts';
import type { RoomDetailsNeeds } from './details/show-details.tsx';
import type { ParticipantCardNeeds } from './people/participant-card.tsx';

/*
 * What an open room uses of subjects that import this one. Each of them gives its part in its own `room-parts.ts`.
 */

/** How others come in, and the person again. */
type WaysIntoRoom = Pick<RoomDetailsNeeds, 'asks' | 'keep' | 'replaceKey'> & {
  /** Shows the room's link. Null in rooms for listed people alone. */
  readonly invite: (() => void) | null;
  /** Brings the link back to relays that have forgotten it. */
  renewLink(): void;
  /** Copies of the keys that end the room for all members. Null where the person does not keep it. */
  endKeys(): RoomEndKeys | null;
  /** Opens the room in place of this one. */
  reopen(link: string): void;
};

export const waysIntoRoom = offer<OpenRoom, WaysIntoRoom>('ways into a room');

/** Its row in the list of rooms. */
type PlaceInList = Pick<RoomDetailsNeeds, 'appearance'> & {
  /** What is new in the room's own conversation. */
  news(): News;
  /** Notes that the room’s own conversation is on screen, until `shown` ends. `onRead` hears when the person has read on. */
  reads(shown: Life, onRead: () => void): void;
  readonly isPinned: boolean;
  pin(): void;
  onPinned(listener: () => void): () => void;
  /** The next visit begins at the door. */
  leave(): void;
  /** Asks relays to delete what the person has left in the room. `endRoom` ends it first for all members. */
  tidyUp(endRoom?: () => Promise<void>): void;
};

export const placeInList = offer<OpenRoom, PlaceInList>('place in the list of rooms');

type TasksInRoom = {
  newTask(): void;
  readonly offerMessage: GiveTask;
  offerCard(card: { readonly title: string; readonly description: string }): void;
  offerTo(owner: string, action: string): void;
};

export const tasksInRoom = offer<OpenRoom, TasksInRoom>('tasks of a room');

/** How the person meets people of the room elsewhere. */
type MeetingElsewhere = Pick<ParticipantCardNeeds, 'messagePrivately' | 'messageQuietly' | 'inviteToRoom'> & {
  /** Lets the person choose a room for another one, who may have left this one. */
  chooseRoomFor(participant: string, name: string): void;
};

export const meetingElsewhere = offer<OpenRoom, MeetingElsewhere>('private chats with people of a room');

/** The projects that have the room. */
type ProjectsOfRoom = {
  readonly names: readonly string[];
  /** Lets the person choose one more. */
  add(): void;
};

export const projectsOfRoom = offer<OpenRoom, ProjectsOfRoom>('projects of a room');
