import type { KeptPosting } from '../../quiet/posting.ts';
import { generateDeviceKeys } from '../../room/credentials/local-identity.ts';
import { createRoomInvitation } from '../../room/invitations/invitation.ts';
import { generateRoomSecret } from '../../room/room-keys.ts';
import type { KeptEpoch } from '../session-options.ts';

/** What a program that hosts a room keeps of it, from one run to the next. Whoever has it is the room's keeper. */
export type KeeperState = {
  readonly secret: Uint8Array;
  /** The secret key of the room's authority, and of its invitation. */
  readonly inviterSk: Uint8Array;
  readonly bearer: Uint8Array;
  readonly persistent: boolean;
  /** As whom the program is in the room, when nobody else signs for it. */
  readonly personSk: Uint8Array;
  readonly deviceSk: Uint8Array;
  /** What opens the copies of new keys that were made for it, oldest first. It may end before it has kept such a key. */
  readonly sealKeys: readonly Uint8Array[];
  /** Missing as long as the room has its first key. */
  readonly kept?: KeptEpoch | undefined;
  /** Since when the room has its present key. Whole seconds, as `endsAt`. */
  readonly epochAt: number;
  /** The conversations beside the room's own. */
  readonly channels: readonly string[];
  readonly endsAt?: number | undefined;
  /** What the program has sent last there, where the room is a quiet one. */
  readonly posting?: KeptPosting | undefined;
  /** Its members delete it when it ends. */
  readonly destruct: boolean;
  /** It is to end. Whoever goes on from here ends it first, in case nobody has heard of that. */
  readonly closed: boolean;
};

/** Of a room that nobody has entered yet. */
export function newKeeperState(now: number, endsAt: number | undefined, destruct: boolean): KeeperState {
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
