import type { ArtworkRef } from '../../../../lib/chat/attachments.ts';
import type { PickedNames } from '../../../../lib/chat/mentions.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import type { FileTray } from '../../files/attach/file-tray.ts';

/** The message that the writer is answering or correcting. */
export type DraftSubject = {
  readonly kind: 'reply' | 'edit';
  /** The message as it was first sent: others know it by that. */
  readonly message: Pick<ChatMessage, 'id' | 'participant' | 'thread' | 'reply'>;
  /** The message with its newest correction. */
  readonly shown: Pick<ChatMessage, 'text' | 'attachments' | 'artwork'>;
  readonly author: string;
};

/** What the person is writing in one conversation. It outlives the message box that shows it. */
export interface MessageDraft {
  readonly text: string;
  readonly subject: DraftSubject | null;
  readonly files: FileTray;
  /** Its stickers and GIFs. */
  readonly artwork: readonly ArtworkRef[];
  /** Whom the person chose from the list of names. */
  readonly picked: PickedNames;
  /** Puts another text into the box, with the caret at its end. */
  write(text: string): void;
  keepFiles(files: FileTray): void;
  keepArtwork(artwork: readonly ArtworkRef[]): void;
  /**
   * Begins an answer or a correction; null ends it. A correction puts what the message holds into the box, and what
   * was being written comes back afterwards.
   */
  turnTo(subject: DraftSubject | null): void;
}
