import { render } from 'preact';
import { EmojiText } from '../../emoji/emoji-in-text.tsx';
import { ACTION_LABELS, type OutboxAction, type OutboxRow } from './outbox-model.ts';

/** Draws the unsent messages between the conversation and the message box. */
export function drawOutbox(
  element: HTMLElement,
  rows: readonly OutboxRow[],
  act: (action: OutboxAction, id: string) => void,
): void {
  render(
    rows.length > 0 && (
      <ul class="unsent" aria-label="Unsent messages">
        {rows.map(({ id, text, files, status, tone, actions }) => (
          <li key={id} class={`unsent-message ${tone}`}>
            <p class="unsent-text">
              <EmojiText text={text} />
            </p>
            {files && <p class="unsent-files">{files}</p>}
            <div class="unsent-foot">
              <span class="unsent-status">{status}</span>
              {actions.map((action) => (
                <button key={action} class="link-button" type="button" onClick={() => act(action, id)}>
                  {ACTION_LABELS[action]}
                </button>
              ))}
            </div>
          </li>
        ))}
      </ul>
    ),
    element,
  );
}
