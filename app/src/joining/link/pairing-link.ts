import { encodeRoomLink, parseRoomLink } from '../../../../lib/room/links/room-link.ts';

/** What a link says to another device of the same person. */
export type Pairing = {
  readonly code: Uint8Array;
  /** Null in links of older versions. */
  readonly person: string | null;
};

/** The code is good for one device and a short while, so it must not be kept: gives the room's own link apart from it. */
export function takePairing(address: string): { readonly link: string; readonly pairing: Pairing | null } {
  try {
    const { pairingCode: code, pairingPerson: person, ...room } = parseRoomLink(address);
    if (!code) return { link: address, pairing: null };
    const [base = ''] = address.split('#', 1);
    return { link: encodeRoomLink(base, room), pairing: { code, person } };
  } catch {
    // whoever opens the link says what is wrong with it
    return { link: address, pairing: null };
  }
}
