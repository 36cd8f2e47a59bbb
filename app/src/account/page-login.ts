import type { Clock } from '../../../lib/flow/clock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import type { ExtensionHost } from '../../../obrin-login/src/nip07-signer.ts';

export type PageLoginNeeds = {
  readonly store: KeyValueStore;
  readonly clock: Clock;
  readonly host: ExtensionHost;
  readonly origin: string;
  readonly dialog: HTMLDialogElement;
};

/** Asks the person how to sign in to Quendle. Its code loads with the first question: most starts have none. */
export function createPageLogin({ store, dialog, ...needs }: PageLoginNeeds) {
  return async (): Promise<SignerSession | null> => {
    const [{ login }, { loginDialog }] = await Promise.all([
      import('../../../obrin-login/src/login.ts'),
      import('../../../obrin-login/src/dialog/login-dialog.tsx'),
    ]);
    return login({ ...needs, storage: store, appName: 'Quendle', dialog: loginDialog(dialog) });
  };
}
