import { render } from 'preact';
import type { ArtworkRef } from '../../../../lib/chat/attachments.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { EmojiText } from '../../emoji/emoji-in-text.tsx';
import type { AttachFlow } from '../../files/attach/attach-files.ts';
import type { FileTray } from '../../files/attach/file-tray.ts';
import { FILE_NOTICE_ID, fileNotice } from '../../files/attach/tray-model.ts';
import { AttachButton, TrayView } from '../../files/attach/tray-view.tsx';
import { ButtonWords } from '../button-words.tsx';
import type { DraftSubject } from '../send/message-draft.ts';
import { replySnippet } from '../text/message-words.ts';
import { ChosenArt } from './chosen-art.tsx';
import type { LengthNote } from './length-note.ts';
import { choiceId, MENTIONS_ID, MentionList } from './mention-list.tsx';
import type { MentionPicker } from './mention-picker.ts';

export type ComposerPicture = {
  readonly note: LengthNote | null;
  readonly subject: DraftSubject | null;
  readonly files: FileTray;
  readonly artwork: readonly ArtworkRef[];
  /** Null where a message carries no files. */
  readonly attach: AttachFlow | null;
  readonly mentions: MentionPicker;
  readonly place: string | undefined;
  /** Why nothing can be written, or null. */
  readonly closedNote: string | null;
};

export type ComposerActions = {
  write(text: string): void;
  send(): void;
  /** Ends an answer or a correction. */
  stop(): void;
  editLatest(): void;
  openPicker(anchor: HTMLElement): void;
  removeArt(index: number): void;
};

/** The box's text belongs to the composer, which writes it there: drawing never touches it. */
export function drawComposer(
  form: HTMLFormElement,
  { note, subject, files, artwork, attach, mentions, place, closedNote }: ComposerPicture,
  actions: ComposerActions,
): void {
  const onKeyDown = (event: KeyboardEvent & { readonly currentTarget: HTMLTextAreaElement }) => {
    const { key, isComposing, shiftKey, altKey, ctrlKey, metaKey } = event;
    // while an input method is open, Enter chooses a word
    if (isComposing || shiftKey || altKey || ctrlKey || metaKey) return;
    if (mentions.press(key)) {
      event.preventDefault();
      return;
    }
    const isEditing = key === 'Escape' && subject?.kind === 'edit';
    const isUpFromNothing = key === 'ArrowUp' && event.currentTarget.value === '';
    if (key !== 'Enter' && !isEditing && !isUpFromNothing) return;
    event.preventDefault();
    if (isEditing) actions.stop();
    else if (isUpFromNothing) actions.editLatest();
    // a held key is one press
    else if (!event.repeat) actions.send();
  };
  const backToWriting = () => form.querySelector('textarea')?.focus();
  const notice = attach && fileNotice(files, attach);
  const { list } = mentions;
  const isClosed = closedNote !== null;
  render(
    <>
      {closedNote && <p id="readOnlyNote">{closedNote}</p>}
      <div class="composer-subject" role="status">
        {subject && <Subject subject={subject} stop={actions.stop} />}
      </div>
      {attach && <TrayView tray={files} notice={notice} actions={attach} done={backToWriting} />}
      {artwork.length > 0 && (
        <ChosenArt
          artwork={artwork}
          remove={(index) => {
            actions.removeArt(index);
            backToWriting();
          }}
        />
      )}
      {attach && !isClosed && <AttachButton attach={attach} done={backToWriting} />}
      {list && <MentionList list={list} pick={mentions.pick} />}
      <textarea
        id="chatInput"
        rows={1}
        placeholder={place === undefined ? 'Say something' : `Say something in ${place}`}
        readOnly={isClosed}
        aria-label="Message"
        aria-describedby={note ? 'chatInputLength' : undefined}
        aria-autocomplete="list"
        aria-controls={list ? MENTIONS_ID : undefined}
        aria-activedescendant={list ? choiceId(list.at) : undefined}
        dir="auto"
        onInput={(event) => actions.write(event.currentTarget.value)}
        onKeyDown={onKeyDown}
        onKeyUp={mentions.look}
        onClick={mentions.look}
        onBlur={mentions.close}
      />
      {note && (
        <p id="chatInputLength" class={`length ${note.kind}`}>
          {note.text}
        </p>
      )}
      <button
        id="emojiToggle"
        class="icon-button"
        type="button"
        aria-label="Emoji, GIFs and stickers"
        aria-haspopup="dialog"
        disabled={isClosed}
        onClick={({ currentTarget }) => actions.openPicker(currentTarget)}
      >
        <Icon name="smile" />
      </button>
      <button
        class="icon-button send"
        type="submit"
        aria-label="Send"
        aria-describedby={notice ? FILE_NOTICE_ID : undefined}
        disabled={isClosed}
      >
        <Icon name="up" />
      </button>
    </>,
    form,
  );
}

function Subject({ subject, stop }: { readonly subject: DraftSubject; stop(): void }) {
  const { kind, shown, author } = subject;
  const isEdit = kind === 'edit';
  return (
    <>
      <p>
        <strong>{isEdit ? 'Editing your message' : `Replying to ${author}`}</strong>{' '}
        <span dir="auto">
          <EmojiText text={replySnippet(shown)} />
        </span>
      </p>
      <button class="link-button" type="button" onClick={stop}>
        <ButtonWords shown="Cancel" spoken={isEdit ? 'Stop editing' : 'Stop replying'} />
      </button>
    </>
  );
}
