import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { wipe } from '../../../../../lib/crypto/bytes.ts';
import { outerLink } from '../../../../../lib/links/own-links.ts';
import { messageOf } from '../../../../../lib/message-of.ts';
import { MAX_DISPLAY_NAME_LENGTH, sanitiseDisplayName } from '../../../../../lib/room/names.ts';
import { copyLink } from '../../../../../lib/ui/copy-link.ts';
import type { OpenRoom } from '../../../open/open-room.ts';
import { keeperKey } from '../../link/keeper-key.ts';
import { Meeting } from './meeting.tsx';
import { type WeeklyMeeting, weeklyLink } from './weekly-link.ts';
import { ownZone, shownAt } from './zone-time.ts';

/** Gives the key that signs for the room's meetings, to be wiped. Null where this device can't hold any. */
export function meetingKey({ access, transport, person, session }: OpenRoom): Uint8Array | null {
  const isLasting = access && !transport.ownRelay && !access.endsAt && !access.policy?.members && !access.isLinkOver;
  return isLasting && (access.invitation || access.node)
    ? keeperKey(person.records, session.participant, access)
    : null;
}

type Scheduled = { readonly url: string; readonly meeting: WeeklyMeeting };
type WeeklyEditorProps = { readonly room: OpenRoom; readonly link: string };

/** Makes a link that stands for the room and for a time each week. Another link of the room begins it anew: draw it with a key. */
export function WeeklyEditor({ room, link }: WeeklyEditorProps) {
  const { clock, webOrigin } = room.page;
  const [status, say] = useState('');
  const [scheduled, schedule] = useState<Scheduled | null>(null);
  const [isOpen, open] = useState(false);

  function create(event: SubmitEvent): void {
    event.preventDefault();
    const fields = new FormData(event.currentTarget as HTMLFormElement);
    const field = (name: string) => String(fields.get(name) ?? '');
    const meeting = {
      title: sanitiseDisplayName(field('title')) ?? '',
      first: field('first'),
      zone: field('zone'),
      minutes: field('minutes') ? Number(field('minutes')) : Number.NaN,
    };
    const key = meetingKey(room);
    if (!key) return;
    try {
      schedule({ url: outerLink(weeklyLink(link, meeting, key), webOrigin), meeting });
      say('Weekly link ready.');
    } catch (error) {
      say(messageOf(error));
    } finally {
      wipe(key);
    }
  }

  function edited(): void {
    schedule(null);
    say('');
  }

  return (
    <details id="weeklyEditor" class="weekly-editor" onToggle={({ currentTarget }) => open(currentTarget.open)}>
      <summary>Schedule a weekly meeting</summary>
      {isOpen && <Form title={room.title} nowMs={clock.nowMs()} onSubmit={create} onInput={edited} />}
      {scheduled && <Result {...scheduled} nowMs={clock.nowMs()} say={say} />}
      <p id="weeklyStatus" class="hint" role="status">
        {status}
      </p>
    </details>
  );
}

type FormProps = {
  readonly title: string;
  readonly nowMs: number;
  onSubmit(event: SubmitEvent): void;
  onInput(): void;
};

function Form({ title, nowMs, onSubmit, onInput }: FormProps) {
  const own = ownZone();
  const today = new Date(shownAt(nowMs, own)).toISOString().slice(0, 'yyyy-mm-dd'.length);
  // the engine's list lacks this one
  const zones = new Set([...Intl.supportedValuesOf('timeZone'), 'UTC', own]);
  return (
    <form id="weeklyForm" noValidate onSubmit={onSubmit} onInput={onInput}>
      <div class="field">
        <label for="weeklyTitle">Meeting name</label>
        <input
          id="weeklyTitle"
          name="title"
          maxLength={MAX_DISPLAY_NAME_LENGTH}
          defaultValue={title || 'Weekly meeting'}
          dir="auto"
        />
      </div>
      <div class="field">
        <label for="weeklyFirst">First meeting</label>
        <input id="weeklyFirst" name="first" type="datetime-local" defaultValue={`${today}T20:00`} />
      </div>
      <div class="field">
        <label for="weeklyZone">Host time zone</label>
        <select id="weeklyZone" name="zone">
          {[...zones].map((zone) => (
            <option key={zone} selected={zone === own}>
              {zone}
            </option>
          ))}
        </select>
      </div>
      <div class="field">
        <label for="weeklyMinutes">Duration in minutes</label>
        <input id="weeklyMinutes" name="minutes" type="number" min={1} max={1440} defaultValue="60" />
      </div>
      <button type="submit">Create weekly link</button>
    </form>
  );
}

type ResultProps = Scheduled & { readonly nowMs: number; say(text: string): void };

function Result({ url, meeting, nowMs, say }: ResultProps) {
  const field = useRef<HTMLInputElement>(null);
  const [isShown, show] = useState(false);
  // it comes below a long form
  useLayoutEffect(() => field.current?.parentElement?.scrollIntoView({ block: 'nearest' }), []);
  const copy = async () => {
    const isCopied = field.current && (await copyLink(field.current));
    say(isCopied ? 'Weekly link copied.' : 'Select the weekly link and copy it.');
  };
  return (
    <div id="weeklyResult" class="field">
      <label for="weeklyUrl">Weekly invitation</label>
      <input id="weeklyUrl" ref={field} value={url} readOnly onFocus={(event) => event.currentTarget.select()} />
      <div class="button-pair">
        <button id="weeklyCopy" type="button" onClick={copy}>
          Copy weekly link
        </button>
        <button id="weeklyPreview" type="button" aria-expanded={isShown} onClick={() => show(!isShown)}>
          View meeting
        </button>
      </div>
      {isShown && <Meeting meeting={meeting} nowMs={nowMs} />}
      <p class="hint">
        Keep this link for the series. If you change the time or replace the room invitation, share a new weekly link.
      </p>
    </div>
  );
}
