/*
 * Opens a sheet with a live row for each microphone on the call. A timer redraws it, and each
 * drawing gathers the rows again from the session and the measured sound, so no state is kept
 * here. The sheet closes itself once the session has no current call.
 */
import { every } from '../../../../lib/flow/clock.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { labelsInRoom } from '../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { rulesOfCalls } from '../call-rules.ts';
import type { FollowedSpeaking } from './create-speaking.ts';
import { type MicrophoneRow, microphoneRows } from './microphone-rows.ts';

/**
 * Twenty drawings a second, so that the traces and bars seem to move.
 */
const REDRAW_MS = 50;

/** Shows what comes from each microphone on the call, until this device leaves it. */
export function openMicrophones(room: OpenRoom, { soundOf }: Pick<FollowedSpeaking, 'soundOf'>): void {
  const { page, session } = room;
  const { meeting } = rulesOfCalls.of(room);
  openSheet(page.window.document, {
    id: 'callMicrophones',
    label: 'callMicrophonesTitle',
    life: room,
    atSide: true,
    focus: '.sheet-head button',
    view(sheet) {
      // The timer is tied to the sheet, so closing it by any means also stops the redrawing.
      sheet.onClose(
        every(page.clock, REDRAW_MS, () => {
          // The end of the call is noticed here at the next tick, not through a listener.
          if (session.calls.current) sheet.redraw();
          else sheet.close();
        }),
      );
      return () => (
        <SheetPage id="callMicrophonesTitle" title="Participant microphones" close={() => sheet.close()}>
          <ul class="microphones">
            {microphoneRows(
              session.participants(),
              labelsInRoom(session),
              session.calls.current?.id ?? '',
              soundOf,
              meeting.maySpeak,
            ).map((row) => (
              <Microphone key={row.participant} {...row} />
            ))}
          </ul>
        </SheetPage>
      );
    },
  });
}

/**
 * The view box matches the 128 by 24 units in which the trace is written, and is stretched to
 * whatever size the row gives it.
 */
const Microphone = ({ participant, label, isSelf, state, level, trace }: MicrophoneRow) => (
  <li data-participant={participant} data-speaking={state === 'Speaking'}>
    <span dir="auto" title={isSelf ? 'Microphone input on this device' : label}>
      {label}
    </span>
    <span class="hint">{state}</span>
    <svg viewBox="0 0 128 24" preserveAspectRatio="none" aria-hidden="true">
      <path d={trace} />
    </svg>
    <span class="microphone-level" style={{ width: `${level}%` }} />
  </li>
);
