import type { LargeRecordStore } from '../../../lib/storage/large-records.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import { forgetPasses } from '../records/device-records.ts';
import type { AccountContext } from './account-context.ts';
import type { GroupKeysAtSignOut } from './group-keys.ts';
import type { OwnRecords } from './own-records.ts';
import type { PersonaRow } from './personas-model.ts';
import type { AccountMemory } from './remembered-account.ts';
import type { SignerPersonas } from './signer-personas.ts';

export type RemovePersonaNeeds = {
  readonly account: AccountContext;
  readonly memory: Pick<AccountMemory, 'forget'>;
  readonly records: OwnRecords;
  readonly saved: Pick<SignerPersonas, 'disconnect'>;
  readonly largeRecords: Pick<LargeRecordStore, 'forgetAccount'>;
  readonly groupKeys?: GroupKeysAtSignOut | undefined;
  readonly dialogs: Pick<DialogQueue, 'confirmAction'>;
};

/** For a persona that is not in use. Its rooms and what it has not sent there stay, as when somebody signs out. */
export const createRemovePersona =
  ({ account, memory, records, saved, largeRecords, groupKeys, dialogs }: RemovePersonaNeeds) =>
  async ({ pubkey, label }: Pick<PersonaRow, 'pubkey' | 'label'>): Promise<void> => {
    const isMeant = await dialogs.confirmAction({
      title: `Remove ${label}?`,
      message:
        'This device forgets its connection to the signer, and the private messages that it kept. The rooms of this persona ' +
        'stay, and come back when you add it again.',
      confirmLabel: 'Remove',
      danger: true,
    });
    if (!isMeant) return;
    await account.exclusively(async () => {
      // somebody may have switched to it meanwhile
      if (account.remembered?.pubkey === pubkey) throw new Error(`Switch to another persona before removing ${label}.`);
      forgetPasses(records.of(pubkey), pubkey);
      memory.forget({ pubkey });
      await saved.disconnect(pubkey);
      await largeRecords.forgetAccount(pubkey);
      // it holds one person's, and no other persona would get one
      await groupKeys?.clear(pubkey);
    });
  };
