import type { ArtworkRef } from '../../../../lib/chat/attachments.ts';
import type { PickedNames } from '../../../../lib/chat/mentions.ts';
import { EMPTY_TRAY, type FileTray, withAttachments } from '../../files/attach/file-tray.ts';
import type { DraftSubject } from '../send/message-draft.ts';
import { artworkLabel, writtenWords } from '../text/artwork.ts';
import type { DraftStore, DraftText } from './draft-store.ts';

export type Written = {
  readonly text: string;
  readonly files: FileTray;
  readonly artwork: readonly ArtworkRef[];
  readonly picked: PickedNames;
};

export type Draft = Written & {
  readonly subject: DraftSubject | null;
  /** What was being written before a correction began. */
  readonly aside: Written;
};

/** Everything that is being written on this page, conversation by conversation. */
export interface ComposerDrafts {
  of(conversation: string): Draft;
  change(conversation: string, change: Partial<Draft>): void;
  /** Whether there is anything in it. */
  isBegun(conversation: string): boolean;
  /** Begins an answer or a correction; null ends it. What a correction sets aside comes back afterwards. */
  turnTo(conversation: string, subject: DraftSubject | null): void;
  /** Brings back what was left in a conversation, and from now on keeps there what is written. */
  keepIn(conversation: string, store: DraftStore): void;
  /**
   * Another person writes from now on, and what the one before has begun waits for their return. A guest who signs in and stays in the
   * same rooms goes on with it, unless that would hide what waits for the account.
   */
  writeAs(writer: string | null, inSameRooms: boolean): void;
  /** The person has forgotten the room: nothing that they were writing there comes back. */
  forgetRoom(roomId: string): void;
  /** Something would end with the page: files, stickers, a correction, or a text that this device does not keep. */
  readonly mayBeLost: boolean;
}

/** One person's. */
type Own = { readonly drafts: Map<string, Draft>; readonly stores: Map<string, DraftStore> };

const NOTHING_WRITTEN: Written = { text: '', files: EMPTY_TRAY, artwork: [], picked: new Map() };
const EMPTY: Draft = { ...NOTHING_WRITTEN, subject: null, aside: NOTHING_WRITTEN };

/** What stands over a restored answer. The message itself may not be here yet. */
const RESTORED_SUBJECT = 'Original message';

const createOwn = (): Own => ({ drafts: new Map(), stores: new Map() });
const hasMore = ({ files, artwork }: Written) => files.files.length > 0 || artwork.length > 0;
const holds = (written: Written) => written.text !== '' || hasMore(written);

export function createComposerDrafts(): ComposerDrafts {
  let own = createOwn();
  /** Null is a guest. */
  let writer: string | null = null;
  const ofOthers = new Map<string | null, Own>();

  const of = (conversation: string) => own.drafts.get(conversation) ?? EMPTY;

  function change(conversation: string, changes: Partial<Draft>): void {
    const draft = { ...of(conversation), ...changes };
    if (holds(draft) || draft.subject || draft.files.problem) own.drafts.set(conversation, draft);
    else own.drafts.delete(conversation);
    own.stores.get(conversation)?.save(textOf(draft));
  }

  return {
    of,
    change,
    isBegun: (conversation) => own.drafts.has(conversation),
    turnTo(conversation, subject) {
      const own = ownWords(of(conversation));
      if (subject?.kind === 'edit') {
        const { attachments, artwork = [] } = subject.shown;
        const text = writtenWords(subject.shown);
        const written = { ...NOTHING_WRITTEN, text, artwork, files: withAttachments(EMPTY_TRAY, attachments) };
        change(conversation, { subject, ...written, aside: own });
      } else {
        change(conversation, { subject, ...own, aside: NOTHING_WRITTEN });
      }
    },
    keepIn(conversation, store) {
      const isEmpty = !own.drafts.has(conversation);
      // the store of an earlier visit knows whether another window has written there since
      if (!isEmpty && own.stores.has(conversation)) return;
      const left = store.restore();
      own.stores.set(conversation, store);
      if (isEmpty && left) {
        const { text, picked, reply } = left;
        change(conversation, { text, picked, subject: reply && subjectOf(reply) });
      } else if (!isEmpty) change(conversation, {});
    },
    writeAs(next, inSameRooms) {
      if (next === writer) return;
      const waiting = ofOthers.get(next);
      ofOthers.delete(next);
      if (writer !== null || waiting || !inSameRooms) {
        ofOthers.set(writer, own);
        own = waiting ?? createOwn();
      }
      writer = next;
    },
    forgetRoom(roomId) {
      for (const kept of [own.drafts, own.stores]) {
        for (const conversation of [...kept.keys()]) if (conversation.startsWith(roomId)) kept.delete(conversation);
      }
    },
    get mayBeLost() {
      return [own, ...ofOthers.values()].some(({ drafts, stores }) =>
        [...drafts].some(([conversation, draft]) => endsWithPage(draft, stores.get(conversation))),
      );
    },
  };
}

/** What was written before a correction began, while one is under way. */
const ownWords = ({ subject, aside, text, files, artwork, picked }: Draft): Written =>
  subject?.kind === 'edit' ? aside : { text, files, artwork, picked };

function textOf(draft: Draft): DraftText {
  const { subject } = draft;
  const { text, picked } = ownWords(draft);
  if (subject?.kind !== 'reply') return { text, picked, reply: null };
  const { id, participant, thread, reply } = subject.message;
  return { text, picked, reply: { id, participant, thread, reply, author: subject.author } };
}

const subjectOf = ({ author, ...message }: NonNullable<DraftText['reply']>): DraftSubject => ({
  kind: 'reply',
  message,
  author,
  shown: { text: RESTORED_SUBJECT },
});

function endsWithPage(draft: Draft, store: DraftStore | undefined): boolean {
  const { subject, text, files, artwork } = draft;
  if (subject?.kind === 'edit') {
    const { shown } = subject;
    const isSame = text === writtenWords(shown) && artworkLabel(artwork) === artworkLabel(shown.artwork ?? []);
    if (!isSame || files.files.some(({ state }) => state !== 'ready')) return true;
  }
  const words = ownWords(draft);
  return hasMore(words) || (words.text !== '' && !store?.holds(textOf(draft)));
}
