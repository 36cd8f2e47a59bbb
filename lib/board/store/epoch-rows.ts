import type { NostrEvent } from '../../nostr/event.ts';
import type { Clocks, OfEpoch, Plain } from './plain.ts';

export type RecordsRow = OfEpoch & {
  readonly held: readonly HeldRecord[];
  readonly view: RecordsView;
  readonly currentId?: string;
  readonly closingId?: string;
  readonly generation: number;
};

export type HeldRecord = { readonly epoch: number; readonly event: NostrEvent };

/** What an epoch's records say about whose edits count. */
export type RecordsView = {
  readonly firstHeldEpoch: number;
  readonly current?: {
    readonly epoch: number;
    readonly mode: 'link' | 'approve';
    readonly members: readonly string[];
  };
  readonly closing?: ClosingCut;
  readonly priorClosings?: readonly ClosingCut[];
  /** Cuts that come with later epochs. They are not stored in this row. */
  readonly laterClosings?: readonly ClosingCut[];
};

/** How far the edits count of an epoch that has ended. */
export type ClosingCut = {
  readonly epoch: number;
  /** The beginnings of the keys of all devices that went on into the next epoch. */
  readonly keep: readonly string[];
  readonly sv: Clocks;
};

export type EpochRow = OfEpoch & {
  readonly keys: { readonly epoch: number; readonly id: string; readonly key: Uint8Array };
  readonly winnerId?: string;
  readonly rekeyCreatedAt?: number;
  readonly generation: number;
};

/** How far this device has come on its way into an epoch. */
export type EpochTransitionRow = OfEpoch & {
  readonly fromEpoch: number;
  readonly person: string;
  readonly device: string;
  readonly winner: NostrEvent;
  readonly rekeyCreatedAt: number;
  readonly outcome: 'opened' | 'removed' | 'left-out' | 'closed';
  readonly removed: readonly string[];
  readonly query?: Plain;
  readonly observedAt: number;
  readonly phase: 'followed' | 'frozen' | 'entered' | 'ended';
  readonly secret?: Uint8Array;
  readonly via?: 'device-subkey' | 'person';
  readonly replaced?: readonly string[];
  readonly attribution?: readonly (readonly [devicePrefix: string, people: readonly string[]])[];
  readonly cut?: {
    readonly recordId: string;
    readonly status: string;
    readonly reason?: string;
    readonly reload?: Plain;
  };
  readonly gapChecks?: readonly { readonly at: number; readonly relays: readonly string[] }[];
  readonly gap?: { readonly skipped: readonly number[]; readonly cuts: readonly ClosingCut[] };
  readonly viaLink?: { readonly welcomeId: string };
  readonly closureLoser?: string;
};

export type CertificateRow = OfEpoch & { readonly credentialId: string; readonly credential: NostrEvent };
