import type { OpenRoom } from '../open/open-room.ts';
import { type CallPeopleNeeds, followCallPeople } from './call-people.ts';
import { type DockNeeds, showDock } from './dock.tsx';
import type { RoomCall } from './room-call.ts';
import { followCallMarks } from './share/marks/call-marks.ts';
import { showOwnMarks } from './share/protected/show-own-marks.ts';
import { type ShowCallNeeds, showCall } from './show-call.ts';

export type CallScreenNeeds = CallPeopleNeeds & Omit<ShowCallNeeds, 'people' | 'marks'> & Omit<DockNeeds, 'people'>;

/** What the person sees of the call: with its room on screen, and beside another one. */
export function showCallScreen(room: OpenRoom, call: RoomCall, needs: CallScreenNeeds): void {
  const { speaking, photos, checks, opening, pane, views, composer, dock, meeting, recording, notices } = needs;
  const { invite, board, showChats } = needs;
  const people = followCallPeople(room, call, { speaking, photos, checks, opening });
  const marks = followCallMarks(room, call);
  showOwnMarks(room, call, marks);
  showCall(room, call, { pane, views, composer, people, marks, meeting, recording, photos, invite, board });
  showDock(room, call, { dock, people, recording, notices, showChats });
}
