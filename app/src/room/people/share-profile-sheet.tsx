/*
 * Offers a sheet with the person's signed profile as editable JSON and shares it with the room
 * once they confirm. `openShareProfile` finds the event to start from and owns the sharing;
 * `ShareProfile` holds the form and shows what went wrong. A submitted text is first kept as the
 * person's profile, then read back and handed to the session, and the sheet closes only if none of
 * this throws.
 */
import { useRef, useState } from 'preact/hooks';
import { messageOf } from '../../../../lib/message-of.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { openSheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { ActingPerson } from '../../account/acting-person.ts';
import type { OpenRoom } from '../../open/open-room.ts';

/**
 * In UTF-16 units, as `maxLength` counts them. It limits what is typed or pasted, not the event
 * that the field starts with.
 */
const LONGEST_EVENT = 8192;

/** Lets a person choose which signed profile of theirs the members of the room receive. */
export async function openShareProfile(
  room: OpenRoom,
  people: Pick<ActingPerson, 'profileFor' | 'keepProfile'>,
): Promise<void> {
  const { session, page, say } = room;
  const { participant } = session;
  // What the room already has comes first; the person's own store is asked only if there is
  // nothing.
  const known = session.profileOf(participant) ?? (await people.profileFor(participant));
  // The wait may have outlasted the room, and a sheet must not open over another one.
  if (!room.current()) return;

  /** Throws the sentence to show. */
  async function share(text: string): Promise<void> {
    // Text that cannot be parsed or kept throws here, before anything reaches the room.
    people.keepProfile(participant, parseJson(text));
    // Reads the profile back, so the room gets what was kept, along with anything that
    // `profileFor` adds, rather than the raw text.
    const profile = await people.profileFor(participant);
    if (!profile || !room.current()) return;
    session.shareProfile(profile);
    say({ kind: 'done', text: 'Profile shared with this room.' });
  }

  openSheet(page.window.document, {
    id: 'shareProfile',
    label: 'shareProfileTitle',
    life: room,
    view: ({ close }) => <ShareProfile event={known?.event ?? null} share={share} close={close} />,
  });
}

type ShareProfileProps = { readonly event: NostrEvent | null; share(text: string): Promise<void>; close(): void };

function ShareProfile({ event, share, close }: ShareProfileProps) {
  // The textarea keeps its own text and is read through this ref on submit, so showing a problem
  // does not disturb what was typed.
  const field = useRef<HTMLTextAreaElement>(null);
  const [problem, setProblem] = useState('');
  const submit = async (submitted: SubmitEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    submitted.preventDefault();
    try {
      await share(field.current?.value ?? '');
      close();
    } catch (error) {
      setProblem(messageOf(error));
      // The sheet stays open with its text, and the focus returns to where the mistake can be
      // corrected.
      field.current?.focus();
    }
  };
  return (
    <form noValidate onSubmit={submit}>
      <SheetPage
        id="shareProfileTitle"
        title="Share your Nostr profile?"
        buttons={
          <>
            <button type="button" onClick={close}>
              Cancel
            </button>
            <button class="primary" type="submit">
              Share profile
            </button>
          </>
        }
      >
        <p>Members of this room will receive this signed profile. You can paste your own signed kind 0 here.</p>
        <div class="field">
          <label for="profileEvent">Signed kind 0 event (JSON)</label>
          <textarea
            id="profileEvent"
            ref={field}
            rows={5}
            maxLength={LONGEST_EVENT}
            spellcheck={false}
            aria-invalid={problem !== ''}
            aria-describedby="profileEventStatus"
            defaultValue={event ? JSON.stringify(event) : ''}
          />
          <p id="profileEventStatus" class="error" role="status">
            {problem}
          </p>
        </div>
      </SheetPage>
    </form>
  );
}
