import { openSheet } from '../../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../../lib/ui/sheet-page.tsx';
import { Meeting } from './meeting.tsx';
import type { ArrivedMeeting } from './weekly-link.ts';

/** Shows when the host's weekly meeting is, and leads to its room. */
export const openMeetingSheet = (
  document: Document,
  meeting: ArrivedMeeting,
  nowMs: number,
  join: (fragment: string) => void,
) =>
  openSheet(document, {
    id: 'weeklyMeeting',
    label: 'weeklyMeetingTitle',
    focus: '#weeklyJoin',
    view: ({ close }) => (
      <SheetPage
        id="weeklyMeetingTitle"
        title="Weekly meeting"
        close={() => close()}
        buttons={
          <button
            id="weeklyJoin"
            class="primary"
            type="button"
            onClick={() => {
              close({ returnFocus: false });
              join(meeting.invite);
            }}
          >
            Join the room
          </button>
        }
      >
        <Meeting meeting={meeting} nowMs={nowMs} />
      </SheetPage>
    ),
  });
