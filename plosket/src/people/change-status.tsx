import { Icon } from '../../../lib/ui/icons.tsx';
import type { ChangeAction, ChangeCard, ChangeStep } from './change-card.ts';
import type { PageProps } from './pages.ts';
import { LIST_FAILURES } from './refusals.ts';

const LABELS: Readonly<Record<Exclude<ChangeAction, 'cancel'>, string>> = {
  send: 'Send the change',
  retry: 'Try again',
  'try-now': 'Try now',
  'update-list': 'Update board list',
  'add-server': 'Add a file server',
  'change-relays': 'Change relays',
  close: 'Close',
};

/** The change of key that is under way: what happens now, what comes next, and what the keeper can do. */
export function ChangeStatus({ pages }: PageProps) {
  const { model, go } = pages;
  const { card, listFailure } = model;
  if (!card) return null;
  const { heading, steps, lines, items, actions, isHeld } = card;

  const run: Readonly<Record<ChangeAction, () => unknown>> = {
    cancel: model.cancel,
    send: model.send,
    retry: model.retry,
    'try-now': model.tryNow,
    'update-list': model.saveList,
    'add-server': () => go('relays', '#add-server'),
    'change-relays': () => go('relays'),
    close: model.forgetRefusal,
  };
  const button = (action: ChangeAction) => (
    <button key={action} type="button" onClick={() => void run[action]()}>
      {labelOf(action, card)}
    </button>
  );
  const current = steps.find(({ state }) => state === 'Now') ?? steps.find(({ state }) => state !== 'Done');
  return (
    <section class={isHeld ? 'key-change held' : 'key-change'} aria-labelledby="change-heading">
      <h3 id="change-heading" tabIndex={-1}>
        {heading}
      </h3>
      {steps.length > 0 && (
        <ol>
          {steps.map((step) => (
            <Step key={step.label} step={step} isCurrent={step === current} />
          ))}
        </ol>
      )}
      {lines.length > 0 && <p class="hint">{lines.join(' ')}</p>}
      {items.length > 0 && (
        <ul>
          {items.map(({ text, action }) => (
            <li key={text} class="hint">
              {text}
              {action && button(action)}
            </li>
          ))}
        </ul>
      )}
      {listFailure && <p class="error">{LIST_FAILURES[listFailure]}</p>}
      {actions.length > 0 && <div class="board-choices">{actions.map(button)}</div>}
    </section>
  );
}

const labelOf = (action: ChangeAction, { removed }: ChangeCard): string =>
  action === 'cancel' ? (removed === null ? 'Cancel' : 'Cancel removal') : LABELS[action];

const Step = ({ step: { label, state }, isCurrent }: { readonly step: ChangeStep; readonly isCurrent: boolean }) => (
  <li data-state={state} aria-current={isCurrent ? 'step' : undefined}>
    {state === 'Done' ? <Icon name="check" /> : <span class="step-ring" />}
    <span>
      {label}
      <span class="for-ears">: {state}</span>
    </span>
  </li>
);
