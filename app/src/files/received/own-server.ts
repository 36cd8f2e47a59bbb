import { uploadEnvelopeBlob } from '../../../../lib/files/blossom.ts';
import { serverHost } from '../../../../lib/files/blossom-address.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { signExactly } from '../../../../lib/nostr/sign-exactly.ts';
import type { AccountContext } from '../../account/account-context.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { readFileSettings } from '../settings/file-settings-model.ts';
import type { OwnServer } from './received-file.ts';

export type OwnServerNeeds = {
  readonly store: DeviceStore;
  readonly defaultServer: string | undefined;
  readonly account: Pick<AccountContext, 'current' | 'generation'>;
  readonly clock: Clock;
  readonly fetch: typeof fetch;
};

const OTHER_ACCOUNT = 'Your signer signed for another account, or changed the permission. Nothing was uploaded.';
const CHANGED = 'Your account or Pellowick destination changed. Review it and try again.';

/** Gives the file server that the person runs or rents, while their signer can speak for them there. */
export function createOwnServer({
  store,
  defaultServer,
  account,
  clock,
  fetch,
}: OwnServerNeeds): () => OwnServer | null {
  const address = () => readFileSettings(store, defaultServer).ownServer;

  return () => {
    const { current, generation } = account;
    const origin = address();
    if (!origin || !current?.signer.capabilities.canSignEvents) return null;
    const check = () => {
      if (account.generation !== generation || address() !== origin) throw new Error(CHANGED);
    };
    return {
      origin,
      host: serverHost(origin),
      async keep(envelope, sha256) {
        check();
        await uploadEnvelopeBlob(origin, envelope, sha256, {
          fetch: (...request) => {
            // the signer may have taken its time
            check();
            return fetch(...request);
          },
          sign: (event) => signExactly(current.signer, event, OTHER_ACCOUNT),
          now: nowSeconds(clock),
        });
        check();
      },
    };
  };
}
