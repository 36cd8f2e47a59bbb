/*
 * Renders the work of a signed-in person across rooms, or a sign-in prompt when `rooms` is null.
 * The chosen project first narrows the rooms, and the counts, the status line and both bodies are
 * worked out from that narrowed list, so they agree with each other. One body lists what waits for
 * the person, the other sorts tasks into columns. Nothing is stored here: the tab and the project
 * come in as props, and each click goes back out through a callback.
 */
import type { Assignment } from '../../../../lib/assignments/transitions.ts';
import { messageKey } from '../../../../lib/chat/message.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import type { ProjectInList } from '../../rooms/list/project-filter.ts';
import { Sprig } from '../../shell/sprig.tsx';
import { COLUMNS, columnOf, DECISION_WORDS, isActive, workspaceDecision } from './decisions.ts';
import type { PlaceInRoom, WorkInRoom } from './work-in-rooms.ts';

/**
 * The caller owns the tab and the project. A click on either calls back, and the panel looks
 * different once new props arrive.
 */
export type WorkPanelProps = {
  /** Null for a person who is not signed in. */
  readonly rooms: readonly WorkInRoom[] | null;
  /**
   * True for the columns of tasks, false for the list of what waits for the person.
   */
  readonly isAll: boolean;
  /**
   * With an empty list the project choice is not rendered, but `project` still filters the rooms.
   */
  readonly projects: readonly ProjectInList[];
  /** The `key` of the chosen project, "*" for all rooms, or empty for rooms in no project. */
  readonly project: string;
  /**
   * Without an open room the "Current room tasks" button has nothing to lead to and is left out.
   */
  readonly hasOpenRoom: boolean;
  showAll(isAll: boolean): void;
  chooseProject(key: string): void;
  /** Opens the room at a task or a message, or where the person has stopped reading. */
  openRoom(roomId: string, place?: PlaceInRoom): void;
  openTasks(): void;
  openOwnBoards(): void;
  signIn(): void;
};

/**
 * Takes the place of the status line for a guest, under the same element id.
 */
const SIGN_IN = 'Sign in with Nostr to see your projects and work across conversations.';
const COVERAGE = 'Showing recent activity and saved tasks. Older or missing updates may appear when you open a room.';
/**
 * Serves both tabs, so it speaks of items and not of tasks or mentions.
 */
const NOTHING = 'No matching items in the recent activity loaded here. Open a room to check older work.';

/** The tasks and mentions in all rooms of a person. */
export function WorkPanel(props: WorkPanelProps) {
  // `rooms` keeps its null here, because null (a guest) and an empty list (signed in, no rooms)
  // lead to different markup below.
  const { rooms, isAll, projects, project, showAll, chooseProject, openRoom } = props;
  // A guest's null becomes an empty list, so every count below is zero and neither body is
  // rendered.
  const shown = (rooms ?? []).filter(({ roomId }) => isIn(project, projects, roomId));
  // A room has a `reason` when it has to be opened. It can be listed here and also have rows or
  // cards in the body.
  const toOpen = shown.filter(({ reason }) => reason !== null);
  // Leaves out tasks for which `columnOf` gives no column, since `Columns` has no place for them
  // either.
  const tasks = shown.flatMap(({ assignments }) => assignments.filter(columnOf));
  // This has to match the rows of `Waiting`: one for each decision and one for each mention. A
  // room with 2 decisions and 3 mentions adds 5. If the two drift apart, the status line is wrong
  // or an empty list takes the place of the hint.
  const waiting = shown.reduce((total, room) => total + decisionsIn(room).length + room.mentions.length, 0);
  // Counts just the rooms of the chosen project, so rooms that are loading elsewhere don't show in
  // the status line.
  const loading = shown.filter(({ isLoading }) => isLoading).length;
  // Looks at all tasks with a column, while the status line counts the active ones. With 3 tasks
  // of which none is active, the line says "0 active tasks." and the columns still show.
  const isEmpty = (isAll ? tasks.length : waiting) === 0;
  // Each button stands for one value of `isAll` and is pressed when that is the current one, so
  // exactly one of the two is pressed.
  const tab = (id: string, label: string, isForAll: boolean) => (
    <button id={id} type="button" aria-pressed={isAll === isForAll} onClick={() => showAll(isForAll)}>
      {label}
    </button>
  );
  return (
    <div id="workspaceWorkPanel" class="work">
      <header class="work-head">
        <h1 id="workspaceWorkTitle">Boards</h1>
        {rooms && (
          <fieldset class="segments" aria-label="Boards">
            {tab('workspaceInboxTab', 'Needs you', false)}
            {tab('workspaceWorkTab', 'All', true)}
          </fieldset>
        )}
        {/* a guest has no list of all tasks to choose */}
        {(isAll || !rooms) && props.hasOpenRoom && (
          <button type="button" onClick={props.openTasks}>
            Current room tasks
          </button>
        )}
        <button
          id="workspaceBoardsOpen"
          class={rooms && isEmpty ? 'primary' : undefined}
          type="button"
          onClick={props.openOwnBoards}
        >
          Your own boards
        </button>
      </header>
      {rooms ? (
        <div class="work-line">
          <p id="workspaceWorkStatus" class="hint" role="status">
            {statusLine(isAll ? tasks.filter(isActive).length : waiting, isAll, loading, toOpen.length)}
          </p>
          {projects.length > 0 && <ProjectChoice projects={projects} project={project} choose={chooseProject} />}
        </div>
      ) : (
        <div class="empty">
          <Sprig />
          <p id="workspaceWorkStatus" role="status">
            {SIGN_IN}
          </p>
          <button id="workspaceWorkSignIn" class="primary" type="button" onClick={props.signIn}>
            Sign in with Nostr
          </button>
        </div>
      )}
      {!isEmpty &&
        (isAll ? <Columns rooms={shown} openRoom={openRoom} /> : <Waiting rooms={shown} openRoom={openRoom} />)}
      {rooms && isEmpty && (
        <div class="empty">
          <Sprig />
          <p>{NOTHING}</p>
        </div>
      )}
      {toOpen.length > 0 && (
        <details class="rows">
          <summary class="row">Check activity in {counted(toOpen.length, 'room', 'rooms')}</summary>
          {toOpen.map(({ roomId, title, reason }) => (
            <button key={roomId} class="row" type="button" onClick={() => openRoom(roomId)}>
              <RoomAvatar roomId={roomId} title={title} />
              <span class="row-title" dir="auto">
                {title}
              </span>
              <span class="row-line">{reason}</span>
            </button>
          ))}
        </details>
      )}
      {rooms && (
        <p id="workspaceWorkCoverage" class="hint">
          {COVERAGE}
        </p>
      )}
    </div>
  );
}

/**
 * Picks its types from the panel's props, so a change to the form of a project key reaches both.
 */
type ProjectChoiceProps = Pick<WorkPanelProps, 'projects' | 'project'> & { choose(key: string): void };

/**
 * The two fixed options carry the values "*" and "", which `isIn` treats before it compares any
 * project key. The select is controlled: it shows `project`, whatever was clicked last.
 */
const ProjectChoice = ({ projects, project, choose }: ProjectChoiceProps) => (
  <select
    id="workspaceWorkProject"
    aria-label="Project"
    value={project}
    onChange={({ currentTarget }) => choose(currentTarget.value)}
  >
    <option value="*">All projects</option>
    {projects.map(({ key, name }) => (
      <option key={key} value={key}>
        {name}
      </option>
    ))}
    <option value="">No project</option>
  </select>
);

/**
 * Both bodies get rooms that the project filter has already passed.
 */
type RoomsProps = { readonly rooms: readonly WorkInRoom[] } & Pick<WorkPanelProps, 'openRoom'>;

/** The decisions and messages that wait for the person, a row for each. */
const Waiting = ({ rooms, openRoom }: RoomsProps) => (
  <ul id="workspaceWorkCards" class="rows">
    {rooms.flatMap((room) => [
      ...decisionsIn(room).map((assignment) => {
        // The words of a row depend on who owns the task and whether it is stuck on a question.
        const { id, status, objective, question, owner } = assignment;
        // A blocked task without a question is treated like any other decision, as there is no
        // question to put in the heading.
        const isQuestion = status === 'blocked' && question !== undefined;
        // When the question is the heading, the objective moves to the second line. Otherwise the
        // heading is the objective, and the second line says what is to be decided if the person
        // owns the task. For someone else's task it gives the owner's name instead.
        const about = isQuestion ? objective : owner === room.me ? workspaceDecision(assignment, room.me) : null;
        return (
          <WaitingRow
            key={id}
            room={room}
            heading={isQuestion ? question : objective}
            line={[owner === room.me ? null : room.nameOf(owner), about, room.title]}
            word={DECISION_WORDS[status]}
            open={() => openRoom(room.roomId, { taskId: id })}
          />
        );
      }),
      ...room.mentions.map(({ message, text, reason }) => (
        <WaitingRow
          key={messageKey(message)}
          room={room}
          heading={text}
          line={[room.nameOf(message.participant), room.title]}
          word={reason}
          open={() => openRoom(room.roomId, { message })}
        />
      )),
    ])}
  </ul>
);

/**
 * What decisions and mentions have in common once their words are chosen, so that both kinds of
 * row look and open alike.
 */
type WaitingRowProps = {
  readonly room: WorkInRoom;
  readonly heading: string;
  /**
   * Parts of the second line in order. Null or empty parts drop out before the rest are joined:
   * `[null, 'Approve', 'Garden']` becomes "Approve · Garden".
   */
  readonly line: readonly (string | null)[];
  readonly word: string;
  open(): void;
};

/**
 * The whole row is one button, so the badge and the chevron inside it are not separate targets.
 */
const WaitingRow = ({ room: { roomId, title }, heading, line, word, open }: WaitingRowProps) => (
  <li>
    <button class="row" type="button" onClick={open}>
      <RoomAvatar roomId={roomId} title={title} />
      <span class="row-title" dir="auto">
        {heading}
      </span>
      <span class="row-line" dir="auto">
        {line.filter(Boolean).join(' · ')}
      </span>
      <span class="row-end">
        <span class="badge quiet">{word}</span>
        <Icon name="chevron" />
      </span>
    </button>
  </li>
);

/**
 * Sorts the tasks of all rooms into the columns, in the order of `COLUMNS`. A column without tasks
 * still appears, with a count of 0.
 */
const Columns = ({ rooms, openRoom }: RoomsProps) => {
  // Keeps each task beside its room, because a card needs the room's `me`, `nameOf`, title and id
  // after the tasks of all rooms are mixed.
  const all = rooms.flatMap((room) => room.assignments.map((assignment) => ({ room, assignment })));
  return (
    <div id="workspaceWorkCards" class="work-columns">
      {COLUMNS.map((column) => {
        // Cards keep the order of the rooms, and within a room the order of its tasks.
        const cards = all.filter(({ assignment }) => columnOf(assignment) === column);
        return (
          <section key={column} aria-label={column}>
            <h2>
              {column} <span class="hint">{cards.length}</span>
            </h2>
            {cards.map(({ room, assignment }) => (
              <button
                key={assignment.id}
                class="task"
                type="button"
                onClick={() => openRoom(room.roomId, { taskId: assignment.id })}
              >
                <strong dir="auto">{assignment.objective}</strong>
                <span dir="auto">{workspaceDecision(assignment, room.me) ?? assignment.next}</span>
                <span class="hint" dir="auto">
                  {room.nameOf(assignment.owner)} · {room.title}
                </span>
              </button>
            ))}
          </section>
        );
      })}
    </div>
  );
};

/**
 * The one test of whether a task waits for the person, shared by the count and the list. It
 * compares with null, so an empty text would still count as a decision.
 */
const decisionsIn = ({ assignments, me }: WorkInRoom): readonly Assignment[] =>
  assignments.filter((assignment) => workspaceDecision(assignment, me) !== null);

/**
 * A room can be in several projects and then shows under each of them. A key that no project has
 * matches no room.
 */
function isIn(project: string, projects: readonly ProjectInList[], roomId: string): boolean {
  if (project === '*') return true;
  // Worked out before the empty key is looked at, since "no project" means that this list is
  // empty.
  const own = projects.filter(({ rooms }) => rooms.has(roomId));
  return project === '' ? own.length === 0 : own.some(({ key }) => key === project);
}

/**
 * Just 1 takes the singular: 0 gives "0 rooms" and 1 gives "1 room". The words may include a verb,
 * so that it agrees with the number too.
 */
const counted = (count: number, one: string, many: string): string => `${count} ${count === 1 ? one : many}`;

/**
 * Sentences with a count of zero are left out, except the first. `statusLine(2, false, 1, 0)`
 * gives "2 items need attention. 1 room is loading or has missing task history."
 */
const statusLine = (count: number, isAll: boolean, loading: number, toOpen: number): string =>
  [
    isAll
      ? `${counted(count, 'active task', 'active tasks')}.`
      : `${counted(count, 'item needs attention', 'items need attention')}.`,
    loading > 0 && `${counted(loading, 'room is loading or has', 'rooms are loading or have')} missing task history.`,
    toOpen > 0 && `${counted(toOpen, 'room needs', 'rooms need')} opening.`,
  ]
    .filter(Boolean)
    .join(' ');
