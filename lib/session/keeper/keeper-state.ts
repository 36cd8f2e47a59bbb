import type { Seconds } from '../../flow/clock.ts';
import type { KeptPosting } from '../../quiet/posting.ts';
import { generateDeviceKeys } from '../../room/credentials/local-identity.ts';
import { createRoomInvitation } from '../../room/invitations/invitation.ts';
import { generateRoomSecret } from '../../room/room-keys.ts';
import type { KeptEpoch } from '../session-options.ts';

/** What a program that hosts a room keeps of it from one run to the next. The holder of this state is the room's keeper. */
export type KeeperState = {
  readonly secret: Uint8Array;
  /** The secret key of the room's authority, and of its invitation. */
  readonly inviterSk: Uint8Array;
  readonly bearer: Uint8Array;
  readonly persistent: boolean;
  /** The program's own identity in the room, when no other signer is given. */
  readonly personSk: Uint8Array;
  readonly deviceSk: Uint8Array;
  /**
   * The keys that open copies of new room keys for the program, oldest first. The program may stop before it has stored such a
   * room key.
   */
  readonly sealKeys: readonly Uint8Array[];
  /** Undefined as long as the room has its first key. */
  readonly kept?: KeptEpoch | undefined;
  /** Since when the room has its present key. */
  readonly epochAt: Seconds;
  /** The conversations beside the room's own. */
  readonly channels: readonly string[];
  readonly endsAt?: Seconds | undefined;
  /** The program's last wraps there, if the room is a quiet one. */
  readonly posting?: KeptPosting | undefined;
  /** The members' devices delete the room when it ends. */
  readonly destruct: boolean;
  /** The room is about to end. The next run ends it first, in case no member has heard of that. */
  readonly closed: boolean;
};

/** The state of a new room without members. */
export function newKeeperState(now: Seconds, endsAt: Seconds | undefined, destruct: boolean): KeeperState {
  const { invitation, inviterSk } = createRoomInvitation(true);
  return {
    secret: generateRoomSecret(),
    inviterSk,
    bearer: invitation.bearer,
    persistent: invitation.persistent,
    personSk: generateDeviceKeys().secretKey,
    deviceSk: generateDeviceKeys().secretKey,
    sealKeys: [],
    epochAt: now,
    channels: [],
    endsAt,
    destruct,
    closed: false,
  };
}
