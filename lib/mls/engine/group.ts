import type { ClientState, GenerationSecret, KeyPackage, PrivateKeyPackage } from 'ts-mls';
import type { GroupContext } from 'ts-mls/groupContext.js';
import type { PackageRoute } from './types.ts';

/** All that a device holds of one group. Nothing of it changes: each step makes another. */
export type SessionState = {
  readonly id: string;
  readonly groupId: string;
  readonly ownLeafId: string;
  readonly homeBox: string;
  readonly installation: string;
  /** The home server was last seen with another installation: its mailboxes and slots are gone. */
  readonly isElsewhere: boolean;
  /** Null once it has joined, and where the group began. */
  readonly joining: Joining | null;
  /** Null before it has joined, and after it was removed. */
  readonly group: Group | null;
};

/** What a guest keeps until the Welcome has come. */
export type Joining = {
  readonly keyPackage: KeyPackage;
  readonly keys: PrivateKeyPackage;
  readonly welcomeMailbox: string;
  /** The device that lets this one in. */
  readonly inviterDevice: string;
  readonly response: Uint8Array;
};

export type Group = {
  readonly state: ClientState;
  /** From which the names of this epoch's mailboxes and of its slot follow. */
  readonly places: Uint8Array;
  /** The first attempt of this epoch's slot of which it is not known whether its commit counts. */
  readonly attempt: number;
  /** The commit that ended this epoch can no longer be had. */
  readonly isBehind: boolean;
  readonly pending: PendingCommit | null;
  readonly texts: readonly WaitingText[];
  /** The number of the last own text. */
  readonly lastNumber: number;
  readonly welcomes: readonly WaitingWelcome[];
  readonly ended: readonly EndedEpoch[];
  /** The last epoch in which each other member was heard, by leaf. */
  readonly heard: ReadonlyMap<string, bigint>;
  /** Oldest first. */
  readonly left: readonly LeftEpoch[];
  readonly split: Split | null;
  /** The numbers of texts that were read, by leaf. */
  readonly seen: ReadonlyMap<string, SeenNumbers>;
  readonly invitations: readonly IssuedInvitation[];
};

/** A change of the group that this device wants. */
export type Change =
  | { readonly type: 'Add'; readonly newcomers: readonly Newcomer[] }
  | { readonly type: 'Remove'; readonly leafId: string }
  | { readonly type: 'Roles'; readonly commitment: string; readonly admins: readonly string[] }
  | { readonly type: 'Update'; readonly binding: Uint8Array };

export type Newcomer = { readonly keyPackage: Uint8Array; readonly route: PackageRoute };

/**
 * A commit of this device, and the state to which it leads. A device cannot process its own commit: without that state, it would be out of
 * the group as soon as the others have followed.
 */
export type PendingCommit = {
  readonly change: Change;
  readonly envelope: Uint8Array;
  readonly next: ClientState;
  readonly welcome: Uint8Array | null;
};

export type WaitingText = {
  readonly number: number;
  readonly body: Uint8Array;
  /** The text as it goes out in this epoch. */
  readonly envelope: Uint8Array | null;
  /** The members who have still to get the text. Null until it is first encrypted. */
  readonly to: readonly string[] | null;
};

export type WaitingWelcome = { readonly envelope: Uint8Array; readonly route: PackageRoute };

/** Others who have not heard of its end go on writing there. */
export type EndedEpoch = { readonly epoch: bigint; readonly mailbox: string; readonly endedAt: number };

/** Another change leads out of that epoch than the one that this device has followed, or will follow. */
export type Split = {
  readonly epoch: bigint;
  /** The leaf of that change's author. */
  readonly by: string;
};

/** An epoch out of which this device has gone, while others may have stayed there. */
export type LeftEpoch = {
  readonly slot: string;
  /** The first attempt of the slot at which this device has not looked. */
  readonly attempt: number;
  readonly leftAt: number;
  /** The confirmation tag of the change that has led this device out of it. */
  readonly followed: Uint8Array;
  readonly context: GroupContext;
  readonly senderDataSecret: Uint8Array;
  /** The others by the places of their leaves, each with what opens and proves their changes. */
  readonly members: readonly {
    readonly place: number;
    readonly signatureKey: Uint8Array;
    readonly changes: GenerationSecret;
  }[];
};

/** The highest number of a device, and which of the 512 up to it have come: the lowest bit stands for the highest. */
export type SeenNumbers = { readonly highest: number; readonly mask: bigint };

export type IssuedInvitation = {
  readonly invitationId: string;
  readonly invitation: Uint8Array;
  readonly expiresAt: number;
  /** Hash of the answer that was taken. */
  readonly response: string | null;
};
