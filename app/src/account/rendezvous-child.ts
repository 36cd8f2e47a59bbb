import { randomBytes, wipe } from '../../../lib/crypto/bytes.ts';
import { conversationKey, decryptNip44 } from '../../../lib/crypto/nip44.ts';
import { isSecretKey, publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import {
  createRendezvousVault,
  createRevisionSignal,
  isRendezvousIndex,
  type RendezvousVault,
  rendezvousRecordStore,
} from '../../../lib/storage/rendezvous-vault.ts';
import type { Signer } from '../../../obrin-login/src/signer.ts';

/** A hardware signer that can hand out keys for private groups, and the key of this browser towards it. */
type RendezvousBunker = {
  readonly device: string;
  readonly clientSecretKey: Uint8Array;
  readonly provision: NonNullable<Signer['nip46']>['provisionRendezvous'];
};

type ProvisionNeeds = {
  readonly signer: Signer | null;
  readonly vault: RendezvousVault;
  readonly clock: Clock;
  /** Whether a private group in this browser goes by this key. It could go by no other. */
  readonly isNeeded: (rendezvousPubkey: string) => Promise<boolean>;
  /** False once another person acts here. */
  readonly current: () => boolean;
  /** The signer is being asked. */
  readonly waiting: (text: string) => void;
};

const INDEX = /^(?:0|[1-9]\d{0,9})$/;
const VALID_SECONDS = 480;
const REVISION = 'quendle.rendezvous-vault.revision';

const NO_BUNKER = 'Sign in with a live Brindlecot bunker to set up this browser.';
const NO_INDEX = 'Enter one whole rendezvous index from 0 to 4,294,967,295.';
const WAITING = 'Waiting for Brindlecot’s physical approval…';

export const neededChildText = (index: number): string =>
  `Private groups in this browser need rendezvous child ${index}. It was not replaced.`;

/** Where this browser keeps the one key that a signer has handed out to it. */
export const openRendezvousVault = (storage: KeyValueStore, lock: Lock): RendezvousVault =>
  createRendezvousVault(rendezvousRecordStore(lock), createRevisionSignal(storage, REVISION));

/** Null for every other signer. */
export function rendezvousBunker(signer: Signer | null): RendezvousBunker | null {
  const { clientSecretKey } = signer?.connection ?? {};
  if (signer?.method !== 'bunker' || !signer.nip46 || !clientSecretKey || !isSecretKey(clientSecretKey)) return null;
  return { device: publicKeyOf(clientSecretKey), clientSecretKey, provision: signer.nip46.provisionRendezvous };
}

/**
 * Has the signer hand out the key with this index, and keeps it here. Gives how it went; null when the request has been
 * overtaken.
 */
export async function provisionRendezvousChild(text: string, needs: ProvisionNeeds): Promise<string | null> {
  const { signer, vault, clock, isNeeded, current, waiting } = needs;
  const bunker = rendezvousBunker(signer);
  if (!signer || !bunker) return NO_BUNKER;
  const index = Number(text);
  if (!INDEX.test(text) || !isRendezvousIndex(index)) return NO_INDEX;

  const { device, clientSecretKey } = bunker;
  const identity = signer.pubkey;
  const before = await vault.active(identity, device);
  wipe(before?.secretKey);
  if (before) {
    const { index: present, rendezvousPubkey } = before.receipt;
    if (index <= present) {
      return `Choose an index newer than ${present}; this browser will not replace a child with an equal or older one.`;
    }
    if (await isNeeded(rendezvousPubkey)) {
      return neededChildText(present);
    }
  }
  if (!current()) return null;

  const nonce = randomBytes(16);
  try {
    waiting(WAITING);
    const reply = await bunker.provision(index, nonce, nowSeconds(clock) + VALID_SECONDS);
    if (!current()) return null;
    const context = { identity, device, nonce, now: nowSeconds(clock) };
    const result = await vault.accept(reply, context, async (from, ciphertext) => {
      const key = conversationKey(clientSecretKey, from);
      try {
        return decryptNip44(ciphertext, key);
      } finally {
        wipe(key);
      }
    });
    if (!current()) return null;
    return result.ok
      ? `This browser now holds rendezvous child ${result.receipt.index}. It is encrypted in this browser’s device vault.`
      : `Brindlecot’s response was refused (${result.reason}); no rendezvous child was stored.`;
  } finally {
    wipe(nonce);
  }
}
