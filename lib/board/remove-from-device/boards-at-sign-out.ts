import { createKeptFileStore } from '../../files/kept-files.ts';
import type { Clock } from '../../flow/clock.ts';
import type { Choice } from '../../ui/action-dialog.tsx';
import { BOARDS_DATABASE } from '../store/schema.ts';

/** The question about their boards on this device for a person who signs out. */
export type BoardsAtSignOut = {
  /** Null for a person who has no boards here. */
  question(person: string): Promise<Choice | null>;
  /** All of them, with what was never sent, and what agents were handed from there. Rejects when the person has to try again. */
  remove(person: string): Promise<void>;
};

const FILES_STAY = 'The files on your boards can’t be removed yet, so you’re still signed in. Try again in a moment.';

function signOutQuestion({ unsent, isChanging }: { readonly unsent: number; readonly isChanging: boolean }): Choice {
  const lost = unsent > 0 ? ` ${unsent} changes have not reached a relay.` : '';
  const waits = isChanging
    ? ' A board that you look after is still changing its key or closing. That goes on only once you have signed in again.'
    : '';
  return {
    title: 'Sign out of this device?',
    message: `Your boards stay on this device until you sign in again with the same key.${waits}

Removing boards also removes local files, keeper access and changes saved only here. Boards kept only on this device will be lost. Shared boards can be joined again.${lost}`,
    confirmLabel: 'Sign out',
    alternativeLabel: 'Sign out and remove boards',
    alternativeDanger: true,
    cancelLabel: 'Stay signed in',
  };
}

/** Loads no code of boards for a person who has never had one. */
export function createBoardsAtSignOut(clock: Pick<Clock, 'nowMs'>): BoardsAtSignOut {
  const open = async () => {
    const [{ openPlosketDatabase }, { countOwnBoards, removeSignedOutBoards }] = await Promise.all([
      import('../store/open-database.ts'),
      import('./remove-person.ts'),
    ]);
    return { database: await openPlosketDatabase(), countOwnBoards, removeSignedOutBoards };
  };
  return {
    async question(person) {
      if (!(await indexedDB.databases()).some(({ name }) => name === BOARDS_DATABASE)) return null;
      const { database, countOwnBoards } = await open();
      const { boards, ...standing } = await countOwnBoards(database, person).finally(database.close);
      return boards > 0 ? signOutQuestion(standing) : null;
    },
    async remove(person) {
      // first: a person without boards is not asked again when this fails
      await createKeptFileStore({ clock })
        .forget(person)
        .catch((cause) => Promise.reject(new Error(FILES_STAY, { cause })));
      const { database, removeSignedOutBoards } = await open();
      await removeSignedOutBoards({ database, clock, person }).finally(database.close);
      const { forgetTasks } = await import('../agents/task-records.ts');
      await forgetTasks(person);
    },
  };
}
