import type { ArchivePort } from '../chat/archive-port.ts';
import type { Clock, Seconds } from '../flow/clock.ts';
import type { EventSigner, NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import type { RoomPolicy, RozudovProof } from '../room/access/room-policy.ts';
import type { AskingDevice } from '../room/epochs/introduction.ts';
import type { PastEpoch, PastScope, PresentScope } from '../room/epochs/past-epochs.ts';
import type { RoomInvitation } from '../room/invitations/invitation.ts';
import type { ProtocolGuard } from '../room/timers/protocol-timers.ts';
import type { ReadStillImage } from '../room/wire/roster-profile.ts';
import type { AgentSelf } from './agent-self.ts';
import type { KnownDevice } from './credential-directory.ts';
import type { Desk } from './keeper/desk.ts';
import type { NamedPerson } from './people-view.ts';
import type { EpochConflict } from './rekey-ledger.ts';

export type RoomSessionOptions = {
  readonly room: SessionRoom;
  readonly device: SessionDevice;
  readonly person: SessionPerson;
  /** The session's calls about the room. An error in one of them does not stop the session. */
  readonly on?: SessionEvents | undefined;
  /** For a host that suspends its sessions now and then. */
  readonly protocol?: ProtocolGuard | undefined;
};

/** What a device must know of a room to follow it. */
export type KnownRoom = {
  /** 32 bytes. Their holders can read the room. */
  readonly secret: Uint8Array;
  /** The only key that may rekey the room. Without it, the room always keeps its first key. */
  readonly authority?: string | undefined;
  readonly policy?: RoomPolicy | undefined;
  /** No event in the room outlives this time. */
  readonly endsAt?: Seconds | undefined;
  /** The room's epoch on the last visit, as `on.epoch` got it. */
  readonly epoch?: KeptEpoch | undefined;
  /** Gives the people who were seen on earlier visits, as `on.people` got them last in any window of this device. */
  readonly people?: (() => KeptPeople | undefined) | undefined;
  /** An epoch that the room is known to have reached. */
  readonly expectedEpoch?: number | undefined;
  /** The room was made on a home node: only its authority hands out keys there, and messages are deleted after 30 days. */
  readonly isOnNode?: boolean | undefined;
};

export type SessionRoom = KnownRoom & {
  /** The secret half of `authority`, on the device that keeps the room. It rekeys the room and answers requests. */
  readonly authoritySk?: Uint8Array | undefined;
  /** Only for such a device: stores a rekey with the state that follows it, and then publishes it instead of the session. */
  readonly commitRekey?: ((rekey: NostrEvent, kept: KeptEpoch) => Promise<unknown>) | undefined;
  /** Only for such a device, when other windows may have the key as well. */
  readonly desk?: Desk | undefined;
  /** Such a device admits people who come with this invitation. Without it, another program answers for the room's links. */
  readonly invitation?: RoomInvitation | undefined;
  /** `join` waits until the authority has confirmed that this device belongs to the room. The device sends nothing before that. */
  readonly requireFreshEpoch?: boolean | undefined;
  /** The time limit of that confirmation, for a person who was admitted only until then. */
  readonly confirmWithinMs?: number | undefined;
  /** Only the room's owner hands out its keys, by hand: this device neither asks for them nor gives them away. */
  readonly keysByHand?: boolean | undefined;
};

/** This device, and what it provides for the session. */
export type SessionDevice = {
  /** The device's own key for the room. */
  readonly deviceSk: Uint8Array;
  /** Its keys there under other accounts. They only open what was meant for it. */
  readonly otherSks?: readonly Uint8Array[] | undefined;
  /** The caller closes it, after `leave`. */
  readonly transport: Transport;
  readonly clock: Clock;
  /** Returns a fraction from 0 up to, but not including, 1. */
  readonly random: () => number;
  /** This device's archive of the room. Without it, the session has only the messages that relays still hold. */
  readonly archive?: ArchivePort | undefined;
  /** Without it, the profiles that people share with the room have no photos. */
  readonly readImage?: ReadStillImage | undefined;
};

/** Either the person's signer is available, or the credential was issued elsewhere and cannot be renewed here. */
export type SessionPerson = (PersonHere | PersonElsewhere) & {
  /** The name that the other members see. */
  readonly name?: string | undefined;
  /** When they chose it, in milliseconds. Without it, that is now, and a name from another device of theirs gives way. */
  readonly nameAt?: number | undefined;
  /** For rooms that admit only people with a proof. */
  readonly proof?: RozudovProof | undefined;
  /** For a program. Without it, members see the device as a person's. */
  readonly agent?: AgentSelf | undefined;
  /** Without it, no participant is blocked. */
  readonly blocked?: BlockList | undefined;
  /** Returns the same object until a name changes. */
  readonly known?: (() => KnownNames) | undefined;
};

/** The names that this person has for people whom they know, in all rooms. */
export type KnownNames = {
  /** Null for strangers. */
  nameOf(participant: string): string | null;
  /** Whether this person knows another one whose name looks the same: `seen`, as `lookOf` returns it. */
  isOfAnother(seen: string, participant: string): boolean;
};

/** The people whom this person has blocked. They stay in the room, and nobody is told. */
export type BlockList = {
  has(participant: string): boolean;
  onChange(listener: () => void): () => void;
};

export type PersonHere = {
  readonly identity: EventSigner;
  readonly credential?: undefined;
  /** A credential from an earlier visit, which is used while it is valid. */
  readonly resume?: NostrEvent | undefined;
  /** The seal secrets from earlier visits, oldest first. The session makes copies. */
  readonly sealKeys?: readonly Uint8Array[] | undefined;
  /**
   * Stores a new credential before the session uses it, so that the next visit can resume with it. When this fails, the same
   * credential is offered again next time. The seal secret is wiped once the promise settles.
   */
  readonly retainCredential?: ((credential: NostrEvent, sealSk: Uint8Array) => Promise<unknown>) | undefined;
};

export type PersonElsewhere = { readonly credential: NostrEvent; readonly identity?: undefined };

export type SessionEvents = {
  /** The room has a new key, or other members. Keep the value for the next visit. */
  readonly epoch?: ((kept: KeptEpoch) => void) | undefined;
  /**
   * This device is about to keep its first message under a key of the room. It can read the message on later visits only if the
   * caller keeps that key, too.
   */
  readonly keyInUse?: ((key: PresentScope) => void) | undefined;
  /** Another person was seen in the room, or a member has another name. Keep the value for the next visit. */
  readonly people?: ((kept: KeptPeople) => void) | undefined;
  /** This person was removed: the room is over for them. */
  readonly removed?: ((exit: RoomExit) => void) | undefined;
  /** The room is over for everybody. */
  readonly closed?: ((exit: RoomExit) => void) | undefined;
  /**
   * The room has a key that this device does not hold, or must not use, and no other device has helped yet. The device can read
   * earlier messages, and sends nothing. Called during `join` or at any time after it.
   */
  readonly waiting?: ((waiting: boolean, state: EpochWaiting) => void) | undefined;
  /** This device got no keys for a part of the conversation. */
  readonly gap?: ((gap: EpochGap) => void) | undefined;
  /** The room's authority has made two keys for one epoch. All devices continue with the same one. */
  readonly conflict?: ((conflict: EpochConflict) => void) | undefined;
  /** A person who has not been admitted asks for the room's key. */
  readonly unknownAsking?: ((asking: Pick<AskingDevice, 'participant' | 'device' | 'name'>) => void) | undefined;
};

/** What a device keeps of a room's keys from one visit to the next. */
export type KeptEpoch = {
  readonly epoch: number;
  /** For epoch 0, the room's own secret. */
  readonly secret: Uint8Array;
  readonly past: readonly PastEpoch[];
  readonly removed: readonly string[];
  readonly members: readonly string[];
  /** All keys that the room has left, however long ago. They open what this device keeps, and go to no other one. */
  readonly left?: readonly PastScope[] | undefined;
};

/** The people whom a device has seen in a room, also removed ones. Members who only read are on no list before its key changes. */
export type KeptPeople = {
  /** The room's key at that time, and its number. */
  readonly epoch: number;
  readonly keyId: string;
  readonly people: readonly KeptPerson[];
  /** On a device that keeps the room: the devices that get copies of its next key. */
  readonly devices: readonly KnownDevice[];
};

export type KeptPerson = NamedPerson & {
  /** When the person chose the name, in milliseconds. */
  readonly nameAt: number;
  /** Whether the person has used that key, and so gets the next one. */
  readonly hasKey: boolean;
};

/**
 * `unknown`: the room's authority is online, but this person has not been admitted yet. `exposed`: a removed member has the key
 * as well.
 */
export type EpochWaiting = 'unanswered' | 'unknown' | 'exposed';

/** This device has no keys for the epochs between these two, and cannot read the messages from that time. */
export type EpochGap = { readonly from: number; readonly to: number; readonly at: Seconds };

export type RoomExit = {
  readonly reason: 'removed' | 'closed';
  readonly epoch: number;
  /** The admin who asked for it, when that is known. */
  readonly by?: string | undefined;
  /** The messages are to be deleted as well. */
  readonly destruct?: boolean | undefined;
};
