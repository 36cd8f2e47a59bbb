/*
 * Resolves to true at once when no recording notice is current; otherwise the person's answer to a
 * dialog in the room decides.
 */
import type { OpenRoom } from '../../open/open-room.ts';
import type { RecordingNotices } from './recording-notices.ts';

/** Whoever joins a call that others record knows it before. */
export async function agreesToRecording(room: OpenRoom, { current }: RecordingNotices): Promise<boolean> {
  // A call without a notice is joined without any question.
  if (!current) return true;
  return room.page.dialogs.confirmInRoom(room, {
    title: 'This call is being recorded',
    message: `${current.who} If you join, the media you share may be recorded. You can stay in the room and read the chat without joining the call.`,
    confirmLabel: 'Join and be recorded',
    cancelLabel: 'Not now',
  });
}
