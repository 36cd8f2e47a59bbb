import { render } from 'preact';
import type { IconName } from '../../../lib/ui/icon-drawings.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { shortCount } from '../../../lib/ui/short-count.ts';

export type ShellDestination = 'chats' | 'people' | 'boards' | 'settings';

declare global {
  interface DocumentEventMap {
    /** The person has come to this place of the program, or was there already. */
    'shell:destination': CustomEvent<{ readonly destination: ShellDestination }>;
  }
}

type Place = { readonly id: string; readonly icon: IconName; readonly label: string };

/** As they stand in the rail. */
const PLACES: Readonly<Record<ShellDestination, Place>> = {
  chats: { id: 'railChats', icon: 'chats', label: 'Chats' },
  people: { id: 'railPeople', icon: 'people', label: 'People' },
  boards: { id: 'railBoards', icon: 'board', label: 'Boards' },
  settings: { id: 'railSettings', icon: 'settings', label: 'Settings' },
};

export type ShowShellDestination = (destination: ShellDestination) => void;

export type Destinations = {
  /** Leads from place to place. What is open in one of them stays open, with all that it does. */
  readonly showDestination: ShowShellDestination;
  /** So many messages of people wait there. */
  setUnread(count: number): void;
  /** This computer carries calls of others, which is always in sight. Gives what a press on it does, or null. */
  setRelay(open: (() => void) | null): void;
};

/** Draws the rail. */
export function createDestinations(shell: HTMLElement, rail: HTMLElement): Destinations {
  let current: ShellDestination = 'chats';
  let unread = 0;
  let openRelay: (() => void) | null = null;

  const draw = () =>
    render(<Rail current={current} unread={unread} openRelay={openRelay} show={showDestination} />, rail);

  function showDestination(destination: ShellDestination): void {
    current = destination;
    shell.dataset.destination = destination;
    draw();
    shell.ownerDocument.dispatchEvent(new CustomEvent('shell:destination', { detail: { destination } }));
  }
  showDestination('chats');
  return {
    showDestination,
    setUnread(count) {
      if (count === unread) return;
      unread = count;
      draw();
    },
    setRelay(open) {
      if ((open === null) === (openRelay === null)) return;
      openRelay = open;
      draw();
    },
  };
}

type RailProps = {
  readonly current: ShellDestination;
  readonly unread: number;
  readonly openRelay: (() => void) | null;
  readonly show: ShowShellDestination;
};

const Rail = ({ current, unread, openRelay, show }: RailProps) =>
  (Object.keys(PLACES) as ShellDestination[]).map((destination) => {
    const { id, icon, label } = PLACES[destination];
    const place = (
      <button
        key={id}
        id={id}
        class="rail-button"
        type="button"
        aria-current={destination === current ? 'page' : undefined}
        onClick={() => show(destination)}
      >
        <Icon name={icon} />
        <span>{label}</span>
        {destination === 'people' && unread > 0 && (
          <span class="badge">
            {shortCount(unread)}
            <span class="for-ears"> unread</span>
          </span>
        )}
      </button>
    );
    return destination === 'settings' && openRelay ? [<RelayButton key="relay" open={openRelay} />, place] : place;
  });

const RelayButton = ({ open }: { readonly open: () => void }) => (
  <button id="railRelay" class="rail-button" type="button" aria-label="Call relay on" onClick={open}>
    <Icon name="router" />
    <span>Relay on</span>
  </button>
);
