import type { Part } from '../../../lib/flow/parts.ts';
import type { Person } from '../account/person.ts';
import { boardChats, ownBoards } from '../boards/person-parts.ts';
import { incomingCalls, lastRecording } from '../calls/person-parts.ts';
import { filesToDelete, uploadHolds } from '../files/person-parts.ts';
import { privateChats } from '../invitations/person-parts.ts';
import { roomsAsked, waysIn } from '../joining/person-parts.ts';
import { countUnread, personNotices, personNotifications } from '../notifications/person-parts.ts';
import { contactCards } from '../people/person-parts.ts';
import { keysOfProjects, roomsWithBoards, sharedProjects } from '../projects/person-parts.ts';
import { keptRelays } from '../room/facts/person-parts.ts';
import { photosOfOthers } from '../room/people/person-parts.ts';
import { takeOwnName } from '../rooms/own-name.ts';
import { drawings, listOfRooms, ringElsewhere } from '../rooms/person-parts.ts';
import { workInRooms } from '../tasks/person-parts.ts';

/** Everything that a person has as long as they act at this window. A new subject adds a line. */
export const PERSON_PARTS: readonly Part<Person>[] = [
  keptRelays,
  uploadHolds,
  filesToDelete,
  roomsWithBoards,
  boardChats,
  ownBoards,
  roomsAsked,
  waysIn,
  lastRecording,
  personNotifications,
  keysOfProjects,
  personNotices,
  countUnread,
  incomingCalls,
  sharedProjects,
  drawings,
  listOfRooms,
  takeOwnName,
  ringElsewhere,
  workInRooms,
  photosOfOthers,
  contactCards,
  privateChats,
];
