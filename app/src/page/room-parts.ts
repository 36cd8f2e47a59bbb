import type { Part } from '../../../lib/flow/parts.ts';
import { boardsInChat, roomBoard } from '../boards/room-parts.ts';
import { roomRelay } from '../call-relay-node/room-parts.ts';
import { callLines, callRecording, callRules, callScreen, ring, roomCall } from '../calls/room-parts.ts';
import { roomFiles } from '../files/room-parts.ts';
import { tellOfRoute } from '../home-server/tell-of-route.ts';
import { followPrivateChat, invitationsInRoom, meetingPeopleOfRoom } from '../invitations/room-parts.ts';
import { tellCutOff } from '../joining/enter/tell-cut-off.ts';
import { tellOfPass } from '../joining/enter/tell-of-pass.ts';
import { followLink } from '../joining/link/follow-link.ts';
import { guests, linkChanges, waysIntoThisRoom } from '../joining/room-parts.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { projectsOfThisRoom } from '../projects/room-parts.ts';
import { barOfRoom, menusOfRoom, roomCommands } from '../room/bar/room-parts.ts';
import { keyChecks } from '../room/checks/room-parts.ts';
import { controlMessages } from '../room/control/control-messages.ts';
import { roomControl } from '../room/control/room-parts.ts';
import { allConversations } from '../room/conversations/room-parts.ts';
import { roomDetails } from '../room/details/room-parts.ts';
import { endRoom, endWithPerson, roomEnding } from '../room/endings/room-parts.ts';
import { reseedRoomArchive } from '../room/facts/reseed-room-archive.ts';
import { roomFacts, roomMove } from '../room/facts/room-parts.ts';
import { followOwnName } from '../room/people/own-appearance.ts';
import { ownProfile, roomPhotos } from '../room/people/room-parts.ts';
import { aroundBoard, aroundCall } from '../room/room-parts.ts';
import { askForLastingStorage } from '../rooms/lasting-storage.ts';
import { placeOfRoom } from '../rooms/room-parts.ts';
import { roomTasks, tasksFromElsewhere } from '../tasks/room-parts.ts';

/** Everything that an open room has, on screen or not. A new subject adds a line. */
export const ROOM_PARTS: readonly Part<OpenRoom>[] = [
  roomEnding,
  endRoom,
  placeOfRoom,
  askForLastingStorage,
  tellOfPass,
  tellCutOff,
  tellOfRoute,
  linkChanges,
  waysIntoThisRoom,
  followLink,
  guests,
  roomFacts,
  roomMove,
  reseedRoomArchive,
  roomPhotos,
  ownProfile,
  followOwnName,
  keyChecks,
  roomControl,
  controlMessages,
  roomFiles,
  allConversations,
  followPrivateChat,
  invitationsInRoom,
  meetingPeopleOfRoom,
  projectsOfThisRoom,
  aroundCall,
  callRules,
  roomRelay,
  roomCall,
  callRecording,
  callScreen,
  callLines,
  ring,
  aroundBoard,
  roomBoard,
  boardsInChat,
  roomTasks,
  tasksFromElsewhere,
  roomDetails,
  roomCommands,
  menusOfRoom,
  barOfRoom,
  endWithPerson,
];
