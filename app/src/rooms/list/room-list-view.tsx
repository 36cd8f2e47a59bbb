import { render } from 'preact';
import type { SecondHand } from '../../../../lib/flow/second-hand.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { selfDestructedText } from '../../room/endings/end-texts.ts';
import type { Status } from '../../shell/status-line.ts';
import type { SelfDestructed } from '../../tidy-up/recent-self-destructs.ts';
import { type ProjectChip, type ProjectInList, projectFilterChips } from './project-filter.ts';
import type { RoomGroup } from './room-groups.ts';
import { moveInList } from './room-list-keys.ts';
import { type RoomRow, type RoomSection, roomSections } from './room-list-model.ts';
import { Row, type RowActions } from './room-row.tsx';

export type RoomListActions = RowActions & {
  /** Looks for the account's rooms once more. */
  retry(): void;
  /** Takes away the note that a room destroyed itself, once the person has seen it. */
  dismiss(id: string): void;
};

/** What stands below the rooms. */
export type BesideRooms = {
  readonly sync: Status | null;
  /** How many rooms are missing. */
  readonly lost: number;
  readonly selfDestructed: readonly SelfDestructed[];
  readonly projects: readonly ProjectInList[];
};

export type RoomListView = {
  draw(rooms: readonly RoomRow[], beside: BesideRooms): void;
  /** Moves the focus to the field in which rooms are looked for by name. */
  find(): void;
  /** The next drawing shows that field empty, for the next person at this computer. */
  forgetSearch(): void;
};

export function createRoomListView(element: HTMLElement, seconds: SecondHand, actions: RoomListActions): RoomListView {
  let rooms: readonly RoomRow[] = [];
  let inSight: readonly RoomRow[] = [];
  let beside: BesideRooms = { sync: null, lost: 0, selfDestructed: [], projects: [] };
  /** Each person has a field of their own. */
  let search = { query: '' };
  /** The key of the project whose rooms alone are shown. */
  let chosen: string | null = null;
  /** The groups that the person has folded or unfolded. */
  const folded = new Map<RoomGroup, boolean>();
  let isWaiting = false;
  /** The room whose row has the focus, or had it last. */
  let focused: string | null = null;

  const hasFocus = () => element.querySelector('.roomRow :focus') !== null;
  const find = <T extends HTMLElement>(selector: string) => element.querySelector<T>(selector);

  function redraw(): void {
    // news may move a row to another group, and its menu would close under the pointer
    isWaiting = find('[role="menu"]:popover-open') !== null;
    if (isWaiting) return;
    const { sync, lost, selfDestructed, projects } = beside;
    const chips = projectFilterChips(rooms, projects);
    const project = projects.find(({ key }) => key === chosen);
    const offered = project ? rooms.filter(({ roomId }) => project.rooms.has(roomId)) : rooms;
    const hadFocus = hasFocus();
    const sections = roomSections(offered, { folded, query: search.query, projects });
    const place = inSight.findIndex(({ roomId }) => roomId === focused);
    inSight = sections.flatMap((section) => section.rows);
    const isFocused = ({ roomId }: RoomRow) => roomId === focused;
    // when the focused row is gone, the next one takes the focus
    const next = hadFocus ? inSight[Math.min(place, inSight.length - 1)] : undefined;
    const tabStop = inSight.find(isFocused) ?? next ?? inSight.find(({ shown }) => shown) ?? inSight[0];

    render(
      <>
        {rooms.length === 0 ? (
          <NoRooms isLooking={sync?.kind === 'progress'} />
        ) : (
          <>
            <SearchField key={search} query={search.query} look={look} onKeyDown={leaveSearch} />
            {chips.length > 0 && <ProjectChips chips={chips} chosen={project?.key ?? null} choose={choose} />}
            {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys move between the buttons in it */}
            <div id="roomList" onKeyDown={moveInList} onFocusIn={noteFocus} onToggleCapture={menuToggled}>
              {sections.map((section) => (
                <Section
                  key={section.group}
                  section={section}
                  tabStop={tabStop}
                  seconds={seconds}
                  actions={actions}
                  fold={fold}
                />
              ))}
              {sections.length === 0 && <p class="empty">No chat or room has this name</p>}
            </div>
          </>
        )}
        {selfDestructed.map((each) => (
          <SelfDestructedRow key={each.id} {...each} dismiss={() => actions.dismiss(each.id)} />
        ))}
        {lost > 0 && <LostRooms count={lost} />}
        {sync?.kind === 'problem' && <SyncProblem text={sync.text} retry={actions.retry} />}
      </>,
      element,
    );
    if (hadFocus && !hasFocus()) find('.open[tabindex="0"]')?.focus({ preventScroll: true });
  }

  function noteFocus({ target }: FocusEvent): void {
    const row = (target as HTMLElement).closest<HTMLElement>('.roomRow');
    if (!row?.dataset.room || row.dataset.room === focused) return;
    focused = row.dataset.room;
    redraw();
  }

  function menuToggled(): void {
    if (isWaiting) redraw();
  }

  function fold(group: RoomGroup, isFolded: boolean): void {
    folded.set(group, isFolded);
    redraw();
  }

  function look(name: string): void {
    search.query = name;
    redraw();
  }

  function choose(key: string): void {
    chosen = chosen === key ? null : key;
    redraw();
  }

  function leaveSearch(event: KeyboardEvent): void {
    const field = event.currentTarget as HTMLInputElement;
    const first = find('.open');
    if (event.isComposing) return;
    if (event.key === 'ArrowDown') first?.focus();
    else if (event.key === 'Enter') first?.click();
    else if (event.key === 'Escape' && field.value !== '') {
      field.value = '';
      look('');
    } else return;
    event.preventDefault();
  }

  return {
    draw(nextRooms, nextBeside) {
      rooms = nextRooms;
      beside = nextBeside;
      redraw();
    },
    find: () => find<HTMLInputElement>('#homeRoomQuery')?.select(),
    forgetSearch() {
      search = { query: '' };
    },
  };
}

function SelfDestructedRow({ at, dismiss }: SelfDestructed & { readonly dismiss: () => void }) {
  const text = selfDestructedText(at);
  return (
    <p class="self-destructed">
      <Icon name="fuse" />
      <span>{text}</span>
      <button type="button" aria-label={`Dismiss: ${text}`} onClick={dismiss}>
        Dismiss
      </button>
    </p>
  );
}

type SearchFieldProps = {
  readonly query: string;
  readonly look: (name: string) => void;
  readonly onKeyDown: (event: KeyboardEvent) => void;
};

const SearchField = ({ query, look, onKeyDown }: SearchFieldProps) => (
  <div class="search-field">
    <Icon name="search" />
    <input
      id="homeRoomQuery"
      type="search"
      placeholder="Find a chat or room"
      aria-label="Find a chat or room"
      defaultValue={query}
      onInput={({ currentTarget }) => look(currentTarget.value)}
      onKeyDown={onKeyDown}
    />
  </div>
);

type ProjectChipsProps = {
  readonly chips: readonly ProjectChip[];
  readonly chosen: string | null;
  readonly choose: (key: string) => void;
};

const ProjectChips = ({ chips, chosen, choose }: ProjectChipsProps) => (
  <fieldset class="project-chips" aria-label="Projects">
    {chips.map(({ key, name }) => (
      <button key={key} type="button" aria-pressed={key === chosen} onClick={() => choose(key)}>
        {name}
      </button>
    ))}
  </fieldset>
);

type SectionProps = {
  readonly section: RoomSection;
  readonly tabStop: RoomRow | undefined;
  readonly seconds: SecondHand;
  readonly actions: RowActions;
  readonly fold: (group: RoomGroup, isFolded: boolean) => void;
};

const Section = ({ section, tabStop, seconds, actions, fold }: SectionProps) => {
  const { group, heading, isFolded, rows } = section;
  const id = `rooms-${group}`;
  return (
    <>
      {isFolded === null ? (
        <h3 id={id} class="list-heading">
          {heading}
        </h3>
      ) : (
        <h3 id={id}>
          <button
            class="sectionFold list-heading"
            type="button"
            data-section={group}
            aria-expanded={!isFolded}
            onClick={() => fold(group, !isFolded)}
          >
            {heading}
            <Icon name="chevron" />
          </button>
        </h3>
      )}
      {rows.length > 0 && (
        <ul aria-labelledby={id}>
          {rows.map((row) => (
            <Row key={row.roomId} row={row} seconds={seconds} actions={actions} isTabStop={row === tabStop} />
          ))}
        </ul>
      )}
    </>
  );
};

const LostRooms = ({ count }: { readonly count: number }) => (
  <p class="lost-rooms">
    {count === 1
      ? 'One room is missing here: this device can no longer read what it kept of it. Its link opens it again.'
      : `${count} rooms are missing here: this device can no longer read what it kept of them. Their links open them again.`}
  </p>
);

const SyncProblem = ({ text, retry }: { readonly text: string; readonly retry: () => void }) => (
  <div class="sync-problem">
    <p role="status">{text}</p>
    <button type="button" onClick={retry}>
      Retry room sync
    </button>
  </div>
);

const NoRooms = ({ isLooking }: { readonly isLooking: boolean }) => (
  <p class="empty">{isLooking ? 'Looking for your rooms…' : 'No rooms on this device yet'}</p>
);
