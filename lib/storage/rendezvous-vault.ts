/*
 * Takes a signer's reply through two rounds of checks, before and after its ciphertext is opened,
 * and keeps the key from it in a single sealed record. Every vault method works inside
 * store.inTurn, so that reading, comparing and writing form one step. Later calls check the record
 * again as they read it. Key bytes are wiped on each path that does not hand them to a caller. The
 * revision signal tells work that has borrowed the key whether the vault has changed meanwhile.
 */
import { hasExactly, isHexKey, isRecord } from '../check.ts';
import { fromBase64url, fromUtf8, toBase64url, utf8, wipe } from '../crypto/bytes.ts';
import { publicKeyOf } from '../crypto/nostr-keys.ts';
import type { Seconds } from '../flow/clock.ts';
import type { Lock } from '../flow/lock.ts';
import { parseJson } from '../parse-json.ts';
import type { KeyValueStore } from './key-value-store.ts';
import { createSealedRecordStore, type SealedRecord, type SealedRecordStore } from './sealed-record-store.ts';

/** Describes a meeting key that a signer handed out: to which identity and device, and until when. */
export type RendezvousReceipt = {
  readonly identity: string;
  readonly device: string;
  readonly rendezvousPubkey: string;
  /**
   * For the same identity and device, a new key must have a higher index than the kept one.
   */
  readonly index: number;
  /**
   * Compared with the clock when a reply is accepted. Reading the record does not compare it
   * again, but passes it on in the receipt.
   */
  readonly expiresAt: Seconds;
};

/** The caller that gets the key wipes it. */
export type RendezvousChild = { readonly receipt: RendezvousReceipt; readonly secretKey: Uint8Array };

/** The request that a signer's reply must match. */
export type ProvisionContext = {
  readonly identity: string;
  readonly device: string;
  /** 16 bytes. */
  readonly nonce: Uint8Array;
  readonly now: Seconds;
};

export type Refused = { readonly ok: false; readonly reason: string };
/**
 * The outer part of a reply, readable before anything is opened. It names the key that the
 * ciphertext is opened with.
 */
export type ProvisionEnvelope = {
  readonly rendezvousPubkey: string;
  readonly index: number;
  readonly expiresAt: Seconds;
  readonly ciphertext: string;
};

/** Opens a text that the holder of `rendezvousPubkey` has sealed for this device. */
export type OpenProvision = (rendezvousPubkey: string, ciphertext: string) => Promise<string>;

/** A text that all windows share. When it differs from before, another window has changed the vault. */
export type RevisionSignal = { current(): string; renew(): void };

/** Keeps the one current key that a signer has handed out to this device. */
export interface RendezvousVault {
  /**
   * A text that does not open and a record that cannot be read or written come back as a reason,
   * not as a rejection.
   */
  accept(
    reply: string,
    context: ProvisionContext,
    open: OpenProvision,
  ): Promise<Refused | { readonly ok: true; readonly receipt: RendezvousReceipt }>;
  /**
   * Null when nothing is kept or when the key belongs to another identity or device. A damaged
   * record rejects.
   */
  active(identity: string, device: string): Promise<RendezvousChild | null>;
  /** Describes the present key, whatever device it was sealed for. */
  receipt(identity: string): Promise<RendezvousReceipt | null>;
  /**
   * Locks the key against other windows during the work, and wipes it afterwards. `isInside` is false after the call,
   * `isUnchanged` after the next change.
   */
  withCurrentChild<T>(
    identity: string,
    device: string,
    work: (child: RendezvousChild | null, isInside: () => boolean, isUnchanged: () => boolean) => Promise<T>,
  ): Promise<T>;
  /** Does not touch the key of another identity. */
  clear(identity: string): Promise<void>;
}

const MOST_ENVELOPE_LENGTH = 8192;
const MOST_CHILD_LENGTH = 1024;
const MOST_RECORD_BYTES = 4096;
/**
 * The largest unsigned 32-bit number, 4294967295.
 */
const LAST_RENDEZVOUS_INDEX = 0xffff_ffff;
/** A longer validity means a wrong clock, or a reply that was made to be stored. */
export const LONGEST_PROVISION_SECONDS = 600;
/**
 * The order counts: checkProvisionChild compares the joined names.
 */
const CHILD_FIELDS = ['v', 'p', 'd', 'rz', 'u', 'i', 'n', 'e', 'k'];
const ENVELOPE_FIELDS = ['v', 'p', 'd', 'rz', 'u', 'i', 'n', 'e', 'c'];
/**
 * A kept record holds the receipt's fields and, as `scalar`, the secret key in base64url.
 */
const RECORD_FIELDS = ['identity', 'device', 'rendezvousPubkey', 'index', 'expiresAt', 'scalar'];

export const RENDEZVOUS_DATABASE = 'quendle-rendezvous-vault-v1';

export const rendezvousRecordStore = (lock: Lock): SealedRecordStore =>
  createSealedRecordStore({
    name: RENDEZVOUS_DATABASE,
    purpose: 'quendle.rendezvous-vault.record.v1',
    mostBytes: MOST_RECORD_BYTES,
    lock,
  });

export const createRevisionSignal = (storage: KeyValueStore, name: string): RevisionSignal => ({
  current: () => storage.get(name) ?? '',
  // A random text differs from the last one without reading it first, as a shared counter would
  // require.
  renew: () => storage.set(name, crypto.randomUUID()),
});

export function createRendezvousVault(store: SealedRecordStore, revision: RevisionSignal): RendezvousVault {
  return {
    accept: (reply, context, open) =>
      store.inTurn(async (record) => {
        // Comes before the checks, so a refused reply also makes isUnchanged false for work that
        // knew the earlier revision.
        revision.renew();
        // A reply that is too long, expired or meant for another device is refused here, without
        // asking for its ciphertext to be opened.
        const envelope = checkProvisionEnvelope(reply, context);
        if (!envelope.ok) return envelope;
        const { rendezvousPubkey, ciphertext } = envelope.envelope;
        let text: string;
        try {
          text = await open(rendezvousPubkey, ciphertext);
        } catch {
          return refused('ciphertext');
        }
        // The envelope proves nothing about the text inside, so the terms are checked again there.
        // The receipt takes its index and expiry from this inner text.
        const checked = checkProvisionChild(text, context);
        if (!checked.ok) return checked;
        const { child } = checked;
        try {
          if (child.receipt.rendezvousPubkey !== rendezvousPubkey) return refused('rendezvous key');
          // The await is needed: without it the finally block would wipe the key before keep has
          // encoded it, and the catch would miss a failed write.
          return await keep(record, child);
        } catch {
          return refused('vault');
        } finally {
          // Also runs after success, since the caller gets only the receipt and the record holds
          // its own encoded form.
          wipe(child.secretKey);
        }
      }),

    active: (identity, device) => store.inTurn((record) => childOf(record, identity, device)),

    receipt: (identity) =>
      store.inTurn(async (record) => {
        const child = await read(record);
        // Reading always decodes the key in order to check it, even when only the receipt is
        // wanted.
        wipe(child?.secretKey);
        return child?.receipt.identity === identity ? child.receipt : null;
      }),

    withCurrentChild: (identity, device, work) =>
      store.inTurn(async (record) => {
        const child = await childOf(record, identity, device);
        // Read within the turn, so it belongs to the child just read. Any later renewal makes
        // isUnchanged false.
        const known = revision.current();
        let isInside = true;
        try {
          // The await keeps the turn and the key until the work has settled. If the work throws,
          // the key is wiped all the same.
          return await work(
            child,
            () => isInside,
            () => revision.current() === known,
          );
        } finally {
          // Callbacks that outlive the work can ask isInside, and learn that the key bytes they
          // may still hold are wiped.
          isInside = false;
          wipe(child?.secretKey);
        }
      }),

    clear: (identity) =>
      store.inTurn(async (record) => {
        const child = await read(record);
        wipe(child?.secretKey);
        // Erases nothing when the vault is empty or holds the key of another identity.
        if (child?.receipt.identity !== identity) return;
        revision.renew();
        await record.erase();
      }),
  };
}

async function childOf(record: SealedRecord, identity: string, device: string): Promise<RendezvousChild | null> {
  const child = await read(record);
  // From here the caller owns the key bytes. On the other path they are wiped before null is
  // returned.
  if (child?.receipt.identity === identity && child.receipt.device === device) return child;
  wipe(child?.secretKey);
  return null;
}

/**
 * Replaces the kept key only by a later one for the same identity and device. The caller still
 * owns the new key and wipes it.
 */
async function keep(record: SealedRecord, { receipt, secretKey }: RendezvousChild) {
  const before = await read(record);
  wipe(before?.secretKey);
  if (before) {
    const { identity, device, index } = before.receipt;
    // Another identity or device cannot push out the present key; the vault must be cleared first.
    if (identity !== receipt.identity || device !== receipt.device) return refused('account');
    // With index 5 kept, a reply with 5 or 4 is refused and one with 6 is stored. An old reply can
    // thus not bring back an earlier key.
    if (index >= receipt.index) return refused('index');
  }
  const plain = utf8(JSON.stringify({ ...receipt, scalar: toBase64url(secretKey) }));
  try {
    await record.write(plain);
  } finally {
    // These bytes contain the key, so they go even when the write fails.
    wipe(plain);
  }
  return { ok: true, receipt } as const;
}

/**
 * Null means that there is no record. One that fails a check throws instead, so damage is never
 * taken for an empty vault.
 */
async function read(record: SealedRecord): Promise<RendezvousChild | null> {
  const plain = await record.read();
  if (!plain) return null;
  try {
    const kept = parseJson(fromUtf8(plain));
    if (isRecord(kept) && hasExactly(kept, RECORD_FIELDS)) {
      const { identity, device, rendezvousPubkey, index, expiresAt, scalar } = kept;
      const named = isHexKey(identity) && isHexKey(device) && isHexKey(rendezvousPubkey);
      if (named && isRendezvousIndex(index) && isSeconds(expiresAt)) {
        // The secret must yield the public key stored beside it, or the record counts as damaged.
        const secretKey = readSecretKey(scalar, rendezvousPubkey);
        if (secretKey) return { receipt: { identity, device, rendezvousPubkey, index, expiresAt }, secretKey };
      }
    }
  } finally {
    wipe(plain);
  }
  throw new Error('Encrypted rendezvous vault record is invalid.');
}

/** Checks a signer's reply as far as possible before it is opened. */
export function checkProvisionEnvelope(
  reply: string,
  context: ProvisionContext,
): Refused | { readonly ok: true; readonly envelope: ProvisionEnvelope } {
  // Measured before parsing, so an oversized reply costs no more than this comparison.
  if (reply.length > MOST_ENVELOPE_LENGTH) return refused('size');
  const value = parseJson(reply);
  if (value === undefined) return refused('json');
  if (!isRecord(value) || !hasExactly(value, ENVELOPE_FIELDS)) return refused('fields');
  const fault = faultOfTerms(value, context) ?? faultOfOwner(value, context);
  if (fault) return refused(fault);
  const { rz, i, e, c } = value;
  if (typeof c !== 'string' || c === '') return refused('ciphertext');
  // The casts hold because faultOfTerms has already checked the types of these three fields.
  const envelope = { rendezvousPubkey: rz as string, index: i as number, expiresAt: e as number, ciphertext: c };
  return { ok: true, envelope };
}

function checkProvisionChild(
  text: string,
  context: ProvisionContext,
): Refused | { readonly ok: true; readonly child: RendezvousChild } {
  if (text.length > MOST_CHILD_LENGTH) return refused('size');
  const value = parseJson(text);
  if (value === undefined) return refused('json');
  if (!isRecord(value) || Object.keys(value).join() !== CHILD_FIELDS.join()) return refused('fields');
  // Only the exact form that JSON.stringify gives is accepted. Extra spaces are refused, and so is
  // a repeated field: it parses to a single one, so the rewritten text is shorter.
  if (JSON.stringify(value) !== text) return refused('canonical');
  const fault = faultOfTerms(value, context);
  if (fault) return refused(fault);
  const secretKey = readSecretKey(value.k);
  if (!secretKey) return refused('scalar');
  // The public key is derived from the secret and compared with the one named, so a child cannot
  // claim a key that it does not contain.
  const wrongOwner = faultOfOwner(value, context) ?? (publicKeyOf(secretKey) === value.rz ? null : 'rendezvous key');
  if (wrongOwner) {
    // The key is already decoded at this point, and nobody else will receive it.
    wipe(secretKey);
    return refused(wrongOwner);
  }
  const receipt = {
    identity: context.identity,
    device: context.device,
    rendezvousPubkey: value.rz as string,
    index: value.i as number,
    expiresAt: value.e as number,
  };
  return { ok: true, child: { receipt, secretKey } };
}

type Fields = Readonly<Record<string, unknown>>;

/**
 * Returns the first fault, or null when all terms hold. Envelope and child both pass through here.
 */
function faultOfTerms({ v, p, d, rz, u, i, n, e }: Fields, { nonce, now }: ProvisionContext): string | null {
  if (v !== 1) return 'version';
  if (![p, d, rz].every(isHexKey)) return 'pubkey';
  if (u !== 'rendezvous') return 'purpose';
  if (!isRendezvousIndex(i)) return 'index';
  if (!isSeconds(e) || e <= now) return 'expired';
  // With now at 100, an expiry from 101 to 700 passes, 100 is expired, and 701 lies outside the
  // window.
  if (e > now + LONGEST_PROVISION_SECONDS) return 'expiry window';
  // Ties the reply to this one request, so an answer to an earlier request with another nonce
  // fails.
  return n === toBase64url(nonce) ? null : 'nonce';
}

function faultOfOwner({ p, d }: Fields, { identity, device }: ProvisionContext): string | null {
  if (p !== identity) return 'identity';
  return d === device ? null : 'device';
}

/** Null for a text that is not a secret key, or not the one of `pubkey`. */
function readSecretKey(text: unknown, pubkey?: unknown): Uint8Array | null {
  if (typeof text !== 'string') return null;
  // Declared outside the try so that decoded bytes can still be wiped when publicKeyOf throws.
  let secretKey: Uint8Array | null = null;
  try {
    secretKey = fromBase64url(text);
    const own = publicKeyOf(secretKey);
    // Without a pubkey, any valid secret key is accepted, and the caller compares the public key
    // itself.
    if (pubkey === undefined || own === pubkey) return secretKey;
  } catch {
    // the text is not base64url, or its number cannot be a key
  }
  wipe(secretKey);
  return null;
}

const refused = (reason: string): Refused => ({ ok: false, reason });

const isSeconds = (value: unknown): value is number => Number.isSafeInteger(value);

/**
 * Both ends count: 0 and 4294967295 are valid indexes.
 */
export const isRendezvousIndex = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= LAST_RENDEZVOUS_INDEX;
