import { isHexKeyInAnyCase } from '../../check.ts';
import { sha256 } from '../../crypto/hash.ts';
import { signDigest, verifyDigest } from '../../crypto/nostr-keys.ts';
import { LABELS } from '../labels.ts';
import { isEpoch } from '../room-keys.ts';

/**
 * Two lists that a room's authority signs for an epoch: the admins who may act for it, and the names of the channels. They are
 * signed because members pass them on to each other. The order in a list does not matter.
 */
type List = { readonly roomId: string; readonly epoch: number };
type Signing = List & { readonly authoritySk: Uint8Array };
type Signed = List & { readonly sig: string; readonly authority: string };

const CHANNEL_NAME = /^[a-z0-9][a-z0-9-]{0,63}$/;
/** The program itself uses these channels. */
const RESERVED_CHANNELS = ['agents', 'minutes', 'transcript'];
const SIGNATURE = /^[0-9a-f]{128}$/i;

/** Returns the keys in lower case, sorted and without repeats. Throws when one is wrong. */
export function canonicalAdmins(admins: readonly unknown[]): readonly string[] {
  if (!admins.every(isHexKeyInAnyCase)) throw new Error('admin pubkey must be 32-byte hex');
  return inOrder(admins.map((admin) => admin.toLowerCase()));
}

/** Returns the names sorted and without repeats. Throws when one is wrong. */
export function canonicalChannels(names: readonly unknown[]): readonly string[] {
  return inOrder(
    names.map((name) => {
      if (typeof name !== 'string' || !CHANNEL_NAME.test(name)) throw new Error(`bad channel name: ${String(name)}`);
      if (RESERVED_CHANNELS.includes(name)) throw new Error(`reserved channel name: ${name}`);
      return name;
    }),
  );
}

export const signAdmins = ({ admins, ...list }: Signing & { readonly admins: readonly string[] }): string =>
  sign(LABELS.admins, list, canonicalAdmins(admins));

export const signChannels = ({ channels, ...list }: Signing & { readonly channels: readonly string[] }): string =>
  sign(LABELS.channels, list, canonicalChannels(channels));

export const verifyAdmins = ({ admins, ...list }: Signed & { readonly admins: readonly unknown[] }): boolean =>
  verify(LABELS.admins, list, () => canonicalAdmins(admins));

export const verifyChannels = ({ channels, ...list }: Signed & { readonly channels: readonly unknown[] }): boolean =>
  verify(LABELS.channels, list, () => canonicalChannels(channels));

function sign(label: string, { authoritySk, ...list }: Signing, entries: readonly string[]): string {
  if (authoritySk.length !== 32) throw new Error('authority secret key must be 32 bytes');
  return signDigest(digestOf(label, list, entries), authoritySk);
}

function verify(label: string, { sig, authority, ...list }: Signed, readEntries: () => readonly string[]): boolean {
  try {
    return SIGNATURE.test(sig) && verifyDigest(sig, digestOf(label, list, readEntries()), authority);
  } catch {
    return false; // the received list is malformed
  }
}

function digestOf(label: string, { roomId, epoch }: List, entries: readonly string[]): Uint8Array {
  if (!isHexKeyInAnyCase(roomId)) throw new Error('room id must be 32-byte hex');
  if (!isEpoch(epoch)) throw new Error('epoch must be a small non-negative integer');
  return sha256(`${label}:${roomId.toLowerCase()}:${epoch}:${entries.join(',')}`);
}

const inOrder = (entries: readonly string[]): readonly string[] => [...new Set(entries)].sort();
