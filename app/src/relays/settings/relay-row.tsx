import type { RelayHealth } from '../../../../lib/nostr/relay-health.ts';
import type { RelayDescription } from '../../../../lib/nostr/transport.ts';
import { healthText } from './health-text.ts';

export type RelayAccess = 'both' | 'read' | 'write';

/** One relay of the list, with everything that its row says. */
export type ShownRelay = Omit<RelayDescription, 'circle'> & {
  /** Undefined while it is not in use for this scope. */
  readonly health: RelayHealth | undefined;
  readonly isConnectedElsewhere: boolean;
  /** A box of the person's circle because they said so, or because it proved it. */
  readonly circle: 'no' | 'marked' | 'verified';
  /** It may know who the person is. */
  readonly isIdentified: boolean;
  /** What speaks against changing that now. */
  readonly identifyProblem: string | null;
  readonly isAsking: boolean;
};

export type RelayRowActions = {
  move(url: string, by: -1 | 1): void;
  changeAccess(url: string, access: RelayAccess): void;
  remove(url: string): void;
  markCircle(url: string, on: boolean): void;
  identify(url: string): void;
};

type RelayRowProps = {
  readonly relay: ShownRelay;
  /** From 1. */
  readonly position: number;
  readonly isLast: boolean;
  readonly actions: RelayRowActions;
};

export const readsAndWrites = (access: RelayAccess) => ({ read: access !== 'write', write: access !== 'read' });

const accessOf = ({ read, write }: Pick<RelayDescription, 'read' | 'write'>): RelayAccess =>
  read && write ? 'both' : read ? 'read' : 'write';

export function RelayRow({ relay, position, isLast, actions }: RelayRowProps) {
  const { url, circle, isIdentified, identifyProblem, isAsking } = relay;
  const identifyLabel = isIdentified ? 'Stop identifying' : 'Use signed-in account';
  return (
    <li class="relay" data-url={url}>
      <p class="relay-url">{url}</p>
      <Health relay={relay} />
      <div class="relay-controls">
        <span>Order {position}</span>
        <button
          type="button"
          data-act="up"
          aria-label={`Move ${url} up`}
          disabled={position === 1}
          onClick={() => actions.move(url, -1)}
        >
          Move up
        </button>
        <button
          type="button"
          data-act="down"
          aria-label={`Move ${url} down`}
          disabled={isLast}
          onClick={() => actions.move(url, 1)}
        >
          Move down
        </button>
        <AccessChoice
          label={`Access for ${url}`}
          value={accessOf(relay)}
          choose={(access) => actions.changeAccess(url, access)}
        />
        <button type="button" data-act="remove" aria-label={`Remove ${url}`} onClick={() => actions.remove(url)}>
          Remove
        </button>
      </div>
      <div class="relay-controls">
        <label>
          <input
            type="checkbox"
            aria-label={`${url} is a box of my circle`}
            checked={circle !== 'no'}
            disabled={circle === 'verified'}
            onChange={(event) => actions.markCircle(url, event.currentTarget.checked)}
          />
          {circle === 'verified' ? 'Verified box endpoint' : 'Box of my circle'}
        </label>
        <button
          type="button"
          data-act="identify"
          aria-label={`${identifyLabel} with ${url}`}
          title={identifyProblem ?? undefined}
          disabled={isAsking || identifyProblem !== null}
          onClick={() => actions.identify(url)}
        >
          {identifyLabel}
        </button>
      </div>
    </li>
  );
}

/** A relay that the room brings along: nothing about it is this person's choice. */
export const RoomRelayRow = ({ relay }: { readonly relay: ShownRelay }) => (
  <li class="relay" data-url={relay.url}>
    <p class="relay-url">{relay.url}</p>
    <Health relay={relay} />
    <p class="hint">This room’s relay: everyone in it uses it</p>
  </li>
);

const Health = ({ relay: { health, isConnectedElsewhere } }: { readonly relay: ShownRelay }) => (
  <p class="relay-health" data-state={health?.state ?? 'idle'} aria-live="polite">
    {healthText(health, isConnectedElsewhere)}
  </p>
);

type AccessChoiceProps = {
  readonly value?: RelayAccess;
  readonly id?: string;
  readonly label?: string;
  readonly choose?: (access: RelayAccess) => void;
};

export const AccessChoice = ({ value, id, label, choose }: AccessChoiceProps) => (
  <select
    id={id}
    aria-label={label}
    {...(value && { value })}
    onChange={(event) => choose?.(event.currentTarget.value as RelayAccess)}
  >
    <option value="both">Read / write</option>
    <option value="read">Read only</option>
    <option value="write">Write only</option>
  </select>
);
