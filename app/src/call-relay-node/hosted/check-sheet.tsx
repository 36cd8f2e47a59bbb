/*
 * Shows a sheet with the devices of the room on screen and starts a check from the one picked. The
 * sheet keeps only the picked device's id; title and candidates are read from the relay at each
 * draw, so they follow the room while it is open. The result is not awaited here, as it reaches
 * the page through the relay's own `check`.
 */
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { HostedRelay } from './hosted-relay.ts';

/** Asks the person which device should check the relay. Closes when no device in the room on screen could. */
export function openCheckSheet(document: Document, relay: HostedRelay): void {
  // `room` is null unless the relay runs and a room is on offer. A check under way must end before
  // another can be picked here.
  if (!relay.room || relay.check?.kind === 'checking') return;
  let chosen: string | null = null;
  const sheet = openSheet(document, {
    id: 'relayCheck',
    label: 'relayCheckTitle',
    focus: '[name="relayCheckDevice"]:checked',
    view:
      ({ close, redraw }) =>
      () => {
        const { title, candidates } = relay.room ?? { title: '', candidates: [] };
        // If the picked device has gone from the list, the first one takes its place. With an
        // empty list, the button just closes the sheet.
        const picked = candidates.find(({ device }) => device === chosen) ?? candidates[0];
        const check = () => {
          close();
          if (picked) void relay.checkFrom(picked);
        };
        return (
          <SheetPage
            id="relayCheckTitle"
            title="Check from another device"
            buttons={
              <>
                <button type="button" onClick={() => close()}>
                  Cancel
                </button>
                <button type="button" class="primary" onClick={check}>
                  Check
                </button>
              </>
            }
          >
            <p>
              Pick someone in {title}. Their device connects to your relay once and tells you whether it got through.
              Your relay sees their internet address, as it would on a call. For your phone, turn its Wi-Fi off first.
            </p>
            <fieldset class="rows">
              <legend class="for-ears">Device to check from</legend>
              {candidates.map(({ device, label }) => (
                <label key={device} class="choice">
                  <input
                    type="radio"
                    name="relayCheckDevice"
                    checked={device === picked?.device}
                    onChange={() => {
                      chosen = device;
                      redraw();
                    }}
                  />
                  <span dir="auto">{label}</span>
                </label>
              ))}
            </fieldset>
          </SheetPage>
        );
      },
  });
  // `onChange` gives back the way to stop listening, which runs on close, so a closed sheet is not
  // redrawn.
  sheet.onClose(relay.onChange(() => (relay.room ? sheet.redraw() : sheet.close())));
}
