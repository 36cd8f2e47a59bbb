import type { NostrEvent } from '../../nostr/event.ts';
import type { CreationPhase } from '../view.ts';
import type { OfBoard, OfEpoch, Plain } from './plain.ts';

/** The keys of a board that was made on this device. */
export type KeeperRow = OfBoard & {
  readonly authoritySecretKey: Uint8Array;
  readonly epochZeroSecret: Uint8Array;
  readonly creation?: {
    readonly phase: CreationPhase;
    readonly invitationLink: string;
    readonly welcomeEvent: NostrEvent;
    readonly recordEvent: NostrEvent;
    readonly savedBoard: Plain;
    /** How far the welcome, the record and the first edit have come. */
    readonly sent?: Plain;
  };
  readonly recovery?: Plain;
};

/** A new key that the keeper of a board prepares. `keeper/intent.ts` says what the other fields hold. */
export type KeeperRekeyRow = OfEpoch & {
  readonly intentId: string;
  readonly phase: 'built' | 'publishing' | 'confirmed' | 'adopted' | 'lost' | 'superseded';
  readonly person: string;
  readonly device: string;
  readonly secret?: Uint8Array;
  readonly rekey: NostrEvent;
  readonly [field: string]: Plain;
};

/** One device of one person, as the keeper of a board knows it. */
export type RegistryRow = OfBoard & {
  readonly participant: string;
  readonly device: string;
  readonly prefix: string;
  readonly latestSubKey: string;
  readonly latestSubKeyEpoch: number;
  readonly credentialExpiresAt: number;
  readonly firstSeen: number;
  readonly lastSeen: number;
  readonly firstReceived: number;
  readonly revoked: boolean;
  readonly conflicted: boolean;
  readonly recordedEpoch?: number;
  readonly intentId?: string;
};
