import { useRef, useState } from 'preact/hooks';
import { messageOf } from '../../../../lib/message-of.ts';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import type { Sheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { npubOf } from '../../account/short-npub.ts';
import type { PersonLabel } from '../../conversation/log/person-label.ts';
import type { ProjectView } from '../directory/project-view.ts';

type ReviewProjectProps = {
  readonly sheet: Sheet;
  readonly account: string;
  readonly project: ProjectView;
  readonly nameOf: PersonLabel;
  /** Rejects with the sentence to show. */
  join(request: string): Promise<unknown>;
};

/** What somebody sees before they join. */
export function ReviewProject({ sheet, account, project, nameOf, join }: ReviewProjectProps) {
  const [problem, setProblem] = useState('');
  const [isBusy, setBusy] = useState(false);
  const request = useRef(crypto.randomUUID());
  const { owner, definition } = project;

  async function submit(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    if (isBusy) return;
    setBusy(true);
    setProblem('');
    try {
      await sheet.stayOpenFor(join(request.current));
      sheet.close();
    } catch (error) {
      setProblem(messageOf(error) || 'Project could not be saved.');
      setBusy(false);
    }
  }

  return (
    <form class="project-form" onSubmit={(event) => void submit(event)}>
      <SheetPage
        id="projectTitle"
        title={`Join ${definition?.name}`}
        buttons={
          <>
            <button type="button" disabled={isBusy} onClick={() => sheet.close()}>
              Cancel
            </button>
            <button id="projectSave" class="primary" type="submit" disabled={isBusy}>
              Join project
            </button>
          </>
        }
      >
        <p title={npubOf(owner)}>
          {nameOf(owner)} keeps this project. These people and agents receive the project directory and selected room
          invitations.
        </p>
        <section>
          <h3>People</h3>
          {definition?.members.map(({ pubkey, kind }) => (
            <Shown
              key={pubkey}
              id={pubkey}
              title={npubOf(pubkey)}
              name={`${pubkey === account ? 'You' : nameOf(pubkey)}${kind === 'agent' ? ' · Agent' : ''}`}
            />
          ))}
        </section>
        <section>
          <h3>Rooms</h3>
          {definition?.rooms.map(({ room, name }) => (
            <Shown key={room} id={room} name={name} />
          ))}
        </section>
        <p class="hint">Joining does not start agents or share your other projects.</p>
        <p class="problem" role="alert">
          {problem}
        </p>
      </SheetPage>
    </form>
  );
}

const Shown = ({ id, name, title }: { readonly id: string; readonly name: string; readonly title?: string }) => (
  <span class="pill" title={title}>
    <RoomAvatar roomId={id} title={name} />
    <span dir="auto">{name}</span>
  </span>
);
