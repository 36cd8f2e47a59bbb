import type { PersonAtDoor } from '../../account/person.ts';

/** What is known of the person at the door. */
export type Visitor = Omit<PersonAtDoor, 'name'> & {
  /** Chosen at this door, in place of the account. */
  readonly byNameAlone: boolean;
};

/** As whom the person goes in when they press the door's button. The last two have to sign in first. */
export type WayIn = 'name' | 'signedIn' | 'reconnect' | 'extension';

export function wayIn({ signedIn, remembered, hasPass, extension, byNameAlone }: Visitor): WayIn {
  if (byNameAlone) return 'name';
  if (signedIn || (remembered && hasPass)) return 'signedIn';
  if (remembered) return 'reconnect';
  return extension ? 'extension' : 'name';
}
