/*
 * Shows the person's approved devices, lets them renew the approval of this one and revoke the
 * others. One sheet switches between two pages, the list and the question before a revocation,
 * depending on whether `asked` holds a device. The state lives in variables inside `devicesIn`,
 * and changes become visible through `sheet.redraw()`. Renewing and revoking both go through
 * `run`, which lets one of them work at a time, shows its closing text and reads the list again.
 */
import { type ApprovedDevice, listApprovedDevices } from '../../../lib/board/people/own-devices.ts';
import { revokePersonDevice } from '../../../lib/board/people/revocations.ts';
import { listUntoldBoards } from '../../../lib/board/people/send-revocations.ts';
import type { BoardList } from '../../../lib/board/saved-list/board-list.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import { nowSeconds, pause } from '../../../lib/flow/clock.ts';
import { tagValue } from '../../../lib/nostr/event.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { PersonBoards } from '../boards/person-boards.ts';
import { shortKey } from '../words/people.ts';
import { NOT_COMPLETED, renewApproval } from './approval.ts';

const TEXTS = {
  reading: 'Reading your approved devices…',
  unreadable: 'Your devices could not be read. Check your signer and connection.',
  renewed: 'Device approval renewed.',
  sending: 'Device revoked. Sending the change to your boards…',
  sent: 'Device revoked. The change reached your boards.',
  others:
    'Other devices appear after their approved credentials have been saved in your encrypted board list, or seen on a board here.',
} as const;

/**
 * Meant for a count above zero: 1 gives "1 board", 3 gives "3 boards".
 */
const waitingText = (count: number): string =>
  `Device revoked. ${count === 1 ? '1 board' : `${count} boards`} will send the change when they next open with a connection.`;

/**
 * One week, 604,800 seconds. An approval with 6 days left (518,400) can be renewed, one with 8
 * days left (691,200) cannot yet. An expired one gives a negative remainder and so can be renewed
 * as well.
 */
const RENEWABLE_SECONDS = 7 * 24 * 60 * 60;
const LOOK_MS = 1_000;
/**
 * Limits how long a revocation keeps the sheet busy watching the boards, not the revocation
 * itself, which is done by then.
 */
const LONGEST_WAIT_MS = 20_000;

/** Shows the devices on which the person uses boards. A lost one can be shut out of all of them. */
export function openDeviceApprovals(boards: PersonBoards): void {
  openSheet(boards.document, {
    id: 'own-devices',
    label: 'devices-heading',
    life: boards,
    view: (sheet) => devicesIn(sheet, boards),
  });
}

function devicesIn(sheet: Sheet, boards: PersonBoards): () => preact.VNode {
  const { person, database, device: ownDevice, clock } = boards;
  let devices: readonly ApprovedDevice[] = [];
  let labels: BoardList['labels'] = [];
  // Null shows the list; a device shows the question whether to revoke it.
  let asked: ApprovedDevice | null = null;
  let status: string = TEXTS.reading;
  let isBusy = false;

  // Uses the labels known at that moment, so it has to run again once `labels` has changed.
  async function list(): Promise<void> {
    devices = await listApprovedDevices(database, person.pubkey, labels);
    sheet.redraw();
  }

  /** What the person calls their devices stands in their saved list, for which the signer may be asked. */
  async function begin(): Promise<void> {
    // The first listing needs nothing from the signer, so devices appear at once, without the
    // names from the saved list. They also stay visible if reading that list fails.
    await list();
    say('');
    const saved = await runAttempt(sheet, (attempt) => boards.saved.read(attempt));
    // An attempt that ended without a result leaves the devices as first listed.
    if (!saved) return;
    labels = saved.boards.labels;
    await list();
  }

  function say(text: string): void {
    status = text;
    sheet.redraw();
  }

  // Work gives back the text to show at its end. A call while other work is running is ignored,
  // and `isBusy` also disables the buttons. The list is read after the work, so that a device just
  // revoked shows as such.
  async function run(work: () => Promise<string>): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    sheet.redraw();
    try {
      say(await sheet.stayOpenFor(work()));
      await list();
    } catch (error) {
      console.warn('boards: a device is as it was:', error);
      say(NOT_COMPLETED);
    }
    isBusy = false;
    sheet.redraw();
  }

  async function renew(): Promise<string> {
    await renewApproval(boards);
    return TEXTS.renewed;
  }

  // Revokes first, then watches for a limited time whether the boards pass the change on. Running
  // out of time is no failure: the text then says how many boards are still waiting.
  async function revoke({ credential }: ApprovedDevice): Promise<string> {
    await runAttempt(person, (attempt) => revokePersonDevice(attempt, { database, person, clock }, credential));
    // Reached only when the revocation did not throw, so a failure leaves the question open with
    // its message. From here the list is shown while the boards are being told.
    asked = null;
    say(TEXTS.sending);
    const untold = () => listUntoldBoards(database, { person: person.pubkey, device: ownDevice });
    let waiting = await untold();
    // the window that serves a board tells it
    for (const boardId of waiting) boards.open.open(boardId).served?.wake();
    const latest = clock.steadyMs() + LONGEST_WAIT_MS;
    // Ends when no board is waiting, when the time is up, or when these boards are no longer the
    // current ones. If 3 boards wait at first and 1 still does at the last look, the text speaks
    // of 1 board.
    while (waiting.length > 0 && clock.steadyMs() < latest && boards.current()) {
      await pause(clock, LOOK_MS);
      waiting = await untold();
    }
    return waiting.length > 0 ? waitingText(waiting.length) : TEXTS.sent;
  }

  function ask(device: ApprovedDevice | null): void {
    // Kept because it decides below where the focus goes, and `asked` is about to change.
    const before = asked;
    asked = device;
    // Has to come before the search for an element: this redraws, and the button to focus belongs
    // to the page that is only now shown.
    say('');
    // On the way back the focus returns to the Revoke button of the device that was asked about.
    // On the way in it goes to the first of the sheet's buttons.
    const focus = before ? `#revoke-${before.device}` : '.sheet-buttons button';
    sheet.dialog.querySelector<HTMLElement>(focus)?.focus();
  }

  begin().catch((error) => {
    // A failure after the sheet has gone concerns nobody any more.
    if (!sheet.current()) return;
    console.warn('boards: not all devices are known:', error);
    // If the first listing worked, only the names are lacking, so the devices stay and just a
    // warning is logged.
    if (devices.length === 0) say(TEXTS.unreadable);
  });

  return () =>
    asked ? (
      <SheetPage
        id="devices-heading"
        title={`Revoke ${asked.label}?`}
        back={isBusy ? undefined : () => ask(null)}
        buttons={
          <>
            <button type="button" disabled={isBusy} onClick={() => ask(null)}>
              Keep device
            </button>
            <button
              class="danger primary"
              type="button"
              disabled={isBusy}
              onClick={() => void run(() => revoke(asked as ApprovedDevice))}
            >
              Revoke device
            </button>
          </>
        }
      >
        <p>Its copies already saved stay there. Your boards will change their keys when the keeper next opens them.</p>
        <p role="status">{status}</p>
      </SheetPage>
    ) : (
      <SheetPage id="devices-heading" title="Your devices" close={sheet.close}>
        <ul class="rows">
          {devices.map((device) => (
            <Device
              key={device.device}
              device={device}
              isRenewable={Number(tagValue(device.credential, 'expiration')) - nowSeconds(clock) <= RENEWABLE_SECONDS}
              isBusy={isBusy}
              renew={() => void run(renew)}
              revoke={() => ask(device)}
            />
          ))}
        </ul>
        {devices.length === 1 && <p class="hint">{TEXTS.others}</p>}
        <p class="hint" role="status">
          {status}
        </p>
      </SheetPage>
    );
}

type DeviceProps = {
  readonly device: ApprovedDevice;
  /**
   * Worked out for every row, but it makes a difference only on the row of this device.
   */
  readonly isRenewable: boolean;
  readonly isBusy: boolean;
  renew(): void;
  revoke(): void;
};

/**
 * This device can be renewed here but not revoked; another device can be revoked unless it already
 * is. The second line drops empty parts, so another device in good standing shows its short key
 * alone.
 */
const Device = ({ device: { device, label, isThis, isRevoked }, isRenewable, isBusy, renew, revoke }: DeviceProps) => (
  <li class="row">
    <span class="row-icon">
      <Icon name="devices" />
    </span>
    <span class="row-title" dir="auto">
      {label}
    </span>
    <span class="row-line">
      {[shortKey(device), isRevoked ? 'Revoked' : isThis && !isRenewable && 'Device approval is current']
        .filter(Boolean)
        .join(' · ')}
    </span>
    {isThis && isRenewable && (
      <button class="row-end" type="button" disabled={isBusy} onClick={renew}>
        Renew device approval
      </button>
    )}
    {!isThis && !isRevoked && (
      <button
        id={`revoke-${device}`}
        class="row-end"
        type="button"
        aria-label={`Revoke ${label}`}
        disabled={isBusy}
        onClick={revoke}
      >
        Revoke
      </button>
    )}
  </li>
);
