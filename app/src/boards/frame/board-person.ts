import type { BoardPerson } from '../../../../lib/board/ports.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { sealingSigner } from '../../account/sealing-signer.ts';
import type { SignedInPerson } from '../../account/while-signed-in.ts';

const ANOTHER = 'The board signer returned another account';

/** Lends the account's signer to the boards page, for as long as `life` lasts. */
export function createBoardPerson(
  { pubkey, account, reconnect }: SignedInPerson,
  clock: Clock,
  life: Life,
): BoardPerson {
  const { current, signal } = life;
  const signer = sealingSigner(pubkey, { clock, account, reconnect });
  return {
    current,
    signal,
    pubkey,
    signer: {
      pubkey,
      async signEvent(event, wanted) {
        const signed = await signer.signEvent(event, () => current() && !wanted?.aborted);
        if (signed.pubkey !== pubkey) throw new Error(ANOTHER);
        return signed;
      },
      nip44: {
        encrypt: (peer, text) => signer.encrypt(peer, text, current),
        decrypt: (peer, text) => signer.decrypt(peer, text, current),
      },
    },
    onReturn(listener) {
      let before = account.current;
      return account.onChange(() => {
        const isBack = account.current !== before && account.current?.pubkey === pubkey;
        before = account.current;
        if (isBack) listener();
      });
    },
  };
}
