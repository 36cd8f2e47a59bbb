/*
 * Asks once, after a sign-in, whether the person has backed up their key, and stores the answer
 * under their pubkey. The card is drawn into the root element and stays until one of its two
 * buttons resolves the promise, so whoever awaits this goes on only after an answer is saved.
 */
import { render } from 'preact';
import { type KeyBackup, readKeyBackup, saveKeyBackup } from '../../../lib/board/store/boards-here.ts';
import type { PlosketDatabase } from '../../../lib/board/store/open-database.ts';
import type { SignerSession } from '../../../obrin-login/src/login-types.ts';
import { entitle } from '../words/window-title.ts';
import { SIGNER_LABELS } from './judge.ts';
import { Card } from './screens.tsx';

const PASTED =
  'A pasted key is held in memory. You’ll paste it again each time you open Plosket. A signer app is safer.';

type BackupNeeds = {
  readonly root: HTMLElement;
  readonly database: PlosketDatabase;
  readonly session: SignerSession;
  nowMs(): number;
};

/** Tells a person who signs in for the first time what depends on their key. Resolves at once for people who have answered before. */
export async function askForKeyBackup({ root, database, session, nowMs }: BackupNeeds): Promise<void> {
  const { pubkey, method } = session;
  // 'later' is an answer as well, so a person who chose it isn't asked here again. The account
  // sheet still lets them confirm.
  if ((await readKeyBackup(database, pubkey)) !== null) return;
  entitle(root.ownerDocument, 'Your key');
  // Resolves with the time of the click in milliseconds, or with 'later'.
  const answer = await new Promise<NonNullable<KeyBackup>>((resolve) => {
    render(
      <Card>
        <h1>Your key opens your boards</h1>
        <p>
          You signed in with {SIGNER_LABELS[method]}. That key is the only way into your boards. Nobody can reset it for
          you, including us.
        </p>
        <p>
          If you lose it, boards you share come back once someone in them invites your new key. A board only you are in
          is gone.
        </p>
        <p>Your boards are also kept on this device, so they open without a connection.</p>
        {method === 'nsec' && <p>{PASTED}</p>}
        <button class="primary" type="button" onClick={() => resolve(nowMs())}>
          My key is backed up
        </button>
        <button type="button" onClick={() => resolve('later')}>
          Not yet, remind me
        </button>
      </Card>,
      root,
    );
    // The first button is the one that confirms the backup. Preact has drawn it by now, as
    // `render` is synchronous.
    root.querySelector('button')?.focus();
  });
  await saveKeyBackup(database, pubkey, answer);
}
