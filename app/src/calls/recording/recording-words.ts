import type { Capture } from '../../../../lib/chat/control-message.ts';

/** What a recording has in it. */
export const CAPTURED: Readonly<Record<Capture, string>> = {
  audio: 'call audio',
  gallery: 'gallery video and call audio',
  speaker: 'speaker video and call audio',
  'screen-camera': 'a screen share with camera and call audio',
};

export const PAUSED =
  'Your recording is paused. Paused time is omitted from the saved file. Everybody still sees the recording notice.';

/** `size` as people read it. */
export const recordingHereText = (capture: Capture, size: string): string =>
  `You are recording ${capture === 'audio' ? 'this call’s audio' : CAPTURED[capture]} (${size} so far). Everybody in the room can see this notice.`;

/** `who` says in sentences who records what. */
export const recordedText = (since: string, who: string): string =>
  `This call is being recorded, since ${since}. ${who} Quendle cannot stop anybody recording with another app, recording or not.`;

export const unconfirmedText = (heardAt: string): string =>
  `This call may still be recording: the notice was last confirmed at ${heardAt}.`;

/** `size` is null when nothing was recorded. */
export function stoppedText(size: string | null, reason?: string): string {
  const because = reason ? ` because ${reason}` : '';
  return size === null
    ? `Recording stopped${because}. Nothing was recorded.`
    : `Recording stopped${because}: ${size}, on this device only. Share it in the room or save it.`;
}

/** For a recording that was still running, or not saved, when the program ended. */
export const broughtBackText = (size: string): string =>
  `Your recording from before Quendle ended is ready: ${size}, on this device only. Open a room to share or save it.`;

/** Such as "04:09 recorded". */
export function elapsedText(milliseconds: number): string {
  const seconds = Math.floor(milliseconds / 1000);
  const two = (value: number) => String(value).padStart(2, '0');
  return `${two(Math.floor(seconds / 60))}:${two(seconds % 60)} recorded`;
}
