import { offer } from '../../../lib/flow/parts.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { createRoomMeeting, type RoomMeeting, type RoomMeetingNeeds } from './meeting/room-meeting.ts';
import { followRecordingNotices, type RecordingNotices } from './recording/recording-notices.ts';

/** The rules for all members on the room's calls: who may speak there, and who records them. */
export type CallRules = {
  readonly meeting: RoomMeeting;
  readonly notices: RecordingNotices;
};

export const rulesOfCalls = offer<OpenRoom, CallRules>('rules of calls');

/** `readers` are for what is said about it on the room's control channel. */
export function followCallRules(room: OpenRoom, { sayToRoom, note, silence }: Omit<RoomMeetingNeeds, 'authority'>) {
  const { access } = room;
  const authority = access?.authority ?? null;
  const meeting = createRoomMeeting(room, { authority, sayToRoom, note, silence });
  const notices = followRecordingNotices(room, { authority, sayToRoom, note });
  return { meeting, notices, readers: { ...meeting.readers, ...notices.readers } };
}
