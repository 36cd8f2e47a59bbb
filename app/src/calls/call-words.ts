import type { Seconds } from '../../../lib/flow/clock.ts';
import type { CALL_LABELS } from '../../../lib/menu-commands.ts';
import { setApart } from '../../../lib/ui/set-apart.ts';
import type { OutgoingRing } from './ring/outgoing-ring.ts';

/** What the room's call button does when it is pressed. */
export type CallAction = 'start' | 'join' | 'leave';

export type CallStanding = {
  /** This device is on the call. */
  readonly mineOn: boolean;
  /** Others are, also other ones of this person. */
  readonly otherDevicesOn: boolean;
};

export function callAction({ mineOn, otherDevicesOn }: CallStanding): CallAction {
  if (mineOn) return 'leave';
  return otherDevicesOn ? 'join' : 'start';
}

type CallButton = { readonly text: (typeof CALL_LABELS)[number]; readonly title: string };

export const CALL_BUTTONS: Readonly<Record<CallAction, CallButton>> = {
  start: { text: 'Start call', title: 'Start a call in this room' },
  join: { text: 'Join call', title: 'A call is on in this room' },
  leave: { text: 'Leave call', title: 'You are on the call' },
};

/** Who is on a call that this device is not on. */
export function callOnText(people: readonly string[]): string {
  const names = people.map(setApart);
  const [first, second, ...more] = names;
  if (more.length > 1) return `Call on · ${first}, ${second} and ${more.length} more`;
  return `Call on · ${more.length > 0 ? `${first}, ${second} and ${more[0]}` : names.join(' and ')}`;
}

const MOST_NAMES = 3;

/** Says with whom this device is on a call. */
export function onCallWithText(names: readonly string[]): string {
  if (names.length === 0) return 'On the call. Just you.';
  const more = names.length > MOST_NAMES ? ` and ${names.length - MOST_NAMES} more` : '';
  return `On the call with ${names.slice(0, MOST_NAMES).map(setApart).join(', ')}${more}.`;
}

const CALLED: Readonly<Record<OutgoingRing, (name: string) => string>> = {
  ringing: (name) => `Calling ${name}…`,
  unanswered: (name) => `${name} did not answer.`,
  unopened: (name) => `${name} has not opened this chat yet.`,
};

/** Says in a private chat how the call to the other person stands. */
export const calledText = (name: string, ring: OutgoingRing): string => CALLED[ring](setApart(name));

export function callDuration(start: Seconds, now: Seconds): string {
  const elapsed = Math.max(0, now - start);
  const [hours, ...rest] = [Math.floor(elapsed / 3600), Math.floor(elapsed / 60) % 60, elapsed % 60];
  const clock = rest.map((part) => `${part}`.padStart(2, '0')).join(':');
  return hours ? `${hours}:${clock}` : clock;
}

/** Says on which other device the person speaks and hears. Null when all of it is here. */
export function elsewhereText({ mic, sound }: { readonly mic: boolean; readonly sound: boolean }): string | null {
  if (sound) return mic ? 'Mic and sound are on your other device.' : 'Sound plays on your other device.';
  return mic ? 'Your microphone is on your other device.' : null;
}

/** Another window of this program has taken the call over. */
export const CALL_ELSEWHERE = 'This room’s call is open in another tab.';

export const LEFT_ASLEEP = 'This device was asleep, so you have left the call.';

/** What a person can do whose browser cannot. */
export const OTHER_BROWSER = 'Open this room in another browser, such as Firefox or Chrome.';

export const NO_CALLS_HERE = `This browser cannot join calls. ${OTHER_BROWSER}`;

/** Stands beside a member who cannot be reached, or in place of the call. */
export const NO_RELAY_HERE =
  'No call relay is set up on this device, so this call may not connect on some networks. Set one up in Settings › Calls.';
