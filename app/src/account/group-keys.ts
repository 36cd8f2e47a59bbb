import type { Lock } from '../../../lib/flow/lock.ts';
import type { KeyValueStore } from '../../../lib/storage/key-value-store.ts';
import type { Question } from '../../../lib/ui/action-dialog.tsx';

/** The key of private groups ends with the sign-in of its account. Only builds with such groups have it. */
export interface GroupKeysAtSignOut {
  /** The question before such a key goes. Null for an account without one. */
  question(pubkey: string): Promise<Question | null>;
  /** Removes the key. A failure does not keep the person from signing out. */
  clear(pubkey: string): Promise<void>;
}

export function createGroupKeysAtSignOut(storage: KeyValueStore, lock: Lock): GroupKeysAtSignOut {
  const openVault = async () => (await import('./rendezvous-child.ts')).openRendezvousVault(storage, lock);
  return {
    async question(pubkey) {
      try {
        const receipt = await (await openVault()).receipt(pubkey);
        return receipt && questionFor(receipt.index);
      } catch (error) {
        console.warn('The key of private groups could not be read:', error);
        return null;
      }
    },

    clear: async (pubkey) =>
      (await openVault()).clear(pubkey).catch((error: unknown) => {
        console.warn('The key of private groups could not be removed:', error);
      }),
  };
}

const questionFor = (index: number): Question => ({
  title: 'Sign out of your private groups?',
  message: `This browser holds rendezvous child ${index} for your private groups, and signing out removes it. To bring people in there again, sign in and ask your signer for index ${index}.`,
  confirmLabel: 'Sign out',
});
