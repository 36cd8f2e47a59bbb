import { MAX_ATTACHMENTS } from '../../../../lib/chat/attachments.ts';
import type { NamedMember } from '../../../../lib/chat/mentions.ts';
import { plainName } from '../../../../lib/chat/mentions.ts';
import { MAX_TEXT_LENGTH } from '../../../../lib/chat/message.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { type ChatArtItem, chatArtRef } from '../../chat-art/catalogue.ts';
import type { ChatArtPicker } from '../../chat-art/chat-art-picker.ts';
import type { AttachFlow } from '../../files/attach/attach-files.ts';
import { EMPTY_TRAY } from '../../files/attach/file-tray.ts';
import { listenForFiles } from '../../files/attach/listen-for-files.ts';
import type { DraftSubject, MessageDraft } from '../send/message-draft.ts';
import type { TextLimit } from '../send/message-text.ts';
import { type ComposerDrafts, createComposerDrafts, type Draft } from './composer-drafts.ts';
import { drawComposer } from './composer-view.tsx';
import type { DraftStore } from './draft-store.ts';
import { lengthNote } from './length-note.ts';
import { createMentionPicker } from './mention-picker.ts';
import type { AgentModels } from './model-shortcuts.ts';
import { writeAtCaret } from './write-at-caret.ts';

/** The page's message box, with what is being written in each conversation. */
export interface Composer {
  /**
   * Another person writes from now on. They have drafts of their own, in the same rooms too; those of the one before wait for their
   * return. Only a guest who signs in and keeps their rooms goes on with what they have begun. Null is a visitor. Call it while no
   * conversation is on screen.
   */
  writeAs: ComposerDrafts['writeAs'];
  /** What is being written in a conversation, whether it is on screen or not. */
  draft(conversation: string): MessageDraft;
  /** Puts a conversation's draft into the box, and says what can be done with it there. */
  show(conversation: string, work: ComposerWork): void;
  /** Brings back the draft of an earlier visit, before the person looks at the conversation. */
  bringBack(conversation: string, store: DraftStore): void;
  /** Whether the person has begun a message or an answer in the conversation. */
  hasDraft(conversation: string): boolean;
  /** Told whenever that has changed for some conversation. */
  onDrafts(listener: () => void): () => void;
  /** Discards a draft with its files, without a question. */
  discard(conversation: string): void;
  focus(): void;
  /** Nothing of what was being written in the room comes back. Call it while the room is not on screen. */
  forgetRoom(roomId: string): void;
  /** Something was written and not sent, and would end with the page. */
  readonly mayLoseDrafts: boolean;
}

export type ComposerWork = {
  submit(): unknown;
  /** What the Up key does in an empty box. */
  editLatest?(): void;
  /** Whom a message can call by name. */
  others?(): readonly NamedMember[];
  /** The models with which agents there can answer. */
  models?(): AgentModels | undefined;
  /** Uploads the files of a message. Without it, a message carries none. */
  readonly files?: AttachFlow;
  /** Keeps drafts. Without it, a draft ends with the page. */
  readonly store?: DraftStore;
  /** The name of the place in which the person writes, when it has one. */
  readonly place?: string | undefined;
  /** Why nothing can be written there now. What was begun stays to be copied. */
  readonly closedNote?: string | null;
  /** The limit of a place that takes shorter texts than others. */
  readonly limit?: TextLimit | undefined;
};

const NO_ROOM = 'There is no room for that emoji. Shorten your message first.';
const TOO_MANY = `A message carries at most ${MAX_ATTACHMENTS} stickers or GIFs.`;

export function createComposer(form: HTMLFormElement, picker: Pick<ChatArtPicker, 'openComposer'>): Composer {
  const drafts = createComposerDrafts();
  let shown = '';
  let work: ComposerWork = { submit() {} };

  const begun = createListeners('drafts');
  function tellIfBegun(conversation: string, change: () => void): void {
    const before = drafts.isBegun(conversation);
    change();
    if (drafts.isBegun(conversation) !== before) begun.tell();
  }

  function keep(conversation: string, change: Partial<Draft>): void {
    tellIfBegun(conversation, () => drafts.change(conversation, change));
    if (conversation === shown) draw();
  }

  function turnTo(conversation: string, subject: DraftSubject | null): void {
    const { subject: before, files } = drafts.of(conversation);
    // a correction has files of its own, so these wait
    if ([subject, before].some((each) => each?.kind === 'edit') && conversation === shown) work.files?.pause();
    // those of a correction that ends here were sent with it, or never will be
    if (before?.kind === 'edit') for (const { source } of files.files) work.files?.remove(source);
    tellIfBegun(conversation, () => drafts.turnTo(conversation, subject));
    if (conversation !== shown) return;
    draw();
    fillBox();
    box.focus();
  }

  const mentions = createMentionPicker({
    box: () => box,
    others: () => work.others?.() ?? [],
    models: () => work.models?.(),
    onPick({ name, participant }) {
      if (participant) keep(shown, { picked: new Map(drafts.of(shown).picked).set(plainName(name), participant) });
    },
    onChange: () => draw(),
  });
  function pick(emoji: string): void {
    const { value, selectionStart, selectionEnd } = box;
    const { length } = value.slice(0, selectionStart) + emoji + value.slice(selectionEnd);
    if (length > MAX_TEXT_LENGTH) throw new Error(NO_ROOM);
    writeAtCaret(box, emoji);
  }
  function add(item: ChatArtItem): void {
    const { artwork } = drafts.of(shown);
    if (artwork.length >= MAX_ATTACHMENTS) throw new Error(TOO_MANY);
    keep(shown, { artwork: [...artwork, chatArtRef(item)] });
  }
  const actions = {
    write(text: string) {
      keep(shown, { text });
      mentions.look();
    },
    send: () => form.requestSubmit(),
    stop: () => turnTo(shown, null),
    editLatest: () => work.editLatest?.(),
    openPicker: (anchor: HTMLElement) => void picker.openComposer({ anchor, form, backTo: box, pick, add }),
    removeArt: (index: number) => keep(shown, { artwork: drafts.of(shown).artwork.toSpliced(index, 1) }),
  };
  function draw(): void {
    const { text, subject, files, artwork } = drafts.of(shown);
    const { files: attach = null, place, closedNote = null } = work;
    const note = lengthNote(text, attach !== null, work.limit);
    drawComposer(form, { note, subject, files, artwork, attach, mentions, place, closedNote }, actions);
  }

  draw();
  const box = form.querySelector('textarea') as HTMLTextAreaElement;
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    if (work.closedNote) return;
    work.submit();
    box.focus();
  });
  listenForFiles(form, box, (files) => work.closedNote || work.files?.add(files));

  function fillBox(): void {
    const { text } = drafts.of(shown);
    // the same text, written again, would move the caret
    if (box.value === text) return;
    box.value = text;
    box.setSelectionRange(text.length, text.length);
  }

  return {
    writeAs(writer, inSameRooms) {
      drafts.writeAs(writer, inSameRooms);
      fillBox();
    },
    draft: (conversation) => ({
      get text() {
        return drafts.of(conversation).text;
      },
      get subject() {
        return drafts.of(conversation).subject;
      },
      write(text) {
        keep(conversation, { text });
        if (conversation === shown) fillBox();
      },
      get files() {
        return drafts.of(conversation).files;
      },
      get artwork() {
        return drafts.of(conversation).artwork;
      },
      get picked() {
        return drafts.of(conversation).picked;
      },
      keepFiles: (files) => keep(conversation, { files }),
      keepArtwork: (artwork) => keep(conversation, { artwork }),
      turnTo: (subject) => turnTo(conversation, subject),
    }),
    show(conversation, itsWork) {
      shown = conversation;
      work = itsWork;
      if (work.store) drafts.keepIn(conversation, work.store);
      mentions.close();
      draw();
      fillBox();
    },
    bringBack: (conversation, store) => tellIfBegun(conversation, () => drafts.keepIn(conversation, store)),
    hasDraft: drafts.isBegun,
    onDrafts: begun.add,
    discard(conversation) {
      turnTo(conversation, null);
      keep(conversation, { text: '', files: EMPTY_TRAY, artwork: [] });
      if (conversation === shown) fillBox();
    },
    focus: () => box.focus(),
    forgetRoom(roomId) {
      drafts.forgetRoom(roomId);
      draw();
      fillBox();
    },
    get mayLoseDrafts() {
      return drafts.mayBeLost;
    },
  };
}
