/*
 * Opens a sheet with a table of the board's shortcuts. The rows come from boardShortcuts, which
 * names the command key by the platform, and the Close button gets the focus.
 */
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { boardShortcuts, hasDialog } from './shortcuts.ts';

const WHEN =
  'Single-letter shortcuts work when a card or its detail has focus, outside text fields. Board shortcuts apply when a ' +
  'board is open.';

/** Says what the keyboard can do on a board. */
export function openBoardShortcuts(document: Document): void {
  // Nothing opens while a modal dialog waits for an answer, whichever way the list was asked for.
  if (hasDialog(document)) return;
  // A document without a window gives an empty platform, and the keys are then written with Ctrl.
  const platform = document.defaultView?.navigator.platform ?? '';
  openSheet(document, {
    id: 'boardShortcuts',
    label: 'boardShortcutsTitle',
    focus: '.sheet-buttons button',
    // The key text also identifies its row for Preact, so no two shortcuts may have the same keys
    // text.
    view: ({ close }) => (
      <SheetPage
        id="boardShortcutsTitle"
        title="Keyboard shortcuts"
        buttons={
          <button type="button" onClick={() => close()}>
            Close
          </button>
        }
      >
        <table class="shortcut-rows">
          <tbody>
            {boardShortcuts(platform).map(({ keys, meaning }) => (
              <tr key={keys}>
                <th scope="row">
                  <kbd>{keys}</kbd>
                </th>
                <td>{meaning}</td>
              </tr>
            ))}
          </tbody>
        </table>
        <p class="hint">{WHEN}</p>
      </SheetPage>
    ),
  });
}
