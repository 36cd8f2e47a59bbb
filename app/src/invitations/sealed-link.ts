import { conversationKey, decryptNip44, encryptNip44 } from '../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { sealingSigner } from '../account/sealing-signer.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { keptParticipantKey } from '../records/participant-key.ts';

/** A link that a member gives to one other in a room, where all members read that there is one. */
export type SealedLinks = {
  seal(to: string, link: string): Promise<string>;
  open(from: string, sealed: string): Promise<string>;
};

const ON_OTHER_DEVICE = 'A paired device cannot send an invite. Use the device that holds your identity.';

export function sealedLinks({ session, person, page, current }: OpenRoom): SealedLinks {
  const { participant: me, roomId } = session;
  const signer = person.pubkey === me ? sealingSigner(me, { ...person, clock: page.clock }) : null;

  /** The key that is shared with another member, for a person who is here by name alone. */
  function keyWith(other: string): Uint8Array {
    const own = keptParticipantKey(person.records, roomId);
    if (!own || publicKeyOf(own) !== me) throw new Error(ON_OTHER_DEVICE);
    return conversationKey(own, other);
  }

  return {
    seal: async (to, link) => (signer ? signer.encrypt(to, link, current) : encryptNip44(link, keyWith(to))),
    open: async (from, sealed) =>
      signer ? signer.decrypt(from, sealed, current) : decryptNip44(sealed, keyWith(from)),
  };
}
