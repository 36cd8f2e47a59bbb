import type { Drafts } from '../board/drafts.ts';
import { copyDrafts, draftTitle } from '../board/unsaved-words.ts';

const WHY = {
  closed: {
    title: 'Board connection closed',
    text: 'Your Quendle account or board connection changed. Saved changes are kept. Copy any unsaved text below before reopening Boards.',
  },
  updated: {
    title: 'Plosket was updated',
    text: 'Plosket was updated in another tab. Editing has stopped. Reload this page to continue; your saved changes are kept on this device.',
  },
  'updated, with words': {
    title: 'Plosket was updated',
    text: 'Plosket was updated in another tab. Editing has stopped. Copy any unsaved text below before reloading; it has not been saved.',
  },
} as const;

export type StopReason = keyof typeof WHY;

type StopScreenProps = {
  readonly why: StopReason;
  /** The unsaved text, to be copied. */
  readonly words: ReturnType<Drafts['all']>;
  /** Whether the text is back in its fields once the person returns. */
  readonly isKept: boolean;
  readonly wasSealing: boolean;
  readonly said: string;
  copied(text: string): void;
  reload(): void;
};

/** Nothing can be written here any more. What had been typed is still to be had. */
export function StopScreen({ why, words, isKept, wasSealing, said, copied, reload }: StopScreenProps) {
  const { title, text } = WHY[why];
  return (
    <section class="door">
      <div class="door-card">
        <h1 tabIndex={-1}>{title}</h1>
        <p role="alert">{text}</p>
        {wasSealing && <p>A file was being encrypted. Add it again after reloading.</p>}
        {words.length > 0 && (
          <form class="door-form">
            {words.map((draft, index) => (
              <div key={index} class="field">
                <label for={`updated-draft-${index}`}>{draftTitle(draft, null)}</label>
                <textarea id={`updated-draft-${index}`} rows={3} readOnly value={draft.typed} />
              </div>
            ))}
            <button type="button" onClick={() => void copyDrafts(words, null).then(copied)}>
              Copy unsaved text
            </button>
            <p class="hint" role="status">
              {said}
            </p>
          </form>
        )}
        <button class="primary" type="button" onClick={reload}>
          {words.length > 0 && !isKept ? 'Discard unsaved text and reload' : 'Reload'}
        </button>
      </div>
    </section>
  );
}
