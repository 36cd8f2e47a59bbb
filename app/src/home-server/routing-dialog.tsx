/*
 * Builds the sheet in which a person moves an open room to a private relay, renews that permission
 * or withdraws it. The saved selection is read afresh on each redraw, while the request, the
 * chosen relay and the keeper switch sit in closure variables that last as long as the sheet.
 * Buttons hand their work to one runner, which supplies the busy flag and the status line, and
 * each piece of work resolves to the sentence to show. The request taken at opening is what the
 * person sees; the work builds a new one at the click, and a first activation compares the two.
 */
import { messageOf } from '../../../lib/message-of.ts';
import { formatFullTime } from '../../../lib/ui/dates.ts';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { SwitchSetting } from '../../../lib/ui/switch-setting.tsx';
import type { OpenRoom } from '../open/open-room.ts';
import { boxLabel, type RequestedRoom, requestFor } from './activation-request.ts';
import { oneAtATime } from './one-at-a-time.ts';
import type { WindowHome } from './window-home.ts';

const CONFIRMING = 'Confirming room permissions and closing public connections…';
const NO_BOX = 'Connect Yarnel or save a standalone Vurn relay in Settings first.';
const OTHERS_CHANGED =
  'The room’s current devices changed. Close and reopen this panel to review them before granting access.';
/**
 * Takes the place of the device list when that is empty, and also when no request could be built.
 */
const NOBODY =
  'No other current devices are present. Ask the other participant to open this room before issuing their grant.';
const BEFORE =
  'Activation closes this room’s public connections in every tab. The other participant must activate their own paired route too.';

/** Lets the person move the room to a relay of their own, and back. */
export function openRoutingDialog(room: OpenRoom, home: WindowHome, isOnCall: () => boolean): void {
  openSheet(room.page.window.document, {
    id: 'yarnelRoomSettings',
    label: 'yarnelRoomTitle',
    life: room,
    closedBy: 'closerequest',
    view: (sheet) => routingIn(sheet, room, home, isOnCall),
  });
}

/**
 * Runs once for an opened sheet and gives back the function that draws it. What is declared here
 * outlives a redraw; what is declared in the returned function does not.
 */
function routingIn(sheet: Sheet, room: OpenRoom, { routes, relays, activation }: WindowHome, isOnCall: () => boolean) {
  const { roomId } = room.session;
  let request: RequestedRoom | null = null;
  let problem = '';
  try {
    request = requestFor(room, isOnCall());
  } catch (error) {
    // The sheet opens all the same, with the reason as its first status. The request stays null,
    // which disables Activate and Renew but leaves Withdraw usable.
    problem = messageOf(error);
  }
  const deeds = oneAtATime(sheet, problem);
  // A function and not a value, because the selection can change while the sheet is open.
  const selected = () => routes.selected(roomId);
  // Starts at the saved relay, else at the first one known, and is undefined if there is neither.
  let route = selected()?.box.eventUrl ?? relays.boxes()[0]?.eventUrl;
  let isKeeper = false;

  async function activate(): Promise<string> {
    // A saved relay may be gone from the list by now; then the saved box itself is used again.
    const box = relays.boxes().find(({ eventUrl }) => eventUrl === route) ?? selected()?.box;
    if (!box) throw new Error(NO_BOX);
    const now = requestFor(room, isOnCall());
    // Only a first activation is held to the devices on display. If the sheet opened with A and B
    // and C has joined since, the keys differ and nothing is activated.
    if (!selected() && devicesOf(now) !== devicesOf(request)) throw new Error(OTHERS_CHANGED);
    // Null says that this account does not keep the relay and so issues no permissions to the
    // others.
    const guests = isKeeper ? now.devices : null;
    await activation.activate({ ...now, box, guests });
    return 'This room now uses its selected private relay for granted text channels. Other account connections keep their own settings.';
  }

  async function renew(): Promise<string> {
    const { readiness, scopes } = requestFor(room, isOnCall());
    await activation.renew(roomId, readiness, scopes);
    return 'The private relay confirmed renewed room grants and readiness.';
  }

  async function withdraw(): Promise<string> {
    await activation.withdraw(roomId);
    return 'The local room selection was withdrawn. Keeper-issued grants were confirmed withdrawn where this account held them; a guest cannot revoke the keeper’s grant.';
  }

  // Draws again when a route changes, and hands the returned function to the sheet so that
  // listening ends with it.
  sheet.onClose(routes.onChange(sheet.redraw));
  return () => {
    const saved = selected();
    const act = (work: () => Promise<string>) => () => void deeds.run(CONFIRMING, work);
    return (
      <SheetPage
        id="yarnelRoomTitle"
        title="Yarnel room routing"
        close={() => sheet.close()}
        buttons={
          <>
            {saved && (
              <button id="withdrawRoomRoute" type="button" disabled={deeds.isBusy} onClick={act(withdraw)}>
                Withdraw
              </button>
            )}
            {saved && (
              <button id="renewRoomRoute" type="button" disabled={deeds.isBusy || !request} onClick={act(renew)}>
                Renew
              </button>
            )}
            <button
              id="activateRoomRoute"
              class="primary"
              type="button"
              disabled={deeds.isBusy || !request}
              onClick={act(activate)}
            >
              Activate
            </button>
          </>
        }
      >
        <p>
          {saved
            ? `Saved state: ${saved.phase}. Permission term ends ${formatFullTime(saved.expires)}. Traffic stays on this selection until you withdraw it.`
            : BEFORE}
        </p>
        <p dir="auto">
          {request?.devices.map(({ label, device }) => `${label}: ${device.slice(0, 12)}…`).join('; ') || NOBODY}
        </p>
        <div class="field">
          <label for="roomRoute">Private relay</label>
          <select
            id="roomRoute"
            disabled={saved !== null}
            onChange={({ currentTarget }) => {
              // No redraw is needed, since the select already shows the choice.
              route = currentTarget.value;
            }}
          >
            {relays.boxes().map((box, index) => (
              <option key={box.routeId} value={box.eventUrl} selected={box.eventUrl === route}>
                {boxLabel(box, index)}
              </option>
            ))}
          </select>
        </div>
        {!saved && (
          <SwitchSetting
            id="keepsRoomRelay"
            label="I keep this relay"
            hint="Its permissions are signed by you, for the devices above."
            isOn={isKeeper}
            choose={(on) => {
              // A plain variable, so the switch and the rest of the sheet show the new value only
              // after a redraw.
              isKeeper = on;
              sheet.redraw();
            }}
          />
        )}
        <p id="roomRouteStatus" role="status">
          {deeds.status}
        </p>
      </SheetPage>
    );
  };
}

/**
 * A key for comparing requests. The sort makes the order of devices irrelevant, and labels are
 * left out, so a new label alone changes nothing. A null request gives [null,null,null], which
 * differs from that of a real account.
 */
const devicesOf = (request: RequestedRoom | null): string =>
  JSON.stringify([request?.account, request?.device, request?.devices.map(({ device }) => device).sort()]);
