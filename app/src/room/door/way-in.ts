/** What is known of the person at the door. */
export type Visitor = {
  readonly signedIn: boolean;
  /** Somebody signed in on this device before. */
  readonly remembered: boolean;
  /** This device may still go into the room as that person, without asking their signer. */
  readonly hasPass: boolean;
  /** The browser has a signer that could sign in. */
  readonly extension: boolean;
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
