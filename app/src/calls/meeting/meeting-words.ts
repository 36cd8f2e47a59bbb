/** Tells a member why they cannot turn a device on. */
export const ONLY_SPEAKERS =
  'This call is in meeting mode: only speakers can use a microphone, camera or screen share. Raise your hand to ask to speak.';

export type MeetingPart = {
  readonly isHost: boolean;
  readonly isSpeaker: boolean;
  readonly isHandUp: boolean;
  /** So many people ask to speak. */
  readonly raised: number;
};

/** How the meeting stands for this person. */
export function meetingNoticeText({ isHost, isSpeaker, isHandUp, raised }: MeetingPart): string {
  if (isHost) return `Meeting mode is on. ${raised || 'No'} ${raised === 1 ? 'hand' : 'hands'} raised.`;
  if (isSpeaker) return 'Meeting mode: you are a speaker.';
  if (isHandUp) return 'Meeting mode: your hand is up. The host can make you a speaker.';
  return 'Meeting mode: only speakers can talk or show video.';
}

/** Says which devices were turned off for a member who was on the call. */
export function turnedOffText(devices: readonly string[]): string {
  if (devices.length === 0) return 'You were sending nothing.';
  return `Your ${devices.join(', ')} ${devices.length === 1 ? 'was' : 'were'} turned off.`;
}
