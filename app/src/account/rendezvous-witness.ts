/*
 * Lets a browser extension seal a rendezvous key to this device, and keeps the device's own secret
 * key inside the protected vault of the persona. `provision` takes the public device key from
 * `publicDevice`, asks the extension, checks the open envelope, and has the vault accept the reply
 * through `open`, which decrypts inside a coordinator turn. Every wait is followed by a test that
 * account, extension and custody revision are still those of the start. Secret bytes are wiped
 * once used, also when a step throws.
 */
import { hasExactly, isHexKey, isRecord } from '../../../lib/check.ts';
import { fromHex, fromUtf8, randomBytes, toBase64url, toHex, utf8, wipe } from '../../../lib/crypto/bytes.ts';
import { conversationKey, decryptNip44 } from '../../../lib/crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import { InvalidVaultError, type PersonaCoordinator, type PersonaTransaction } from '../../../lib/mls/custody/types.ts';
import {
  checkProvisionEnvelope,
  isRendezvousIndex,
  LONGEST_PROVISION_SECONDS,
  type RendezvousReceipt,
  type RendezvousVault,
  type RevisionSignal,
} from '../../../lib/storage/rendezvous-vault.ts';
import type { RendezvousProvisioner } from './rendezvous-provisioner.ts';

export type WitnessRequest = {
  readonly persona: string;
  readonly provider: RendezvousProvisioner;
  current(): boolean;
};

/** The public half of the key to which an extension seals what it hands out. */
export type ProtectedDevice = { readonly persona: string; readonly device: string };

export type RendezvousWitnessNeeds = {
  readonly coordinator: Pick<PersonaCoordinator, 'transact'>;
  readonly vault: RendezvousVault;
  /** Renewed by whatever changes the protected vaults, in any window. */
  readonly custody: Pick<RevisionSignal, 'current'>;
  readonly now: () => Seconds;
};

export interface RendezvousWitness {
  /** Makes the device's key on first use. */
  publicDevice(request: WitnessRequest): Promise<ProtectedDevice>;
  /** Has the extension hand out the key with this index, and keeps it. */
  provision(request: WitnessRequest, index: number, expiresAt: Seconds): Promise<RendezvousReceipt>;
}

/**
 * Whoever receives one owns the secret key and has to wipe it.
 */
type Target = { readonly device: string; readonly secretKey: Uint8Array };

const TARGET_ID = toHex(utf8('quendle.rendezvous-target.v1'));
const TARGET_FIELDS = ['device', 'installation', 'persona', 'scalar', 'version'];
const TARGET_CHANGED = 'The protected provision target changed.';

/** Under which test each device was given out. */
const currency = new WeakMap<ProtectedDevice, () => boolean>();

/**
 * Goes by the object that `publicDevice` returned, so an equal copy is not current. A test that
 * throws counts as not current.
 */
export function isCurrentRendezvousTarget(device: ProtectedDevice, persona: string): boolean {
  try {
    return device.persona === persona && currency.get(device)?.() === true;
  } catch {
    return false;
  }
}

export function createRendezvousWitness(needs: RendezvousWitnessNeeds): RendezvousWitness {
  const { coordinator, vault, custody, now } = needs;

  /** Ends with any change of the account, the extension or the protected vaults. */
  function currentFromNow({ current, provider }: WitnessRequest): () => boolean {
    // Read once, when the work begins. Reading it later would accept a vault change that happened
    // in between.
    const revision = custody.current();
    return () => current() && provider.current() && custody.current() === revision;
  }

  async function publicDevice(request: WitnessRequest, current: () => boolean): Promise<ProtectedDevice> {
    const { persona } = request;
    if (!isHexKey(persona) || !current()) throw new Error('The Skorl rendezvous account is not current.');
    const result = await coordinator.transact(
      persona,
      async (turn) => {
        // A target is made only where none is stored. A damaged one throws in `readTarget`, so it
        // is not silently replaced by a new key.
        const target = (await readTarget(turn, persona)) ?? (await createTarget(turn, persona));
        // Just the public half leaves the turn.
        wipe(target.secretKey);
        return target.device;
      },
      current,
    );
    if (result.state !== 'active' || !current()) {
      throw new Error('The rendezvous target needs a fresh protected witness check.');
    }
    // Frozen, so the persona and device stay the ones to which the test below is tied.
    const device = Object.freeze({ persona, device: result.value });
    currency.set(device, current);
    return device;
  }

  async function readTarget(turn: PersonaTransaction, persona: string): Promise<Target | null> {
    const bytes = await turn.readVault(TARGET_ID);
    if (!bytes) return null;
    try {
      const target = parseTarget(bytes, persona, turn.installation);
      // Must not return null, which `publicDevice` takes as leave to create a target.
      if (!target) throw new InvalidVaultError('The protected rendezvous target is unsupported or damaged.');
      return target;
    } finally {
      wipe(bytes);
    }
  }

  /** Opens what the extension sealed, in a turn of its own: the key never leaves the protected vault. */
  async function open(
    { persona, device }: ProtectedDevice,
    live: () => boolean,
    sealed: { readonly from: string; readonly ciphertext: string },
    approved: { readonly index: number; readonly expiresAt: Seconds },
  ): Promise<string> {
    const result = await coordinator.transact(
      persona,
      async (turn) => {
        const target = await readTarget(turn, persona);
        if (!target) throw new Error('The protected rendezvous target is missing. Reopen witness settings.');
        let key: Uint8Array | null = null;
        try {
          // This turn reads the target afresh, so it may differ from the one the extension was
          // given.
          if (target.device !== device || !live()) throw new Error(TARGET_CHANGED);
          key = conversationKey(target.secretKey, sealed.from);
          const text = decryptNip44(sealed.ciphertext, key);
          const child: unknown = JSON.parse(text);
          // Compares the sealed index and expiry with the request. The other sealed fields are
          // judged by `vault.accept`, which gets this text.
          if (!isRecord(child) || child.i !== approved.index || child.e !== approved.expiresAt) {
            throw new Error('The encrypted provision changed the approved index or expiry.');
          }
          return text;
        } finally {
          wipe(target.secretKey);
          wipe(key);
        }
      },
      live,
    );
    if (result.state !== 'active' || !live()) throw new Error('The target decryption was not protected and current.');
    return result.value;
  }

  return {
    publicDevice: async (request) => publicDevice(request, currentFromNow(request)),

    async provision(request, index, expiresAt) {
      const { persona, provider } = request;
      const start = now();
      const current = currentFromNow(request);
      // With a start of 1,000,000 and an expiry of 1,000,600 this holds from 1,000,000 up to
      // 1,000,599. A clock set back before the start ends the request as well.
      const live = () => current() && start <= now() && now() < expiresAt;
      const inBounds =
        isRendezvousIndex(index) &&
        Number.isSafeInteger(start) &&
        Number.isSafeInteger(expiresAt) &&
        expiresAt <= start + LONGEST_PROVISION_SECONDS;
      if (!inBounds || !live()) throw new Error('Choose a current bounded rendezvous provision request.');

      // Shares `current` with this request, so the device is tied to the revision read at the
      // start, not to a later one.
      const target = await publicDevice(request, current);
      const { device } = target;
      const stillApproved = () => live() && isCurrentRendezvousTarget(target, persona);

      // Asked before the extension is, so an equal or older index costs the person no approval.
      // With child 7 held, 7 is refused and 8 goes on.
      const before = await vault.active(persona, device);
      wipe(before?.secretKey);
      if (before && index <= before.receipt.index) {
        throw new Error('Choose an index newer than the current rendezvous child.');
      }

      const nonce = randomBytes(16);
      try {
        if (!stillApproved()) throw new Error(TARGET_CHANGED);
        const reply = await provider.provision({
          v: 1,
          expectedPersona: persona,
          targetDevice: device,
          index,
          nonce: toBase64url(nonce),
          expiresAt,
        });
        if (!stillApproved()) throw new Error('The provision request expired or its account changed.');

        const context = { identity: persona, device, nonce, now: now() };
        // Checked before anything is decrypted or stored. The check covers the context; index and
        // expiry are compared here because the context does not carry them.
        const checked = checkProvisionEnvelope(reply, context);
        if (!checked.ok || checked.envelope.index !== index || checked.envelope.expiresAt !== expiresAt) {
          throw new Error('The provision reply differs from the approved target, index, nonce or expiry.');
        }
        const result = await vault.accept(reply, context, (from, ciphertext) =>
          open(target, live, { from, ciphertext }, { index, expiresAt }),
        );
        // Comes after `accept`, which may already have stored the child. Hence the advice to
        // reopen it before trying again.
        if (!stillApproved()) {
          throw new Error('The provision result became stale. Reopen the saved child before retrying.');
        }
        if (!result.ok) throw new Error(`The encrypted provision was refused (${result.reason}).`);
        return result.receipt;
      } finally {
        wipe(nonce);
      }
    },
  };
}

/**
 * On success the caller owns the secret key. If storing fails nobody receives it, so it is wiped
 * here before the error goes on.
 */
async function createTarget(turn: PersonaTransaction, persona: string): Promise<Target> {
  const secretKey = newSecretKey();
  const device = publicKeyOf(secretKey);
  const { installation } = turn;
  const bytes = utf8(JSON.stringify({ version: 1, persona, installation, scalar: toHex(secretKey), device }));
  try {
    await turn.putVault(TARGET_ID, bytes);
  } catch (error) {
    wipe(secretKey);
    throw error;
  } finally {
    wipe(bytes);
  }
  return { device, secretKey };
}

function parseTarget(bytes: Uint8Array, persona: string, installation: string): Target | null {
  let secretKey: Uint8Array | null = null;
  try {
    const value: unknown = JSON.parse(fromUtf8(bytes));
    if (!isRecord(value) || !hasExactly(value, TARGET_FIELDS)) {
      return null;
    }
    const { version, device, scalar } = value;
    // A record of another persona or installation is refused like a damaged one.
    if (version !== 1 || value.persona !== persona || value.installation !== installation) return null;
    if (!isHexKey(device) || !isHexKey(scalar)) return null;
    secretKey = fromHex(scalar);
    // The device must follow from the secret key; a mismatch falls through to the wipe below. Only
    // a match returns the key unwiped, for the caller to use.
    if (publicKeyOf(secretKey) === device) return { device, secretKey };
  } catch {
    // neither JSON nor a key
  }
  wipe(secretKey);
  return null;
}
