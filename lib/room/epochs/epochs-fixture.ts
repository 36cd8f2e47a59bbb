import type { NostrEvent } from '../../nostr/event.ts';
import { createDeviceCredential } from '../credentials/device-credential.ts';
import { type DeviceKeys, generateDeviceKeys, localIdentity } from '../credentials/local-identity.ts';
import { deriveEpoch, deriveRoom, type EpochKey } from '../room-keys.ts';
import type { EpochLink } from './member-epoch-wire.ts';
import { encodeRekeyEvent, generateEpochSecret, type Rekey } from './rekey-writer.ts';

/** A room for tests: its authority, people with a device each, and consecutive epochs. */

export const bytesFrom = (first: number): Uint8Array => Uint8Array.from({ length: 32 }, (_, index) => first + index);
export const roomSecret = bytesFrom(0);
export const { roomId, roomKey } = deriveRoom(roomSecret);
export const authorityKeys = generateDeviceKeys();
export const authority = authorityKeys.pubkey;

export type Member = {
  readonly participant: string;
  readonly device: DeviceKeys;
  readonly seal: DeviceKeys;
  readonly credential: NostrEvent;
};

export async function createMember(now: number, person = generateDeviceKeys()): Promise<Member> {
  const [device, seal] = [generateDeviceKeys(), generateDeviceKeys()];
  const identity = localIdentity(person.secretKey);
  const terms = { identity, devicePubkey: device.pubkey, roomId, expiresAt: now + 43_200, now, seal: seal.pubkey };
  return { participant: person.pubkey, device, seal, credential: await createDeviceCredential(terms) };
}

export const recipient = ({ device, credential }: Member) => ({ device: device.pubkey, credential });

export type Epochs = {
  /** By the number of the epoch, from 0. */
  readonly keys: readonly EpochKey[];
  readonly links: readonly EpochLink[];
};

/** Makes one rekey a minute. `changes` has the special fields of each. */
export function openEpochs(now: number, changes: readonly Partial<Rekey>[]): Epochs {
  const keys = [deriveEpoch({ secret: roomSecret, epoch: 0 })];
  const links: EpochLink[] = [];
  for (const change of changes) {
    const current = keys.at(-1) as EpochKey;
    const next = { epoch: current.epoch + 1, secret: generateEpochSecret() };
    const common = { roomId, authoritySk: authorityKeys.secretKey, recipients: [], removed: [], commit: true };
    const at = now + 60 * current.epoch;
    links.push({ ...next, rekey: encodeRekeyEvent({ ...common, current, next, now: at, ...change }) });
    keys.push(deriveEpoch(next));
  }
  return { keys, links };
}
