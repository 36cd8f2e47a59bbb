import { setApart } from '../../../../lib/ui/set-apart.ts';
import type { JoinRequest } from '../../open/join-request.ts';
import type { RoomPhase } from '../../open/room-context.ts';
import { FOLLOW_UP } from '../asking/join-request-model.ts';
import type { LetsMakerIn } from '../link/made-elsewhere.ts';
import type { WayIn } from './way-in.ts';

export type DoorState = {
  readonly phase: Exclude<RoomPhase, { at: 'joined' | 'over' | 'saved' }>;
  readonly title: string;
  /** They made the room, or have been there, on any of their devices. */
  readonly past: 'made' | 'visited' | null;
  /** Who can let the person in who made the room on another device. Null for all others. */
  readonly letsMakerIn: LetsMakerIn | null;
  readonly way: WayIn;
  readonly byNameAlone: boolean;
  /** Their other device has to add this one anew. */
  readonly pairingRanOut: boolean;
  /** They were in the room by name alone, before they signed in. */
  readonly wasGuest: boolean;
  readonly hasLeft: boolean;
  /** Says that their files or calls do not reach the others in the room. Null where both do. */
  readonly cutOff: string | null;
  /** What the person is called in rooms, when they have said so before. */
  readonly name: string | null;
  /** It was a guest who said that name: a person who signs in sees it before others do. */
  readonly hasGuestsName: boolean;
  /** False when the person goes straight in, as the one they were before. */
  readonly asked: boolean;
  /** They tried to go in without a name. */
  readonly nameMissing: boolean;
  /** What the room is called from which they came, or null. */
  readonly before: string | null;
  /** It takes so long that the person may want to give up. */
  readonly slow: boolean;
};

export type DoorModel = {
  readonly title: string;
  readonly lead: string;
  readonly problem: string | null;
  readonly form: DoorForm | null;
  readonly retry: string | null;
  readonly goBack?: string | null;
  readonly stop: string | null;
  /** A member has to let the guest in. It takes the place of the form, as what follows does. */
  readonly request?: JoinRequest;
  readonly awaited?: AwaitedPress;
  /** Nothing is left to do here but to go back. */
  readonly isFinal?: true;
};

/** The person has to press something elsewhere. */
export type AwaitedPress = {
  readonly text: string;
  readonly hint: string;
  /** What both places show. */
  readonly digits?: string;
  /** Where it is missing, they can only leave the room. */
  readonly stop?: () => void;
};

export type DoorForm = {
  readonly button: string;
  readonly busy: boolean;
  readonly name: { readonly text: string; readonly hint: string | null; readonly problem: string | null } | null;
  /** The other way in. */
  readonly instead: 'signIn' | 'byNameAlone' | null;
};

const WAS_GUEST = 'You were here as a guest. Others will see you as somebody new.';
const BEING_ADDED = 'This device will be you in this room.';
const ASK_FOR_LINK = 'Check your connection and try again. If that does not help, ask for a new link.';
const MADE_ELSEWHERE = {
  member: 'You made this room on another device. Open it there to let this one in, or ask a member who is in the room.',
  maker: 'You made this room on another device. It has to be open there, so that you can let this one in.',
};
const PAIRING_RAN_OUT = 'This device’s pass for this room has run out. Ask your other device for a new one.';

export function doorModel(state: DoorState): DoorModel {
  const { phase, letsMakerIn, asked, slow } = state;
  const title = setApart(state.title);
  if (phase.at === 'failed') {
    const goBack = state.before && `Back to ${setApart(state.before)}`;
    const failed = { title: `${title} did not open`, form: null, goBack, stop: 'Go back to your rooms' };
    if (phase.isFinal) return { ...failed, lead: asSentence(phase.problem), problem: null, retry: null, isFinal: true };
    return {
      ...failed,
      lead: letsMakerIn ? MADE_ELSEWHERE[letsMakerIn] : ASK_FOR_LINK,
      problem: asSentence(phase.problem),
      retry: 'Try again',
    };
  }

  const withoutForm = { title, problem: null, form: null, retry: null, stop: null };
  if (phase.at === 'asking') {
    const { request } = phase;
    const lead = request.step === 'preview' ? request.lead : FOLLOW_UP;
    return { ...withoutForm, lead: letsMakerIn ? MADE_ELSEWHERE[letsMakerIn] : lead, request };
  }
  const awaited = awaitedPress(phase);
  if (awaited) return { ...withoutForm, lead: phase.at === 'opening' ? BEING_ADDED : welcome(state), awaited };

  const waiting = phase.at !== 'door';
  const stop = waiting && slow ? 'Stop and go back to your rooms' : null;
  const note = phase.at === 'joining' ? phase.note : 'Connecting to the room…';
  if (waiting && !asked) return { title: `Opening ${title}`, lead: note, problem: null, form: null, retry: null, stop };

  return {
    title,
    lead: waiting ? note : [welcome(state), state.cutOff].filter(Boolean).join(' '),
    problem: waiting ? null : phase.problem,
    form: doorForm(state, waiting),
    retry: null,
    stop,
  };
}

function awaitedPress(phase: DoorState['phase']): AwaitedPress | null {
  if (phase.at === 'joining' && phase.stopSigner) {
    const hint = 'Open your signer app and approve the request.';
    return { text: 'Waiting for your signer…', hint, stop: phase.stopSigner };
  }
  if (phase.at === 'opening' && phase.pairingDigits) {
    const hint = 'It asks about the device with these digits.';
    return { text: 'Confirm on your other device', hint, digits: phase.pairingDigits };
  }
  return null;
}

/** Empty for people who know where they are. */
function welcome({ pairingRanOut, past, wasGuest, hasLeft, way }: DoorState): string {
  if (pairingRanOut) return PAIRING_RAN_OUT;
  if (wasGuest && way !== 'name') return WAS_GUEST;
  if (hasLeft) return 'You left this room.';
  if (past === 'made') return 'Your room is ready.';
  return past === 'visited' ? '' : 'You have been invited to this room.';
}

function doorForm({ way, byNameAlone, name, hasGuestsName, nameMissing }: DoorState, busy: boolean): DoorForm {
  const ownName = hasGuestsName ? null : name;
  const asksName = way === 'name' || (way === 'signedIn' && !ownName);
  return {
    button: busy ? 'Joining…' : buttonText(way, ownName),
    busy,
    name: asksName
      ? {
          text: name ?? '',
          hint: byNameAlone ? 'This is not your Nostr account, even with the same name.' : null,
          problem: nameMissing ? 'Enter a name.' : null,
        }
      : null,
    instead: busy || byNameAlone ? null : OTHER_WAY[way],
  };
}

const OTHER_WAY: Readonly<Record<WayIn, DoorForm['instead']>> = {
  name: 'signIn',
  signedIn: null,
  reconnect: 'byNameAlone',
  extension: 'byNameAlone',
  otherDevice: 'byNameAlone',
};

function buttonText(way: WayIn, name: string | null): string {
  if (way === 'name') return 'Join';
  if (way === 'extension') return 'Continue with your Nostr extension';
  if (way === 'otherDevice') return 'Sign in with Nostr';
  return way === 'signedIn' && name ? `Continue as ${name}` : 'Continue with your Nostr account';
}

/** Errors from deeper down begin small and end without a full stop. */
export const asSentence = (text: string): string =>
  text.charAt(0).toUpperCase() + text.slice(1).replace(/[^.!?]$/, '$&.');
