import {
  type CiphersuiteImpl,
  type ClientConfig,
  type ClientState,
  createApplicationMessage,
  createCommit,
  createGroup,
  decodeMlsMessage,
  defaultLifetime,
  emptyPskIndex,
  encodeMlsMessage,
  generateKeyPackageWithKey,
  getCiphersuiteFromName,
  getCiphersuiteImpl,
  type KeyPackage,
  type MLSMessage,
  mlsExporter,
  type PrivateKeyPackage,
  type PrivateMessage,
  type Proposal,
  processPrivateMessage,
  type SecretTree,
} from 'ts-mls';
import { defaultClientConfig } from 'ts-mls/clientConfig.js';
import { unprotectPrivateMessage } from 'ts-mls/messageProtection.js';
import { ValidationError } from 'ts-mls/mlsError.js';
import { decryptSenderData } from 'ts-mls/privateMessage.js';
import type { LeftEpoch } from './group.ts';
import { bindingOf, isSoundCredential } from './leaf.ts';
import { ADMINS_EXTENSION, adminsExtension, mayChange, mayRenew } from './roles.ts';
import { stepAhead } from './step-ahead.ts';
import { isSoundChange, opensNewKeys } from './tree-rules.ts';
import { type Joined, openWelcome } from './welcome.ts';
import { numberBytes, readNumber } from './witness-messages.ts';

/** What this program asks of the MLS library (RFC 9420), and what has to be known about it. */

/** WebCrypto has all of it. */
const SUITE = 'MLS_128_DHKEMX25519_AES128GCM_SHA256_Ed25519';

export const EPOCHS_KEPT = 4;

export const CONFIG: ClientConfig = {
  ...defaultClientConfig,
  keyRetentionConfig: {
    // mailboxes that were full leave gaps: what filled them comes later
    retainKeysForGenerations: 512,
    maximumForwardRatchetSteps: 4096,
    retainKeysForEpochs: EPOCHS_KEPT,
  },
  authService: { validateCredential: isSoundCredential },
};

let suite: Promise<CiphersuiteImpl> | null = null;
function loadSuite(): Promise<CiphersuiteImpl> {
  suite ??= getCiphersuiteImpl(getCiphersuiteFromName(SUITE));
  return suite;
}

export type LeafKeys = { readonly publicKey: Uint8Array; readonly signKey: Uint8Array };
export type LeafPackage = { readonly publicPackage: KeyPackage; readonly privatePackage: PrivateKeyPackage };

export const createLeafKeys = async (): Promise<LeafKeys> => (await loadSuite()).signature.keygen();

export async function createLeafPackage(signedBinding: Uint8Array, keys: LeafKeys): Promise<LeafPackage> {
  const credential = { credentialType: 'basic', identity: signedBinding } as const;
  const capabilities = {
    versions: ['mls10' as const],
    ciphersuites: [SUITE] as (typeof SUITE)[],
    extensions: [ADMINS_EXTENSION],
    proposals: [],
    credentials: ['basic' as const],
  };
  // the caller wipes its own keys
  const own = { ...keys, signKey: keys.signKey.slice() };
  // how long it holds, the binding says, by a clock on which the group agrees
  return generateKeyPackageWithKey(credential, capabilities, defaultLifetime, [], own, await loadSuite());
}

export const createGroupState = async (groupId: Uint8Array, own: LeafPackage, admin: string): Promise<ClientState> =>
  createGroup(groupId, own.publicPackage, own.privatePackage, [adminsExtension([admin])], await loadSuite(), CONFIG);

/** Throws for a Welcome that is not for this package. */
export async function joinByWelcome(
  envelope: Uint8Array,
  keyPackage: KeyPackage,
  keys: PrivateKeyPackage,
): Promise<Joined> {
  const message = decodeMlsMessage(envelope, 0)?.[0];
  if (message?.wireformat !== 'mls_welcome') throw new Error('This is no Welcome.');
  return openWelcome(message.welcome, keyPackage, keys, await loadSuite(), CONFIG);
}

/** A secret of this epoch that only its members can derive. */
export const exportSecret = async ({ keySchedule }: ClientState, label: string): Promise<Uint8Array> =>
  mlsExporter(keySchedule.exporterSecret, label, new Uint8Array(), 32, await loadSuite());

type MadeCommit = {
  readonly envelope: Uint8Array;
  readonly next: ClientState;
  readonly welcome: Uint8Array | null;
};

/** Null when the rules forbid it. The state that was handed in stays good: another's commit may come first. */
export async function makeCommit(
  state: ClientState,
  proposals: readonly Proposal[],
  at: number,
): Promise<MadeCommit | null> {
  if (!mayChange(state, state.privatePath.leafIndex, proposals, at)) return null;
  const options = {
    extraProposals: [...proposals],
    ratchetTreeExtension: true,
    authenticatedData: numberBytes(BigInt(at)),
  };
  const cipherSuite = await loadSuite();
  const { commit, newState, welcome } = await createCommit({ state, cipherSuite }, options);
  // the others would refuse it, and this device be alone in its epoch
  if (!(await isSoundChange(state.ratchetTree, newState.ratchetTree, cipherSuite))) return null;
  return {
    envelope: envelopeOf(commit),
    next: newState,
    welcome: welcome ? encodeMlsMessage({ version: 'mls10', wireformat: 'mls_welcome', welcome }) : null,
  };
}

type TakenCommit = {
  readonly isAccepted: boolean;
  readonly state: ClientState;
  /**
   * The leaf of the author. Null when the commit was refused, unless perhaps this device alone could not read it: the secrets of the next
   * epoch are sealed to several keys, and an author can spoil them for one member.
   */
  readonly author: string | null;
};

/** Takes another member's commit. One that the rules forbid, or that no member can read, leaves the group in its epoch. */
export async function takeCommit(state: ClientState, envelope: Uint8Array): Promise<TakenCommit> {
  const refused = { isAccepted: false, state, author: null };
  const message = readPrivate(state, envelope);
  if (message?.contentType !== 'commit' || message.authenticatedData.length !== 8) return refused;
  const at = Number(readNumber(message.authenticatedData, 0));
  const suite = await loadSuite();
  let sender = -1;
  let author: string | null = null;
  try {
    const ready = await withSender(state, message);
    if (!ready) return refused;
    const result = await processPrivateMessage(ready.state, message, emptyPskIndex, suite, (incoming) => {
      if (incoming.kind !== 'commit' || incoming.senderLeafIndex === undefined) return 'reject';
      sender = incoming.senderLeafIndex;
      const proposals = incoming.proposals.map(({ proposal }) => proposal);
      if (!mayChange(state, sender, proposals, at)) return 'reject';
      author = ready.leafId;
      return 'accept';
    });
    if (result.kind !== 'newState') return refused;
    // a refused commit has moved its author's chain of keys, though not the epoch
    if (result.actionTaken === 'reject') return { ...refused, state: result.newState };
    const [from, to] = [state, result.newState].map((each) => each.ratchetTree[2 * sender]);
    if (from?.nodeType !== 'leaf' || to?.nodeType !== 'leaf') return refused;
    const holds =
      mayRenew(from.leaf.credential, to.leaf.credential, at) &&
      (await isSoundChange(state.ratchetTree, result.newState.ratchetTree, suite));
    if (!holds) return refused;
    const isReadable = await opensNewKeys(state.ratchetTree, result.newState, suite);
    return isReadable ? { isAccepted: true, state: result.newState, author } : { ...refused, author };
  } catch (error) {
    // all members make these checks, and refuse the commit as this device does
    return error instanceof ValidationError ? refused : { ...refused, author };
  }
}

type OldChange = { readonly place: number; readonly confirmationTag: Uint8Array };

/** Reads who has signed a change of an old epoch. Null for anything else than that. */
export async function openOldChange(
  { context, senderDataSecret, members }: LeftEpoch,
  envelope: Uint8Array,
): Promise<OldChange | null> {
  const message = readPrivate({ groupContext: context }, envelope);
  if (message?.contentType !== 'commit' || message.epoch !== context.epoch) return null;
  try {
    const suite = await loadSuite();
    const sender = await decryptSenderData(message, senderDataSecret, suite);
    const member = members.find(({ place }) => place === sender?.leafIndex);
    if (!sender || !member) return null;
    const { place, signatureKey, changes } = member;
    const keys: SecretTree = [];
    keys[2 * place] = { handshake: changes, application: changes };
    const { keyRetentionConfig: retention } = CONFIG;
    const ahead = await stepAhead(keys, sender, 'handshake', retention);
    const { content } = await unprotectPrivateMessage(
      senderDataSecret,
      message,
      ahead,
      [],
      context,
      retention,
      suite,
      signatureKey,
    );
    return content.auth.contentType === 'commit' ? { place, confirmationTag: content.auth.confirmationTag } : null;
  } catch {
    return null; // forged, or beyond all keys
  }
}

/** Lets a group read in its newer epochs what was written in an old one. `old` has the chains of keys as they are now. */
export const withEndedEpoch = (next: ClientState, old: ClientState): ClientState => ({
  ...next,
  historicalReceiverData: new Map(
    [
      ...old.historicalReceiverData,
      [
        old.groupContext.epoch,
        {
          resumptionPsk: new Uint8Array(),
          secretTree: old.secretTree,
          ratchetTree: old.ratchetTree,
          senderDataSecret: old.keySchedule.senderDataSecret,
          groupContext: old.groupContext,
        },
      ] as const,
    ].slice(-EPOCHS_KEPT),
  ),
});

export async function encryptText(state: ClientState, content: Uint8Array) {
  const { privateMessage, newState } = await createApplicationMessage(state, content, await loadSuite());
  const envelope = envelopeOf({ version: 'mls10', wireformat: 'mls_private_message', privateMessage });
  return { envelope, state: newState };
}

type ReadText = {
  readonly state: ClientState;
  readonly leafId: string;
  readonly epoch: bigint;
  readonly content: Uint8Array;
};

/** Null for what cannot be read: forged, of an epoch that is gone, or read before. */
export async function decryptText(state: ClientState, envelope: Uint8Array): Promise<ReadText | null> {
  const message = readPrivate(state, envelope);
  if (message?.contentType !== 'application') return null;
  try {
    const ready = await withSender(state, message);
    if (!ready) return null;
    const result = await processPrivateMessage(ready.state, message, emptyPskIndex, await loadSuite());
    if (result.kind !== 'applicationMessage') return null;
    return { state: result.newState, leafId: ready.leafId, epoch: message.epoch, content: result.message };
  } catch {
    return null;
  }
}

/**
 * Who seems to have sent a message, and the state in which it can be opened at once. The library then checks the signature against this very
 * leaf, and does not say which it was.
 */
async function withSender(
  state: ClientState,
  message: PrivateMessage,
): Promise<{ readonly state: ClientState; readonly leafId: string } | null> {
  const { epoch, contentType } = message;
  const old = state.historicalReceiverData.get(epoch);
  const isPresent = epoch === state.groupContext.epoch;
  const keys = isPresent ? { ...state, senderDataSecret: state.keySchedule.senderDataSecret } : old;
  if (!keys) return null;
  const sender = await decryptSenderData(message, keys.senderDataSecret, await loadSuite());
  const node = keys.ratchetTree[2 * (sender?.leafIndex ?? -1)];
  if (!sender || node?.nodeType !== 'leaf') return null;

  const chain = contentType === 'application' ? 'application' : 'handshake';
  const secretTree = await stepAhead(keys.secretTree, sender, chain, CONFIG.keyRetentionConfig);
  const { leafId } = bindingOf(node.leaf.credential);
  if (isPresent || !old) return { state: { ...state, secretTree }, leafId };
  const historicalReceiverData = new Map(state.historicalReceiverData).set(epoch, { ...old, secretTree });
  return { state: { ...state, historicalReceiverData }, leafId };
}

/**
 * Writes a message as it goes out, without the name of its group: by that, a home server would know all mailboxes of a group for its whole
 * life. The message still opens in that group alone.
 */
export function envelopeOf(message: MLSMessage): Uint8Array {
  if (message.wireformat !== 'mls_private_message') throw new Error('Members write to each other in private alone.');
  const privateMessage = { ...message.privateMessage, groupId: new Uint8Array() };
  return encodeMlsMessage({ ...message, privateMessage });
}

function readPrivate(
  { groupContext: { groupId } }: Pick<ClientState, 'groupContext'>,
  envelope: Uint8Array,
): PrivateMessage | null {
  try {
    const [message, length] = decodeMlsMessage(envelope, 0) ?? [];
    const isWhole = message?.wireformat === 'mls_private_message' && length === envelope.length;
    return isWhole && message.privateMessage.groupId.length === 0 ? { ...message.privateMessage, groupId } : null;
  } catch {
    return null;
  }
}
