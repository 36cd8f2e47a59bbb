import { render } from 'preact';
import type { IconName } from '../../../lib/ui/icon-drawings.ts';
import { Icon } from '../../../lib/ui/icons.tsx';

export type ShellDestination = 'chats' | 'people' | 'settings';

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
  settings: { id: 'railSettings', icon: 'settings', label: 'Settings' },
};

export type ShowShellDestination = (destination: ShellDestination) => void;

/** Draws the rail, and gives what leads from place to place. What is open in one of them stays open, with all that it does. */
export function createDestinations(shell: HTMLElement, rail: HTMLElement): ShowShellDestination {
  function showShellDestination(destination: ShellDestination): void {
    shell.dataset.destination = destination;
    render(<Rail current={destination} show={showShellDestination} />, rail);
    shell.ownerDocument.dispatchEvent(new CustomEvent('shell:destination', { detail: { destination } }));
  }
  showShellDestination('chats');
  return showShellDestination;
}

type RailProps = { readonly current: ShellDestination; readonly show: ShowShellDestination };

const Rail = ({ current, show }: RailProps) =>
  (Object.keys(PLACES) as ShellDestination[]).map((destination) => {
    const { id, icon, label } = PLACES[destination];
    return (
      <button
        key={id}
        id={id}
        class="rail-button"
        type="button"
        aria-current={destination === current ? 'page' : undefined}
        onClick={() => show(destination)}
      >
        <Icon name={icon} />
        {label}
      </button>
    );
  });
