import { Component } from 'preact';
import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { type FileLabel, fileFamilyLabel } from '../../../../lib/files/file-labels.ts';
import { sanitiseFileName } from '../../../../lib/files/file-names.ts';
import { FileHead } from '../file-head.tsx';
import { formatFileSize } from '../file-size.ts';
import type { ReceivedFile, ReceivedFileState } from './received-file.ts';
import type { ReceiveFile, SentFile } from './received-files.ts';

type BlockProps = SentFile & { readonly receive: ReceiveFile };

/** More actions would leave no room for it. */
const BESIDE_THE_NAME = 2;

/** One file of a message. */
export class AttachmentBlock extends Component<BlockProps> {
  readonly #shown = this.props.receive(sentIn(this.props), () => this.forceUpdate());

  override componentWillUnmount(): void {
    this.#shown.leave();
  }

  override render({ attachment }: BlockProps) {
    const { file } = this.#shown;
    const { state } = file;
    const head = headOf(attachment, state);
    const { name } = head;
    const actions = actionsOf(file);
    return (
      <section class="file attachment" aria-label={name}>
        <FileHead {...head} />
        <div class={actions.length > BESIDE_THE_NAME ? 'file-actions below' : 'file-actions'}>
          {actions.map(({ label, run }, index) => (
            // the place keeps the focus while the action in it changes
            <button key={index} type="button" aria-label={`${label} ${name}`} onClick={run}>
              {label}
            </button>
          ))}
        </div>
        {state.at === 'opening' && <progress aria-label="Opening" value={state.done ?? undefined} />}
        <div role="status">
          {notesOf(state).map((note) => (
            <p key={note} class="attachment-note">
              {note}
            </p>
          ))}
        </div>
        {state.at === 'open' && state.text && (
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
          <pre class="attachment-text" dir="auto" tabIndex={0}>
            {state.text.text}
          </pre>
        )}
      </section>
    );
  }
}

const sentIn = ({ attachment, sender }: SentFile): SentFile => ({ attachment, sender });

function headOf(attachment: AttachmentRef, state: ReceivedFileState) {
  if (state.at === 'open') {
    const { decision, source } = state.file;
    return headWith(decision.name, decision.family, formatFileSize(source.size));
  }
  const { name, ext } = attachment.name ? sanitiseFileName(attachment.name) : { name: 'Encrypted file', ext: '' };
  const family = fileFamilyLabel({ ext, declaredType: attachment.type ?? '' });
  // sealed, it is a little larger
  return headWith(name, family, attachment.size ? `about ${formatFileSize(attachment.size)}` : null);
}

const headWith = (name: string, family: FileLabel, size: string | null) => ({
  name,
  family,
  line: size === null ? family : `${family} · ${size}`,
});

type Action = { readonly label: string; run(): unknown };

function actionsOf(file: ReceivedFile): readonly Action[] {
  const { state } = file;
  if (state.at === 'closed') return [{ label: state.problem ? 'Try again' : 'Open', run: file.open }];
  if (state.at === 'opening') return [{ label: 'Stop', run: file.stop }];
  return [
    ...(state.canView ? [{ label: state.file.decision.preview === 'image' ? 'View' : 'Play', run: file.view }] : []),
    ...(state.file.decision.save === 'block' ? [] : [{ label: 'Save', run: file.save }]),
    ...(state.text?.canCopy ? [{ label: 'Copy text', run: file.copy }] : []),
    ...(state.kept && state.kept.status !== 'saved' ? [{ label: `Keep on ${state.kept.host}`, run: file.keep }] : []),
  ];
}

const notesOf = (state: ReceivedFileState): readonly string[] =>
  [saying(state), state.at === 'open' ? state.kept?.detail : null].filter((note) => !!note) as string[];

function saying(state: ReceivedFileState): string | null {
  if (state.at === 'opening') return null;
  if (state.at === 'closed' || state.problem) return state.problem;
  const { decision } = state.file;
  if ('message' in decision) return decision.message;
  if (state.text && !state.text.isWhole) return 'This is its beginning. Save the file to read all of it.';
  return state.canView || state.text ? null : 'This file can be saved, and opened with a program on your computer.';
}
