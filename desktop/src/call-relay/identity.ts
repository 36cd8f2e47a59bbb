import { randomInt } from 'node:crypto';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { hasExactly, isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import { fromHex, randomBytes, toHex } from '../../../lib/crypto/bytes.ts';
import { writeAtomically } from '../atomic-file.ts';
import type { KeyStorage } from '../shell/shell.ts';
import { controlRelayList } from './control-relays.ts';
import { RelayError } from './relay-error.ts';

/**
 * The keys and relays by which the hosted relay stays the same from start to start. Its address follows from the TURN secret and
 * the control relays, and rooms remember that address.
 */
type SavedIdentity = {
  readonly v: 1;
  readonly turnSecret: string;
  /** The secret key with which this program speaks to the node as its owner. */
  readonly pairingSecret: string;
  readonly participant: string;
  readonly controlRelays: readonly string[];
  readonly listenPort: number;
};
/** The identity with the public key of the pairing secret, by which the node knows its owner. */
export type RelayIdentity = SavedIdentity & { readonly pairingPublicKey: string };

export interface RelayIdentityStore {
  /** Null when there is no identity yet. Throws when there is one that cannot be read. */
  load(): Promise<RelayIdentity | null>;
  create(participant: string, controlRelays: readonly string[]): Promise<RelayIdentity>;
  /** Removes the identity, and the node's own file with the devices that it knows. */
  remove(): Promise<void>;
  /** The file in which the node keeps its own state. */
  readonly stateFile: string;
}

type RelayIdentityNeeds = { readonly folder: string; readonly keys: KeyStorage };

/** Other services seldom use these ports, and the node takes its own from 49152 on. */
const FIRST_PORT = 20_000;
const LAST_PORT = 39_999;
const LARGEST_FILE = 16_384;
/** The keys' code is loaded with the first relay, or every start of the program would wait for it. */
const loadKeys = () => import('../../../lib/crypto/nostr-keys.ts');
const FIELDS = ['v', 'turnSecret', 'pairingSecret', 'participant', 'controlRelays', 'listenPort'];

export function createRelayIdentity({ folder, keys }: RelayIdentityNeeds): RelayIdentityStore {
  const file = join(folder, 'identity.bin');
  const stateFile = join(folder, 'node-state.json');
  /** The person may stop the relay and start it again before its first identity is written. */
  let writing: Promise<unknown> | undefined;

  async function requireKeys(): Promise<void> {
    if (!(await keys.available())) throw new RelayError('ERR_NO_KEYCHAIN');
  }

  async function make(participant: string, controlRelays: readonly string[]): Promise<RelayIdentity> {
    if (!isHexKey(participant)) throw new RelayError('ERR_CONFIG');
    const { newSecretKey } = await loadKeys();
    const identity: SavedIdentity = {
      v: 1,
      turnSecret: toHex(randomBytes(32)),
      pairingSecret: toHex(newSecretKey()),
      participant,
      controlRelays: controlRelayList(controlRelays),
      listenPort: randomInt(FIRST_PORT, LAST_PORT + 1),
    };
    await requireKeys();
    const sealed = await keys.seal(JSON.stringify(identity));
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await writeAtomically(file, sealed);
    return { ...identity, pairingPublicKey: await pairingPublicKey(identity.pairingSecret) };
  }

  return {
    stateFile,
    async load() {
      await writing;
      const sealed = await readFile(file).catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT') return null;
        throw new RelayError('ERR_IDENTITY');
      });
      if (!sealed) return null;
      await requireKeys();
      if (sealed.length > LARGEST_FILE) throw new RelayError('ERR_IDENTITY');
      const identity = await keys.unseal(sealed).then(readIdentity, () => null);
      if (!identity) throw new RelayError('ERR_IDENTITY');
      return identity;
    },
    create(participant, controlRelays) {
      const made = make(participant, controlRelays);
      writing = made.catch(() => {}); // the caller of `create` hears of a failure
      return made;
    },
    async remove() {
      await rm(file, { force: true });
      await rm(stateFile, { force: true });
    },
  };
}

async function readIdentity(text: string): Promise<RelayIdentity | null> {
  try {
    const value: unknown = JSON.parse(text);
    if (!isRecord(value) || !hasExactly(value, FIELDS) || value.v !== 1) return null;
    const { turnSecret, pairingSecret, participant, controlRelays, listenPort } = value;
    if (!isHexKey(turnSecret) || !isHexKey(participant) || !isHexKey(pairingSecret)) return null;
    if (!isWholeNumber(listenPort) || listenPort < FIRST_PORT || listenPort > LAST_PORT) return null;
    if (!Array.isArray(controlRelays)) return null;
    return {
      v: 1,
      turnSecret,
      pairingSecret,
      pairingPublicKey: await pairingPublicKey(pairingSecret),
      participant,
      controlRelays: controlRelayList(controlRelays),
      listenPort,
    };
  } catch {
    return null;
  }
}

/** Throws when the secret is no key. */
export async function pairingPublicKey(secret: string): Promise<string> {
  const { publicKeyOf } = await loadKeys();
  try {
    return publicKeyOf(fromHex(secret));
  } catch {
    throw new RelayError('ERR_CONFIG');
  }
}
