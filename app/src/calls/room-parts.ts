import { createRef } from 'preact';
import { part } from '../../../lib/flow/parts.ts';
import { messageBox } from '../conversation/page-parts.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { destinations } from '../open/page-parts.ts';
import { byId } from '../shell/page-elements.ts';
import { showCallLines } from './call-lines.tsx';
import { followCallRules, rulesOfCalls } from './call-rules.ts';
import { choicesAtDoor, memberRelays, openingOfChat, roomAroundCall } from './host.ts';
import { openCallScreen } from './open-call-screen.ts';
import { callOfWindow, publicCallRelays } from './page-parts.ts';
import { incomingCalls, lastRecording, recordingDisk } from './person-parts.ts';
import { createCallRecording } from './recording/record-call.ts';
import { showRing } from './ring/show-ring.ts';
import { createRoomCall, type RoomCall } from './room-call.ts';
import { stopOwnMedia } from './stop-own-media.ts';

/** Who may speak on the room's calls, and who records them. */
export const callRules = rulesOfCalls.by((room) => {
  const { sayToRoom, note } = roomAroundCall.of(room);
  return followCallRules(room, { sayToRoom, note, silence: () => stopOwnMedia(roomCall.of(room)) });
});

export const roomCall = part('call of a room', (room: OpenRoom): RoomCall => {
  const relays = { publicRelays: publicCallRelays.of(room.page), roomRelays: memberRelays.of(room) };
  return createRoomCall(room, callOfWindow.of(room.page), relays, choicesAtDoor.of(room), callRules.of(room));
});

export const callRecording = part('recording of a call', (room: OpenRoom) => {
  const { meeting, notices } = callRules.of(room);
  return createCallRecording(room, {
    call: roomCall.of(room),
    meeting,
    notices,
    kept: lastRecording.of(room.person),
    disk: recordingDisk.of(room.person),
    title: roomAroundCall.of(room).title,
  });
});

export const callScreen = part('screen of a call', (room: OpenRoom) => {
  /** The room's bar has there what chooses how the call is shown. */
  const views = createRef<HTMLDivElement>();
  const call = roomCall.of(room);
  const { meeting, notices } = callRules.of(room);
  const { photos, checks, invite, board } = roomAroundCall.of(room);
  openCallScreen(room, call, {
    pane: byId('callPane'),
    dock: byId('callDock'),
    views,
    speaking: call.speaking,
    photos,
    checks,
    opening: openingOfChat.of(room),
    composer: messageBox.of(room.page),
    meeting,
    notices,
    recording: callRecording.of(room),
    invite,
    board,
    showChats: () => destinations.of(room.page).showDestination('chats'),
  });
  return { views };
});

export function callLines(room: OpenRoom): void {
  const { meeting, notices } = callRules.of(room);
  showCallLines(room, {
    element: byId('callLines'),
    meeting,
    notices,
    recording: callRecording.of(room),
    kept: lastRecording.of(room.person),
    composer: messageBox.of(room.page),
    shown: roomAroundCall.of(room).shown,
  });
}

/** Says that a member calls. */
export function ring(room: OpenRoom): void {
  const { photos } = roomAroundCall.of(room);
  showRing(room, roomCall.of(room), {
    element: byId('callNotice'),
    photos,
    incoming: incomingCalls.of(room.person),
  });
}
