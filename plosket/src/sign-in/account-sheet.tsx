/*
 * Opens the account sheet with the person's npub, the way they signed in and the state of their
 * key backup. The stored backup answer is read before the sheet opens. After that, the two buttons
 * change the variables `said` and `backup` and call `redraw`, which is what brings the new text on
 * screen.
 */
import { npubEncode } from 'nostr-tools/nip19';
import { readKeyBackup, saveKeyBackup } from '../../../lib/board/store/boards-here.ts';
import { copyField } from '../../../lib/ui/copy-field.ts';
import { formatDayOfYear } from '../../../lib/ui/dates.ts';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { OwnAccount, PersonBoards } from '../boards/person-boards.ts';

const COPIED = 'Npub copied.';
const NOT_COPIED = 'Could not copy. Select your npub above and copy it by hand.';

/** Shows who is signed in on a page that signs people in by itself, and whether their key is safe. */
export async function openAccount(boards: PersonBoards, { signedInWith }: OwnAccount): Promise<Sheet | null> {
  const { document, database, clock } = boards;
  const { pubkey } = boards.person;
  // Null when the person was never asked, 'later' when they put it off, or the time of
  // confirmation in milliseconds. Only a number counts as confirmed.
  let backup = await readKeyBackup(database, pubkey);
  // Reading takes time, and the boards may no longer be current by then.
  if (!boards.current()) return null;

  return openSheet(document, {
    id: 'own-account',
    label: 'account-heading',
    life: boards,
    view(sheet) {
      let said = '';
      async function copy(): Promise<void> {
        const field = sheet.dialog.querySelector('input');
        // A missing field counts as a failed copy too.
        said = field && (await copyField(field)) ? COPIED : NOT_COPIED;
        sheet.redraw();
      }
      async function backedUp(): Promise<void> {
        const now = clock.nowMs();
        // Saved before `backup` changes, so a save that fails leaves the sheet at "not confirmed"
        // with its button.
        await saveKeyBackup(database, pubkey, now);
        backup = now;
        sheet.redraw();
      }
      return () => (
        <SheetPage id="account-heading" title="Account" close={sheet.close}>
          <div class="field">
            <label for="account-npub">Your npub</label>
            <input id="account-npub" readOnly value={npubEncode(pubkey)} />
            <button type="button" onClick={() => void copy()}>
              Copy npub
            </button>
            <p class="hint" role="status">
              {said}
            </p>
          </div>
          <p>Signed in with {signedInWith}.</p>
          <p role="status">
            Key backup: {typeof backup === 'number' ? `confirmed ${formatDayOfYear(backup / 1000)}` : 'not confirmed'}
          </p>
          {typeof backup !== 'number' && (
            <button type="button" onClick={() => void backedUp()}>
              I’ve backed it up
            </button>
          )}
        </SheetPage>
      );
    },
  });
}
