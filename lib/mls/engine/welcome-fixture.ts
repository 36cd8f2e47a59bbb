/*
 * Turns recorded groups into values that tests can join, and rebuilds a recorded Welcome with
 * chosen parts changed. `readVector` decodes one record, and `forgeWelcome` opens its Welcome with
 * the newcomer's own private keys. The opened parts lie in one `Invited` object, which the steps
 * of a `Harm` change in place, one after another. Between the steps the tree hash and the
 * confirmation tag are computed again, and signing and sealing come last, so a change is not
 * refused merely because something older no longer fits it.
 */
import {
  decodeMlsMessage,
  encodeMlsMessage,
  getCiphersuiteFromName,
  getCiphersuiteImpl,
  type RatchetTree,
} from 'ts-mls';
import { deriveSecret } from 'ts-mls/crypto/kdf.js';
import { extractEpochSecret } from 'ts-mls/groupContext.js';
import { extractWelcomeSecret, type GroupInfo, ratchetTreeFromExtension, signGroupInfo } from 'ts-mls/groupInfo.js';
import type { GroupSecrets } from 'ts-mls/groupSecrets.js';
import { makeKeyPackageRef } from 'ts-mls/keyPackage.js';
import { encodeRatchetTree } from 'ts-mls/ratchetTree.js';
import { treeHashRoot } from 'ts-mls/treeHash.js';
import { decryptGroupInfo, decryptGroupSecrets, encryptGroupInfo, encryptGroupSecrets } from 'ts-mls/welcome.js';
import { fromBase64url } from '../../crypto/bytes.ts';
import { joinByWelcome } from './mls.ts';
import vectors from './welcome-vectors.json' with { type: 'json' };

export const suite = await getCiphersuiteImpl(getCiphersuiteFromName('MLS_128_DHKEMX25519_AES128GCM_SHA256_Ed25519'));
/**
 * As long as the hash's output, 32 bytes for SHA-256. Opening, the key schedule and sealing must
 * all be given the same one.
 */
const NO_PSK = new Uint8Array(suite.kdf.size);

/** The inviter's choices. */
export type Invited = {
  readonly info: GroupInfo;
  readonly tree: RatchetTree;
  readonly secrets: GroupSecrets;
  /**
   * Not readonly like the others: it is read from here again when the Welcome is put together, so
   * a step may replace it.
   */
  newMember: Uint8Array;
};

/** A group that another implementation has made, at the moment in which it lets in a newcomer of this one. */
export type Vector = ReturnType<typeof readVector>;

export function readVector(name: 'withNewKeys' | 'withOldKeys') {
  // What is left in `after`, such as the authenticators, is handed on as the JSON has it.
  const { keyPackage, welcome, initKey, encryptionKey, signatureKey, inviterKey, commit, ...after } = vectors[name];
  const [guest] = decodeMlsMessage(fromBase64url(keyPackage), 0) ?? [];
  if (guest?.wireformat !== 'mls_key_package') throw new Error('This vector has no key package.');
  const keys = {
    initPrivateKey: fromBase64url(initKey),
    hpkePrivateKey: fromBase64url(encryptionKey),
    signaturePrivateKey: fromBase64url(signatureKey),
  };
  return {
    ...after,
    welcome: fromBase64url(welcome),
    inviterKey: fromBase64url(inviterKey),
    commit: fromBase64url(commit),
    keyPackage: guest.keyPackage,
    keys,
    join: async (envelope: Uint8Array) => (await joinByWelcome(envelope, guest.keyPackage, keys)).state,
  };
}

/** What an inviter who means harm changes: the tree, then the context with its right hash, then what confirms that. */
export type Harm = { readonly [step in 'tree' | 'context' | 'info']?: (given: Invited) => unknown };

/** Makes a Welcome as a harmful member could: they know every secret of the group, and sign and seal whatever they have made. */
export async function forgeWelcome(
  { welcome: sealed, inviterKey, keyPackage, keys }: Vector,
  harm: Harm,
): Promise<Uint8Array> {
  // Decoded anew in each call, so no step works on objects that an earlier call has changed.
  const [message] = decodeMlsMessage(sealed, 0) ?? [];
  if (message?.wireformat !== 'mls_welcome') throw new Error('This vector has no Welcome.');
  const { hpke, hash, kdf, signature } = suite;
  const newMember = await makeKeyPackageRef(keyPackage, hash);
  const initKey = await hpke.importPrivateKey(keys.initPrivateKey);
  const secrets = await decryptGroupSecrets(initKey, newMember, message.welcome, hpke);
  // Info and tree are undefined if what they come from is, so the single check below covers all
  // three.
  const info = secrets && (await decryptGroupInfo(message.welcome, secrets.joinerSecret, NO_PSK, suite));
  const tree = info && ratchetTreeFromExtension(info);
  if (!tree) throw new Error('This Welcome does not open.');
  const given: Invited = { info, tree, secrets, newMember };

  // Only this step is awaited, so the two later ones must do their work at once.
  await harm.tree?.(given);
  const { groupContext } = info;
  groupContext.treeHash = await treeHashRoot(tree, hash);
  harm.context?.(given);
  const epochSecret = await extractEpochSecret(groupContext, secrets.joinerSecret, kdf, NO_PSK);
  const confirmationKey = await deriveSecret(epochSecret, 'confirm', kdf);
  info.confirmationTag = await hash.mac(confirmationKey, groupContext.confirmedTranscriptHash);
  harm.info?.(given);

  // The list is replaced whole: the old entry still holds the tree as it was before the steps.
  info.extensions = [{ extensionType: 'ratchet_tree', extensionData: encodeRatchetTree(tree) }];
  const signed = await signGroupInfo(info, inviterKey, signature);
  const welcomeSecret = await extractWelcomeSecret(secrets.joinerSecret, NO_PSK, kdf);
  const encryptedGroupInfo = await encryptGroupInfo(signed, welcomeSecret, suite);
  const publicKey = await hpke.importPublicKey(keyPackage.initKey);
  // The sealed group info is bound into this encryption, so it has to exist first.
  const { ct: ciphertext, enc: kemOutput } = await encryptGroupSecrets(publicKey, encryptedGroupInfo, secrets, hpke);
  const encryptedGroupSecrets = { ciphertext, kemOutput };
  const welcome = {
    cipherSuite: message.welcome.cipherSuite,
    secrets: [{ newMember: given.newMember, encryptedGroupSecrets }],
    encryptedGroupInfo,
  };
  return encodeMlsMessage({ version: 'mls10', wireformat: 'mls_welcome', welcome });
}
