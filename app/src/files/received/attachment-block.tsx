import { Component } from 'preact';
import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { type FileLabel, fileFamilyLabel } from '../../../../lib/files/file-labels.ts';
import { sanitiseFileName } from '../../../../lib/files/file-names.ts';
import { FileHead } from '../../../../lib/ui/file-head.tsx';
import { formatFileSize } from '../file-size.ts';
import type { ReceivedFile, ReceivedFileState, SentFile } from './received-file.ts';
import type { ReceiveFile } from './received-files.ts';
import type { ShownPicture } from './shown-picture.ts';

type BlockProps = SentFile & { readonly receive: ReceiveFile };

/** More actions would leave no room for it. */
const BESIDE_THE_NAME = 2;

/** One file of a message. */
export class AttachmentBlock extends Component<BlockProps> {
  readonly #shown = this.props.receive(sentIn(this.props), () => this.forceUpdate());
  #element: HTMLElement | null = null;

  override componentWillUnmount(): void {
    this.#shown.leave();
  }

  /** The picture takes the place of the button that opened it. */
  override getSnapshotBeforeUpdate(): boolean {
    return this.#element?.contains(this.#element.ownerDocument.activeElement) ?? false;
  }

  override componentDidUpdate(_props: BlockProps, _state: object, hadFocus: boolean): void {
    const element = this.#element;
    if (!hadFocus || element?.contains(element.ownerDocument.activeElement)) return;
    element?.querySelector('button')?.focus({ preventScroll: true });
  }

  override render({ attachment }: BlockProps) {
    const { file } = this.#shown;
    const { state } = file;
    const head = headOf(attachment, state);
    const { name } = head;
    const picture = state.at === 'open' ? state.picture : null;
    const actions = actionsOf(file);
    const isLong = !picture && actions.length > BESIDE_THE_NAME;
    return (
      <section
        class={picture ? 'attachment opened' : 'file attachment'}
        aria-label={name}
        ref={(element) => {
          this.#element = element;
        }}
      >
        {picture ? <Picture name={name} picture={picture} view={file.view} /> : <FileHead {...head} />}
        <div key={picture ? 'on' : 'beside'} class={isLong ? 'file-actions below' : 'file-actions'}>
          {actions.map(({ label, run }, index) => (
            // the last place keeps the focus while the action in it changes
            <button
              key={actions.length - index}
              type="button"
              aria-label={`${label} ${name}`}
              onClick={(event) => isFirstPress(event) && run()}
            >
              {label}
            </button>
          ))}
        </div>
        {state.at === 'opening' && state.canStop && <progress aria-label="Opening" value={state.done ?? undefined} />}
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

/** What a press has opened may lie under the second one of a double click. */
const isFirstPress = ({ detail }: MouseEvent): boolean => detail <= 1;

const HIGHEST_PICTURE = 320;

type PictureProps = { readonly name: string; readonly picture: ShownPicture; view(): unknown };

/** Its size stands in the message before it is drawn, so that nothing moves. */
function Picture({ name, picture: { address, size }, view }: PictureProps) {
  const [width, height] = size;
  const scale = Math.min(1, HIGHEST_PICTURE / height);
  return (
    <button
      class="picture"
      type="button"
      aria-label={`View ${name}`}
      title={name}
      onClick={(event) => isFirstPress(event) && view()}
    >
      <img src={address} alt="" width={Math.round(width * scale)} height={Math.round(height * scale)} />
    </button>
  );
}

const sentIn = ({ attachment, sender, participant }: SentFile): SentFile => ({ attachment, sender, participant });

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
  if (state.at === 'opening') return [state.canStop ? { label: 'Stop', run: file.stop } : { label: 'Open', run() {} }];
  const { decision } = state.file;
  // the one to view it comes last: it stands where "Open" stood
  return [
    ...(state.kept && state.kept.status !== 'saved' ? [{ label: `Keep on ${state.kept.host}`, run: file.keep }] : []),
    ...(state.text?.canCopy ? [{ label: 'Copy text', run: file.copy }] : []),
    ...(decision.save === 'block' ? [] : [{ label: 'Save', run: file.save }]),
    ...(state.canView && !state.picture
      ? [{ label: decision.preview === 'image' ? 'View' : 'Play', run: file.view }]
      : []),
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
