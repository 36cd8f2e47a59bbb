import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import { forgetOwnCredentials } from '../records/device-records.ts';
import type { AccountContext } from './account-context.ts';
import type { OwnRecords } from './own-records.ts';
import type { PersonaRow } from './personas-model.ts';
import type { AccountMemory } from './remembered-account.ts';
import type { SignerPersonas } from './signer-personas.ts';

export type RemovePersonaNeeds = {
  readonly account: AccountContext;
  readonly memory: Pick<AccountMemory, 'forget'>;
  readonly records: OwnRecords;
  readonly saved: Pick<SignerPersonas, 'disconnect'>;
  readonly dialogs: Pick<DialogQueue, 'confirmAction'>;
};

/** For a persona that is not in use: the same as signing out is for the one that is. Its rooms and unsent messages stay. */
export const createRemovePersona =
  ({ account, memory, records, saved, dialogs }: RemovePersonaNeeds) =>
  async ({ pubkey, label }: Pick<PersonaRow, 'pubkey' | 'label'>): Promise<void> => {
    const isMeant = await dialogs.confirmAction({
      title: `Remove ${label}?`,
      message:
        'This device forgets its connection to the signer. The rooms of this persona stay, and come back when you add it again.',
      confirmLabel: 'Remove',
      danger: true,
    });
    if (!isMeant) return;
    await account.exclusively(async () => {
      // somebody may have switched to it meanwhile
      if (account.remembered?.pubkey === pubkey) throw new Error(`Switch to another persona before removing ${label}.`);
      forgetOwnCredentials(records.of(pubkey));
      memory.forget({ pubkey });
      await saved.disconnect(pubkey);
    });
  };
