import type { PersonAtDoor } from '../../account/person.ts';

/** What is known of the person at the door. */
export type Visitor = Omit<
  PersonAtDoor,
  'name' | 'hasGuestsName' | 'guestName' | 'switchPersona' | 'wasGuest' | 'hasLeft'
> & {
  /** Chosen at this door, in place of the account. */
  readonly byNameAlone: boolean;
};

/** As whom the person goes in when they press the door's button. The last three have to sign in first. */
export type WayIn = 'name' | 'signedIn' | 'reconnect' | 'extension' | 'otherDevice';

export function wayIn({ signedIn, remembered, hasPass, pairingRanOut, extension, byNameAlone }: Visitor): WayIn {
  if (byNameAlone) return 'name';
  if (signedIn || (remembered && hasPass)) return 'signedIn';
  if (remembered) return 'reconnect';
  if (extension) return 'extension';
  // a new name would make them another person than before
  return pairingRanOut ? 'otherDevice' : 'name';
}
