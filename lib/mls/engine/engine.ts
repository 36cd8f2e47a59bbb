/*
 * Makes the sessions through which a device takes part in a group: reopened from a snapshot, newly
 * founded, or answering an invitation. The two new kinds go in two stages. The first makes leaf
 * keys and a request to sign, and `complete` builds the state from the signature and hands it to
 * `begin`, which adds the first snapshot. The keys live in the closure between the stages, and
 * `free` wipes the signing key.
 */
import { fromHex, toHex, wipe } from '../../crypto/bytes.ts';
import { signedLeafBinding } from '../formats/leaf-binding.ts';
import { newId, requestBinding } from './binding-request.ts';
import { engineError } from './engine-error.ts';
import type { SessionState } from './group.ts';
import { inspectAdminInvitation, prepareAdminInvitationIntroduction, prepareGuest } from './invitation.ts';
import { firstGroup } from './join.ts';
import { createGroupState, createLeafKeys, createLeafPackage, type LeafPackage } from './mls.ts';
import { createSession } from './session.ts';
import { decodeSnapshot, encodeSnapshot } from './snapshot.ts';
import type { GroupEngine } from './types.ts';

/** All that the page gets of the engine: one module of its own, which only builds with private groups have. */

export { coordinatorGenesis, coordinatorObjectHash, openCoordinator } from './coordinator-state.ts';
export { inspectAdminInvitation, prepareAdminInvitationIntroduction };

/**
 * One byte of version and 32 bytes of installation.
 */
const CAPABILITIES_BYTES = 33;
const VERSION = 1;

export const openAdminInvitationSession: GroupEngine['openAdminInvitationSession'] = async (
  id,
  snapshot,
  generation,
  restart,
) => {
  // The session is given this copy as its `memory`, not the caller's own array.
  const memory = snapshot.slice();
  const state = decodeSnapshot(memory);
  // A snapshot that decodes well is still refused when it belongs to another session.
  if (state.id !== id) throw engineError('SnapshotMalformed');
  // What was read from storage counts as stored, so `acked` equals `generation` here, unlike in
  // `begin`.
  return createSession({ state, generation, acked: generation, restart, memory: [memory] });
};

export const prepareCreateAdminInvitationProfile: GroupEngine['prepareCreateAdminInvitationProfile'] = async (
  now,
  terms,
  installation,
) => {
  const keys = await createLeafKeys();
  const ownLeafId = newId();
  // The binding to be signed names this public key and leaf id, so `complete` has to use the same
  // two.
  const signRequest = requestBinding(now, terms, ownLeafId, toHex(keys.publicKey));
  return {
    signRequest,
    async complete(signature) {
      const own = await createLeafPackage(signedLeafBinding(signRequest.body, signature), keys);
      const groupId = newId();
      const group = await firstGroup(await createGroupState(fromHex(groupId), own, ownLeafId));
      const { homeBox } = terms;
      const state = {
        id: newId(),
        groupId,
        ownLeafId,
        homeBox,
        installation,
        isElsewhere: false,
        joining: null,
        group,
      };
      return begin(state, own);
    },
    free: () => wipe(keys.signKey),
  };
};

export const prepareAdminInvitationCapability: GroupEngine['prepareAdminInvitationCapability'] = async (...given) => {
  const { signRequest, ecdhRequest, keys, complete } = await prepareGuest(...given);
  return {
    signRequest,
    ecdhRequest,
    async complete(signature, secret) {
      const { state, own } = await complete(signature, secret);
      return begin(state, own);
    },
    free: () => wipe(keys.signKey),
  };
};

/** The answer to "GET /qmls/v1/capabilities": a version, and the installation. */
export const parseCapabilities: GroupEngine['parseCapabilities'] = (body) => {
  // Checking the length first also refuses an empty body.
  if (body.length !== CAPABILITIES_BYTES || body[0] !== VERSION) throw engineError('CapabilitiesMalformed');
  return toHex(body.subarray(1));
};

/** Makes a session that is not stored yet. */
function begin(state: SessionState, { privatePackage }: LeafPackage) {
  const memory = Object.values(privatePackage);
  // `acked` stays one behind `generation` until the first snapshot is stored. That snapshot has to
  // carry the same generation, 1.
  const session = createSession({ state, generation: 1n, acked: 0n, restart: 'TrustedLocalRestart', memory });
  const snapshot = { session: state.id, generation: 1n, plaintext: encodeSnapshot(state) };
  return { session, step: { snapshot, events: [], outbound: [] } };
}
