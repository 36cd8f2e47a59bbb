import type { ComponentChildren } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { messageOf } from '../../../../lib/message-of.ts';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import type { Sheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import { npubOf } from '../../account/short-npub.ts';
import type { PersonLabel } from '../../conversation/log/person-label.ts';
import { looksLikeKey, parsePersonKey } from '../../people/search/person-key.ts';
import type { ProjectView } from '../directory/project-view.ts';
import { mayBeShared } from '../project-rooms.ts';
import type { ProjectDefinition, ProjectMember } from '../records/definition.ts';
import {
  definitionFrom,
  draftOf,
  memberFrom,
  type PersonToAdd,
  type RoomToAdd,
  roomFrom,
  toggle,
} from './project-draft.ts';

type ProjectFormProps = {
  readonly sheet: Sheet;
  readonly account: string;
  /** As others in the project see it. */
  readonly ownName: string | null;
  /** Null for a new one. */
  readonly project: ProjectView | null;
  /** To put into it. */
  readonly offered: RoomToAdd | null;
  readonly people: readonly PersonToAdd[];
  readonly rooms: readonly RoomToAdd[];
  namesAmong(members: readonly ProjectMember[]): PersonLabel;
  /** The same request for the same form. Rejects with the sentence to show. */
  save(definition: ProjectDefinition, request: string): Promise<unknown>;
};

const NO_KEY = 'Enter a Nostr public key beginning npub. Private keys are never needed here.';
const SECRET = /^\s*(nostr:)?(nsec1|ncryptsec1)/i;

/** Who belongs to a project, and its rooms. */
export function ProjectForm({
  sheet,
  account,
  ownName,
  project,
  offered,
  people,
  rooms,
  namesAmong,
  save,
}: ProjectFormProps) {
  const [draft, setDraft] = useState(() =>
    draftOf(project, { pubkey: account, name: ownName, isAgent: false }, offered),
  );
  const [isAdding, setAdding] = useState(false);
  const [problem, setProblem] = useState('');
  const [isBusy, setBusy] = useState(false);
  const request = useRef<string | null>(null);
  const isNew = project === null;

  function change(next: Partial<typeof draft>): void {
    request.current = null;
    setDraft({ ...draft, ...next });
  }

  async function submit(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    if (isBusy) return;
    const { projectName, projectArchived } = event.currentTarget as HTMLFormElement & Fields;
    setBusy(true);
    setProblem('');
    try {
      const definition = definitionFrom(draft, projectName.value, projectArchived?.checked ?? false);
      request.current ??= crypto.randomUUID();
      await sheet.stayOpenFor(save(definition, request.current));
      sheet.close();
    } catch (error) {
      setProblem(messageOf(error) || 'Project could not be saved.');
      setBusy(false);
    }
  }

  function add(field: HTMLInputElement, isAgent: boolean): void {
    const pubkey = looksLikeKey(field.value) ? parsePersonKey(field.value) : null;
    if (pubkey || SECRET.test(field.value)) field.value = '';
    setProblem(pubkey ? '' : NO_KEY);
    if (!pubkey) return;
    change({ members: new Map(draft.members).set(pubkey, memberFrom({ pubkey, name: null, isAgent })) });
    setAdding(false);
  }

  const shown = new Map(people.map((person) => [person.pubkey, memberFrom(person)]));
  const members = [...new Map([...shown, ...draft.members]).values()];
  const nameOf = namesAmong(members);
  const places = new Map(rooms.filter(({ link }) => mayBeShared(link)).map((room) => [room.roomId, roomFrom(room)]));
  const title = isNew
    ? 'Create a shared project'
    : project.conflicted
      ? 'Resolve shared project'
      : 'Edit shared project';
  const forget = () => {
    request.current = null;
  };
  return (
    <form class="project-form" autocomplete="off" onSubmit={(event) => void submit(event)}>
      <SheetPage
        id="projectTitle"
        title={title}
        buttons={
          <>
            <button type="button" disabled={isBusy} onClick={() => sheet.close()}>
              Cancel
            </button>
            <button id="projectSave" class="primary" type="submit" disabled={isBusy}>
              {isNew ? 'Create and share project' : 'Save shared project'}
            </button>
          </>
        }
      >
        <div class="field">
          <label for="projectName">Name</label>
          <input id="projectName" maxLength={64} defaultValue={project?.definition?.name ?? ''} onInput={forget} />
        </div>
        <fieldset disabled={isBusy}>
          <legend>People</legend>
          {members.map((member) => {
            const { pubkey, kind } = member;
            const label = pubkey === account ? 'You' : nameOf(pubkey);
            return (
              <Pill
                key={pubkey}
                id={pubkey}
                name={label}
                title={npubOf(pubkey)}
                isChosen={draft.members.has(pubkey)}
                isFixed={pubkey === account}
                choose={() => change({ members: toggle(draft.members, pubkey, member) })}
              >
                {kind === 'agent' && ' · Agent'}
              </Pill>
            );
          })}
          {!isAdding && (
            <button class="pill" type="button" onClick={() => setAdding(true)}>
              Somebody else…
            </button>
          )}
          {isAdding && <AddPerson add={add} />}
          <p class="hint">A project reaches people who have a Nostr account. Guests in a room hear nothing of it.</p>
        </fieldset>
        <fieldset disabled={isBusy}>
          <legend>Rooms</legend>
          {[...new Map([...places, ...draft.rooms]).values()].map((room) => (
            <Pill
              key={room.room}
              id={room.room}
              name={room.name}
              isChosen={draft.rooms.has(room.room)}
              choose={() => change({ rooms: toggle(draft.rooms, room.room, room) })}
            />
          ))}
          {places.size + draft.rooms.size === 0 && (
            <p class="hint">Rooms with a link that stays open for others can be part of a project.</p>
          )}
        </fieldset>
        {!isNew && (
          <>
            <label class="check">
              <input
                id="projectArchived"
                type="checkbox"
                defaultChecked={project.definition?.archived ?? false}
                onChange={forget}
              />
              Archived
            </label>
            <p class="hint">Whoever you take out keeps what they already received.</p>
          </>
        )}
        <p class="problem" role="alert">
          {problem}
        </p>
      </SheetPage>
    </form>
  );
}

type Fields = { readonly projectName: HTMLInputElement; readonly projectArchived?: HTMLInputElement };

type PillProps = {
  readonly id: string;
  readonly name: string;
  readonly title?: string;
  readonly isChosen: boolean;
  readonly isFixed?: boolean;
  choose(): void;
  readonly children?: ComponentChildren;
};

const Pill = ({ id, name, title, isChosen, isFixed = false, choose, children }: PillProps) => (
  <label class="pill" title={title}>
    <input type="checkbox" checked={isChosen} disabled={isFixed} onChange={choose} />
    <RoomAvatar roomId={id} title={name} />
    <span dir="auto">
      {name}
      {children}
    </span>
  </label>
);

function AddPerson({ add }: { readonly add: (field: HTMLInputElement, isAgent: boolean) => void }) {
  const field = useRef<HTMLInputElement>(null);
  const kind = useRef<HTMLInputElement>(null);
  const submit = () => field.current && add(field.current, kind.current?.checked === true);
  return (
    <div class="field">
      <label for="projectNpub">Their Nostr public key</label>
      <input
        id="projectNpub"
        ref={field}
        placeholder="npub1…"
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.isComposing) return;
          event.preventDefault();
          submit();
        }}
      />
      <label class="check">
        <input ref={kind} type="checkbox" />
        An agent
      </label>
      <button type="button" onClick={submit}>
        Add
      </button>
    </div>
  );
}
