import type { BoardPerson } from '../../../lib/board/ports.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { once } from '../../../lib/flow/once.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import type { PeerEncryption } from '../../../obrin-login/src/signer.ts';
import type { SignerAccess } from './access.ts';

const NO_SIGNER = 'Boards needs your matching signer to sign and encrypt with NIP-44.';
const ANOTHER = 'The board signer returned another account';

/** The person who has signed in on this page, as boards know them. */
export type OwnPerson = {
  readonly person: BoardPerson;
  /** The session with the signer as it is reached now. */
  readonly session: SignerSession;
};

/** A signer that is away is looked for when something needs it: until then, and without it, boards can be read and written. */
export function createOwnPerson(
  { current, signal }: Pick<Life, 'current' | 'signal'>,
  first: SignerSession,
  access: Pick<SignerAccess, 'reach'>,
): OwnPerson {
  const { pubkey } = first;
  let session = first;

  async function reach(): Promise<void> {
    const next = await access.reach();
    // another person may have signed in in another window
    if (next?.pubkey !== pubkey) {
      await next?.signer.close();
      throw new Error(NO_SIGNER);
    }
    await session.signer.close();
    session = next;
  }
  async function signer() {
    if (!session.signer.capabilities.canSignEvents) await once(access, 'reach', reach);
    return session.signer;
  }
  async function sealing(): Promise<PeerEncryption> {
    const { nip44 } = await signer();
    if (!nip44) throw new Error(NO_SIGNER);
    return nip44;
  }

  return {
    person: {
      current,
      signal,
      pubkey,
      signer: {
        pubkey,
        async signEvent(event, ended) {
          const signed = await (await signer()).signEvent(event, ended);
          if (signed.pubkey !== pubkey) throw new Error(ANOTHER);
          return signed;
        },
        nip44: {
          encrypt: async (peer, text) => (await sealing()).encrypt(peer, text),
          decrypt: async (peer, text) => (await sealing()).decrypt(peer, text),
        },
      },
    },
    get session() {
      return session;
    },
  };
}
