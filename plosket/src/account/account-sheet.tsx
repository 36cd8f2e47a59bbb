/*
 * Opens the account sheet, where the signed-in person can copy their npub, confirm a key backup,
 * choose a text size, renew this device's approval and sign out. Backup time and approval text are
 * read before the sheet opens. Handlers then change variables that the returned render function
 * closes over, and call `sheet.redraw()` to show the change. Actions that lead elsewhere close the
 * sheet first, so the outcome of a renewal is announced through `boards` instead of being drawn
 * here.
 */
import { npubEncode } from 'nostr-tools/nip19';
import { readKeyBackup, saveKeyBackup } from '../../../lib/board/store/boards-here.ts';
import { copyField } from '../../../lib/ui/copy-field.ts';
import { formatDayOfYear } from '../../../lib/ui/dates.ts';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { showShortcuts } from '../appearance/page-keys.ts';
import { TEXT_SIZES } from '../appearance/text-size.ts';
import type { OwnAccount, PersonBoards } from '../boards/person-boards.ts';
import { Way } from '../boards/way.tsx';
import { About } from './about.tsx';
import { NOT_COMPLETED, readApproval, renewApproval } from './approval.ts';
import { openDeviceApprovals } from './devices-dialog.tsx';
import { installAdvice } from './install-advice.ts';
import { signOut } from './sign-out.ts';

const COPIED = 'Npub copied.';
const NOT_COPIED = 'Could not copy. Select your npub above and copy it by hand.';
const NOT_SAVED = 'The confirmation could not be saved. Try again.';
const APPROVED = 'Device approval is current.';
const CLOSE = '[aria-label="Close"]';
const STILL_DUE = 'Device approval is still due. Try again with your signer.';

/** Shows who is signed in on a page that signs people in by itself, whether their key is safe, and what the page is. */
export async function openAccount(boards: PersonBoards, account: OwnAccount): Promise<Sheet | null> {
  const { document, database, clock, textSize, storage } = boards;
  const { pubkey } = boards.person;
  // Once confirmed, `backup` is a time in milliseconds, and the view takes anything but a number
  // for "not confirmed". The formatter gets seconds: 1,700,000,000,000 is passed on as
  // 1,700,000,000. `approval` keeps the text it had when the sheet was opened.
  let [backup, approval] = await Promise.all([readKeyBackup(database, pubkey), readApproval(boards)]);
  // The reads take time, and these boards may have stopped being the current ones since. Then no
  // sheet is opened and the caller gets null.
  if (!boards.current()) return null;

  async function renew(): Promise<void> {
    try {
      const renewed = await renewApproval(boards);
      // Nothing is said when the attempt gave no result. A result alone does not mean the approval
      // is fresh, so one that is still due gets its own message.
      if (renewed) boards.announce(renewed.renewalDue ? STILL_DUE : APPROVED);
    } catch (error) {
      console.warn('boards: this device was not approved:', error);
      boards.announce(NOT_COMPLETED);
    }
  }

  return openSheet(document, {
    id: 'own-account',
    label: 'account-heading',
    focus: CLOSE,
    life: boards,
    view(sheet) {
      // These stand outside the returned render function, so a redraw keeps their values.
      let said = '';
      let problem = '';
      let isSaving = false;

      async function copy(): Promise<void> {
        // Takes the first input in the dialog. That is the npub field as long as no other input is
        // drawn above it; the text size choices come later.
        const field = sheet.dialog.querySelector('input');
        const isCopied = field !== null && (await copyField(field));
        // Both texts are set together, so a success removes an older problem and a failure removes
        // an older "copied".
        [said, problem] = isCopied ? [COPIED, ''] : ['', NOT_COPIED];
        sheet.redraw();
      }
      async function backedUp(): Promise<void> {
        // The button is not disabled while saving, so a second click during the write is dropped
        // here.
        if (isSaving) return;
        [isSaving, problem] = [true, ''];
        try {
          const now = clock.nowMs();
          await saveKeyBackup(database, pubkey, now);
          // Set only after the write has succeeded. A failed write leaves `backup` as it was, so
          // the button stays for another try.
          backup = now;
        } catch (error) {
          console.warn('boards: an answer is not kept:', error);
          problem = NOT_SAVED;
        }
        isSaving = false;
        sheet.redraw();
        // the button that had the focus is gone
        if (!problem) sheet.dialog.querySelector<HTMLElement>(CLOSE)?.focus();
      }
      /** What follows may ask the signer, or open another dialog. */
      const then = (run: () => unknown) => () => {
        // Closing comes before the action, so this sheet is not in the way of the next dialog.
        sheet.close();
        // Nobody waits for the result, so whatever is passed in has to handle its own failures, as
        // `renew` and `signOut` do.
        void run();
      };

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
          <p>Signed in with {account.signedInWith}.</p>
          <p role="status">
            Key backup: {typeof backup === 'number' ? `confirmed ${formatDayOfYear(backup / 1000)}` : 'not confirmed'}
          </p>
          {typeof backup !== 'number' && (
            <button type="button" onClick={() => void backedUp()}>
              I’ve backed it up
            </button>
          )}
          <p class="error" role="alert" hidden={problem === ''}>
            {problem}
          </p>
          <fieldset class="text-sizes">
            <legend>Text size</legend>
            {TEXT_SIZES.map(([size, label]) => (
              <label key={size} class="choice">
                <input
                  type="radio"
                  name="account-text-size"
                  defaultChecked={size === textSize.current}
                  onChange={() => textSize.choose(size)}
                />
                {label}
              </label>
            ))}
          </fieldset>
          <div class="rows">
            <Way icon="info" title="Keyboard shortcuts" go={then(() => showShortcuts(document))} />
            <Way icon="shield" title="Renew device approval" line={approval} go={then(renew)} />
            <Way icon="devices" title="Your devices" go={then(() => openDeviceApprovals(boards))} />
          </div>
          <p class="hint">{installAdvice(storage)}</p>
          <About />
          <button type="button" onClick={then(() => signOut(boards, account))}>
            Sign out
          </button>
        </SheetPage>
      );
    },
  });
}
