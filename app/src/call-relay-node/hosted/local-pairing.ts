/*
 * Checks a value of unknown shape and gives a local relay's pairing, or null if any part is wrong.
 */
import { type NodePairing, readPairing } from '../../../../lib/call-relay-node/call-access.ts';
import { isNodeAddress } from '../../../../lib/call-relay-node/node-address.ts';
import { isOwnIpv4 } from '../../../../lib/call-relay-node/public-ipv4.ts';
import { isOpenPort, type LocalAddress } from '../../../../lib/call-relay-node/turn-login.ts';
import { isHexKey, isRecord } from '../../../../lib/check.ts';

/** The pairing by which the relay on this computer serves the rooms of one account. */
export type LocalRelayPairing = NodePairing & { readonly participant: string; readonly local: LocalAddress };

export function parseLocalRelayPairing(value: unknown): LocalRelayPairing | null {
  // `readPairing` covers the common fields; the participant and the local address are then checked
  // on the raw value.
  const pairing = readPairing(value);
  if (!pairing || !isNodeAddress(pairing.endpoint) || !isRecord(value) || !isRecord(value.local)) return null;
  const { participant, local } = value;
  const { host, port } = local;
  if (!isHexKey(participant) || typeof host !== 'string' || !isOwnIpv4(host) || !isOpenPort(port)) return null;
  // `local` is built anew, so further fields in it are left behind.
  return { ...pairing, participant, local: { host, port } };
}
