import type { AudienceView, Confirmation, DeliveryMark } from './delivery-marks.ts';
import { markDetails } from './mark-details.ts';
import { formatFullTime } from './message-time.ts';

export type DeliveryActions = {
  /** Says in the status line what a mark means. */
  explain(text: string): void;
  sendAgain(messageId: string): void;
};

type TickProps = {
  readonly mark: DeliveryMark;
  /** By the Tab key. Otherwise a long conversation would be a long way to the message box. */
  readonly isReachable: boolean;
  explain(text: string): void;
  sendAgain(): void;
};

const CHECK = 'm3 8.5 3.5 3.5L13 4.5';

const STATES = {
  checking: {
    label: 'Sending',
    title: 'Sending…',
    picture: 'M8 2.5a5.5 5.5 0 1 0 0 11 5.5 5.5 0 0 0 0-11M8 5v3l2 1.5',
  },
  sent: { label: 'Sent', title: 'Sent. Not yet confirmed on anyone else’s device.', picture: CHECK },
  'not-kept': {
    label: 'Not kept. Retry',
    title: 'Not kept: a relay accepted it but did not keep it.',
    picture: 'M8 2.5 14.5 13.5h-13zM8 6.5v3M8 11.5v.1',
  },
} as const;

const MEANING = 'Delivered means their device received it. It does not mean they read it.';
const UNLISTED = ' People not listed may be away, or using an app that does not confirm delivery.';

/** Beside the time of an own message. */
export function DeliveryTick({ mark, isReachable, explain, sendAgain }: TickProps) {
  const tabIndex = isReachable ? 0 : -1;
  const { state, audience } = mark;
  if (state === 'delivered') return audience && <DeliveredTick audience={audience} tabIndex={tabIndex} />;
  const { label, title, picture } = STATES[state];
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
      <Picture path={picture} />
      {isLost && 'Retry'}
    </button>
  );
}

type DeliveredProps = { readonly audience: AudienceView; readonly tabIndex: number };

function DeliveredTick({ audience, tabIndex }: DeliveredProps) {
  const { label, people, agents, waiting } = audience;
  const { around, details } = markDetails();
  return (
    <span {...around}>
      <button class="delivery delivered" type="button" aria-label={label} tabIndex={tabIndex}>
        <Picture path="m1 8.5 3 3.5 6-7.5M7 11l1 1 6.5-7.5" />
      </button>
      <div class="reaction-details delivery-details" {...details}>
        <div>
          <h3>{label}</h3>
          <Names confirmations={people} />
          {agents.length > 0 && <h3>Agents</h3>}
          <Names confirmations={agents} />
          {waiting && waiting.length > 0 && (
            <>
              <h3>Not confirmed yet</h3>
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

const Picture = ({ path }: { readonly path: string }) => (
  <svg viewBox="0 0 16 16" aria-hidden="true">
    <path d={path} />
  </svg>
);
