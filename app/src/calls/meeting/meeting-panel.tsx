/*
 * Shows a side sheet that switches meeting mode and moves people between speakers and audience.
 * The panel keeps no state of its own: a click goes to the meeting's host, and a change in the
 * meeting or session redraws the sheet from their current values. People with a raised hand are
 * listed first.
 */
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { labelsInRoom } from '../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomMeeting } from './room-meeting.ts';

/** Lets whoever made the room say who speaks on its calls. */
export function openMeetingPanel(room: OpenRoom, meeting: RoomMeeting): void {
  const { session, page } = room;
  openSheet(page.window.document, {
    id: 'meetingPanel',
    label: 'meetingPanelTitle',
    life: room,
    atSide: true,
    view(sheet) {
      // Both subscriptions end with the sheet, so a closed panel is not redrawn.
      sheet.onClose(meeting.onChange(sheet.redraw));
      sheet.onClose(session.onChange(sheet.redraw));
      return () => <MeetingPanel session={session} meeting={meeting} close={sheet.close} />;
    },
  });
}

type MeetingPanelProps = { readonly meeting: RoomMeeting; close(): void } & Pick<OpenRoom, 'session'>;

function MeetingPanel({ session, meeting, close }: MeetingPanelProps) {
  // `host` is null for members who do not keep the room, and then the buttons do nothing.
  const { hands, host, isOn, isSpeaker } = meeting;
  const here = session.participants();
  const label = labelsInRoom(session);
  // Without a raised hand the wait is infinite, which sorts a person behind those who asked: hands
  // raised at 100 and 160 give -60, so the first stays ahead.
  const waiting = (participant: string) => hands.get(participant) ?? Number.POSITIVE_INFINITY;
  // Two people without a hand give Infinity minus Infinity, which is NaN; the `|| 0` makes them
  // equal, and the stable sort keeps them in the session's order.
  const others = here.filter(({ participant }) => participant !== session.participant);
  // whoever asked first comes first
  const people = others.toSorted((a, b) => Math.sign(waiting(a.participant) - waiting(b.participant)) || 0);
  return (
    <SheetPage id="meetingPanelTitle" title="Run as a meeting" close={close}>
      <button id="meetingModeToggle" type="button" onClick={() => host?.setOn(!isOn)}>
        {isOn ? 'End meeting mode' : 'Start meeting mode'}
      </button>
      <ul id="meetingPeople" class="meeting-people">
        {people.map(({ participant, agent }) => {
          // Decides the hint as well as the button, which asks for the opposite of this value.
          const speaks = isSpeaker(participant);
          return (
            <li key={participant}>
              <span dir="auto">
                {label(participant)}
                {agent && ' (agent)'}
              </span>
              {!speaks && hands.has(participant) && <span class="hint">hand raised</span>}
              <button type="button" onClick={() => host?.setSpeaker(participant, !speaks)}>
                {speaks ? 'Move to audience' : 'Make speaker'}
              </button>
            </li>
          );
        })}
      </ul>
    </SheetPage>
  );
}
