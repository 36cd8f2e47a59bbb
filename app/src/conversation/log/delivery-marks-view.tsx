/*
 * Draws the delivery mark of an own message as a button with an icon. DeliveryTick chooses by the
 * mark's state: a delivered message gets a panel with names and times, the other states take their
 * wording from one table. A click there explains the state, or sends again when no relay kept the
 * message.
 */
import { formatFullTime } from '../../../../lib/ui/dates.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import type { AudienceView, Confirmation, DeliveryMark } from './delivery-marks.ts';
import { markDetails } from './mark-details.ts';

export type DeliveryActions = {
  /** Says in the status line what a mark means. */
  explain(text: string): void;
  /**
   * Takes the id, whereas the tick's own `sendAgain` takes nothing: whoever renders a tick has to
   * bind it to its message.
   */
  sendAgain(messageId: string): void;
};

type TickProps = {
  readonly mark: DeliveryMark;
  /** By the Tab key. Otherwise a long conversation would be a long way to the message box. */
  readonly isReachable: boolean;
  explain(text: string): void;
  sendAgain(): void;
};

/**
 * Has no entry for `delivered`, whose label comes from the audience. DeliveryTick must therefore
 * deal with that state before it looks here.
 */
const STATES = {
  checking: { label: 'Sending', title: 'Sending…', icon: 'clock' },
  sent: { label: 'Sent', title: 'Sent. Not yet confirmed on anyone else’s device.', icon: 'check' },
  'not-kept': {
    label: 'Not kept. Retry',
    title: 'Not kept: a relay accepted it but did not keep it.',
    icon: 'warn',
  },
} as const;

const MEANING = 'Delivered means their device received it. It does not mean they read it.';
/**
 * Begins with a space because it is appended to MEANING.
 */
const UNLISTED = ' People not listed may be away, or using an app that does not confirm delivery.';

/** Beside the time of an own message. */
export function DeliveryTick({ mark, isReachable, explain, sendAgain }: TickProps) {
  const tabIndex = isReachable ? 0 : -1;
  const { state, audience } = mark;
  // A delivered mark without an audience renders nothing.
  if (state === 'delivered') return audience && <DeliveredTick audience={audience} tabIndex={tabIndex} />;
  const { label, title, icon } = STATES[state];
  // A lost message stays reachable by Tab whatever `isReachable` says, because its button is the
  // way to retry. Its click sends again instead of explaining.
  const isLost = state === 'not-kept';
  return (
    <button
      class={`delivery ${state}`}
      type="button"
      aria-label={label}
      title={title}
      tabIndex={isLost ? 0 : tabIndex}
      onClick={() => (isLost ? sendAgain() : explain(title))}
    >
      <Icon name={icon} />
      {isLost && 'Retry'}
    </button>
  );
}

type DeliveredProps = { readonly audience: AudienceView; readonly tabIndex: number };

function DeliveredTick({ audience, tabIndex }: DeliveredProps) {
  // `waiting` has three cases. With names they are listed as not confirmed yet; when empty, that
  // section is left out; when missing, it is not known who else should confirm, and the closing
  // text adds UNLISTED.
  const { label, people, agents, waiting } = audience;
  const { around, details } = markDetails();
  return (
    <span {...around}>
      <button class="delivery delivered" type="button" aria-label={label} tabIndex={tabIndex}>
        <Icon name="checks" />
      </button>
      <div class="reaction-details" {...details}>
        <div>
          <h2>{label}</h2>
          <Names confirmations={people} />
          {agents.length > 0 && <h2>Agents</h2>}
          <Names confirmations={agents} />
          {waiting && waiting.length > 0 && (
            <>
              <h2>Not confirmed yet</h2>
              <ul>
                {waiting.map((name) => (
                  <li>{name}</li>
                ))}
              </ul>
            </>
          )}
          <p>{waiting ? MEANING : MEANING + UNLISTED}</p>
        </div>
      </div>
    </span>
  );
}

/**
 * Serves people and agents alike and keeps the order it is given.
 */
const Names = ({ confirmations }: { readonly confirmations: readonly Confirmation[] }) => (
  <ul>
    {confirmations.map(({ name, at }) => (
      <li>
        <strong>{name}</strong>
        <span>{formatFullTime(at)}</span>
      </li>
    ))}
  </ul>
);
