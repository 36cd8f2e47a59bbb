import type { Life } from '../../../lib/flow/life.ts';
import type { InRoom } from '../records/name-in-room.ts';
import type { PersonStore } from '../records/stores.ts';
import type { Account, AccountContext } from './account-context.ts';

/**
 * The person who acts at this window, until another one does. Their rooms end with them, and work that began for them goes on in
 * their own records.
 */
export interface Person extends Life {
  readonly account: AccountContext;
  /** The key of the account as which they act, or did when they left. Null for a visitor. */
  readonly pubkey: string | null;
  /** Their rooms, keys and unsent messages. */
  readonly records: PersonStore;
  /** Settles when the sign-in of the last time is back, or cannot be had without the person. */
  readonly signerRestored: Promise<void>;
  /** Asks the signer of the last time, and waits a little. Tells whether they are signed in again. */
  reconnect(): Promise<boolean>;
  /** Gives null when they gave up. */
  signIn(): Promise<Account | null>;
  /** What they are called in rooms. As a guest, and for the person of a device that has paired this one, they have another name there. */
  name(room?: InRoom): string | null;
  /** Null changes nothing. */
  rename(name: string | null, how?: Renaming): void;
  /** The room is null until its link has been read. */
  atDoor(roomId: string | null): PersonAtDoor;
}

type Renaming = {
  /** The name is for rooms in which they hide their account. */
  readonly byNameAlone?: boolean;
  /** The program has found the name in a room. One that they say on any of their devices takes its place. */
  readonly isFound?: boolean;
};

/** What a room's door has to know of the person. */
export type PersonAtDoor = {
  readonly signedIn: boolean;
  /** An account has been signed in on this device before. */
  readonly remembered: boolean;
  /** This device may still go into the room as that person, without asking their signer. */
  readonly hasPass: boolean;
  /** Their other device had added this one to the room, and that holds no more. */
  readonly pairingRanOut: boolean;
  /** They were in the room by name alone, and have signed in since. */
  readonly wasGuest: boolean;
  /** They had had enough of the room. */
  readonly hasLeft: boolean;
  /** The browser has a signer that could sign in. */
  readonly extension: boolean;
  readonly name: string | null;
  /** It was a guest who said that name. They may be another person. */
  readonly hasGuestsName: boolean;
  /** What they are called where they go in by name alone. */
  readonly guestName: string | null;
  /** The text of the button that leads to other personas. Null where there are none. */
  readonly switchPersona: string | null;
};
