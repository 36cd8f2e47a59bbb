import type { ArchivePort } from '../chat/archive-port.ts';
import type { Clock } from '../flow/clock.ts';
import type { EventSigner, NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import type { RoomPolicy, RozudovProof } from '../room/access/room-policy.ts';
import type { AskingDevice } from '../room/epochs/introduction.ts';
import type { PastEpoch } from '../room/epochs/past-epochs.ts';
import type { RoomInvitation } from '../room/invitations/invitation.ts';
import type { ProtocolGuard } from '../room/timers/protocol-timers.ts';
import type { ReadStillImage } from '../room/wire/roster-profile.ts';
import type { AgentSelf } from './agent-self.ts';
import type { Desk } from './keeper/desk.ts';
import type { EpochConflict } from './rekey-ledger.ts';

export type RoomSessionOptions = {
  readonly room: SessionRoom;
  readonly device: SessionDevice;
  readonly person: SessionPerson;
  /** What the session tells of the room. Whoever fails to take it does not stop the session. */
  readonly on?: SessionEvents | undefined;
  /** For a program that stops its sessions now and then. */
  readonly protocol?: ProtocolGuard | undefined;
};

/** What a device must know of a room to follow it. */
export type KnownRoom = {
  /** 32 bytes. Whoever holds them can read the room. */
  readonly secret: Uint8Array;
  /** The one key that may move the room to a new key of its own. Without it nobody can. */
  readonly authority?: string | undefined;
  readonly policy?: RoomPolicy | undefined;
  /** Whole seconds. Nothing that is published in the room outlives it. */
  readonly endsAt?: number | undefined;
  /** Where the room stood on the last visit: what `on.epoch` gave. */
  readonly epoch?: KeptEpoch | undefined;
  /** An epoch that the room is known to have reached. */
  readonly expectedEpoch?: number | undefined;
  /** It was made on a home node: nobody but its authority hands out keys there, and what is said goes after 30 days. */
  readonly isOnNode?: boolean | undefined;
};

export type SessionRoom = KnownRoom & {
  /** The secret half of `authority`, on the device that keeps the room: it moves the room on and answers who asks. */
  readonly authoritySk?: Uint8Array | undefined;
  /** For such a device: keeps a change of the key with what comes after it, and then publishes it, in place of the session. */
  readonly commitRekey?: ((rekey: NostrEvent, kept: KeptEpoch) => Promise<unknown>) | undefined;
  /** For such a device, where other windows may have the key as well. */
  readonly desk?: Desk | undefined;
  /** Whoever comes with it is let in by such a device. Without it, somebody else answers at the room's links. */
  readonly invitation?: RoomInvitation | undefined;
  /** Not a word before the authority has confirmed that this device belongs here: `join` waits for it. */
  readonly requireFreshEpoch?: boolean | undefined;
  /** So long it may take at most, for somebody who was let in only until then. */
  readonly confirmWithinMs?: number | undefined;
  /** Nobody but the room's owner hands out its keys, and only by hand: this device neither asks for them nor gives them away. */
  readonly keysByHand?: boolean | undefined;
};

/** This device, and what it gives the session to work with. */
export type SessionDevice = {
  /** Its own key for the room. */
  readonly deviceSk: Uint8Array;
  /** The caller closes it, after `leave`. */
  readonly transport: Transport;
  readonly clock: Clock;
  /** From 0 to below 1. */
  readonly random: () => number;
  /** What this device has kept of the room. Without it, the session knows only what relays still have. */
  readonly archive?: ArchivePort | undefined;
  /** Without it, the profiles that people share with the room come without their photos. */
  readonly readImage?: ReadStillImage | undefined;
};

/** Either the person's signer is at hand, or the credential was issued elsewhere and cannot be renewed here. */
export type SessionPerson = (PersonHere | PersonElsewhere) & {
  /** As the others in the room read it. */
  readonly name?: string | undefined;
  /** For rooms that let only those in for whom somebody vouches. */
  readonly proof?: RozudovProof | undefined;
  /** For a program. Without it, the room takes the device for a person's. */
  readonly agent?: AgentSelf | undefined;
  /** Without it, nobody is blocked. */
  readonly blocked?: BlockList | undefined;
  /** Gives the same object until somebody is called something else. */
  readonly known?: (() => KnownNames) | undefined;
};

/** What this person calls others whom they know, in whatever room they are. */
export type KnownNames = {
  /** Null for strangers. */
  nameOf(participant: string): string | null;
  /** Whether this person knows somebody else whose name looks the same: `seen`, as `lookOf` gives it. */
  isOfAnother(seen: string, participant: string): boolean;
};

/** From whom this person does not want to hear. They stay in the room, and nobody is told. */
export type BlockList = {
  has(participant: string): boolean;
  onChange(listener: () => void): () => void;
};

export type PersonHere = {
  readonly identity: EventSigner;
  readonly credential?: undefined;
  /** A credential from an earlier visit, used while it is good. */
  readonly resume?: NostrEvent | undefined;
  /** The seal secrets from earlier visits, oldest first. The session takes copies. */
  readonly sealKeys?: readonly Uint8Array[] | undefined;
  /**
   * Keeps a new credential before the session uses it, for the next visit to resume with. When it fails, the same credential
   * is offered again next time. The seal secret is wiped once the promise settles.
   */
  readonly retainCredential?: ((credential: NostrEvent, sealSk: Uint8Array) => Promise<unknown>) | undefined;
};

export type PersonElsewhere = { readonly credential: NostrEvent; readonly identity?: undefined };

export type SessionEvents = {
  /** The room has a new key, or other people belong to it. To be kept for the next visit. */
  readonly epoch?: ((kept: KeptEpoch) => void) | undefined;
  /** This person was removed: the room is over for them. */
  readonly removed?: ((exit: RoomExit) => void) | undefined;
  /** It is over for everybody. */
  readonly closed?: ((exit: RoomExit) => void) | undefined;
  /**
   * The room has moved to a key that this device does not hold, or must not use, and nobody has helped yet: it still reads what
   * came before, and sends nothing. Called during `join` or at any time after it.
   */
  readonly waiting?: ((waiting: boolean, state: EpochWaiting) => void) | undefined;
  /** This device was handed no keys for a part of the conversation. */
  readonly gap?: ((gap: EpochGap) => void) | undefined;
  /** The room's authority has made two keys for one epoch. All devices go on with the same one. */
  readonly conflict?: ((conflict: EpochConflict) => void) | undefined;
  /** Somebody asks for the room's key whom nobody has let in. */
  readonly unknownAsking?: ((asking: Pick<AskingDevice, 'participant' | 'device'>) => void) | undefined;
};

/** What a device keeps of a room's keys from one visit to the next. */
export type KeptEpoch = {
  readonly epoch: number;
  /** For epoch 0, the room's own. */
  readonly secret: Uint8Array;
  readonly past: readonly PastEpoch[];
  readonly removed: readonly string[];
  readonly members: readonly string[];
};

/**
 * `unknown`: the room's authority is there, but nobody has let this person in. `exposed`: somebody who was removed has the key as
 * well.
 */
export type EpochWaiting = 'unanswered' | 'unknown' | 'exposed';

/** Between these two epochs, this device has no keys: what was said there stays closed to it. */
export type EpochGap = { readonly from: number; readonly to: number; readonly at: number };

export type RoomExit = {
  readonly reason: 'removed' | 'closed';
  readonly epoch: number;
  /** The admin who asked for it, when that is known. */
  readonly by?: string | undefined;
  /** What was said is to be deleted as well. */
  readonly destruct?: boolean | undefined;
};
