import type { FileDecision } from '../../../../lib/files/judge-file.ts';

/** A file that was opened, and what may be done with it. */
export type OpenedAttachment = {
  readonly decision: FileDecision;
  readonly source: Blob;
  /** As it lay on its server. */
  readonly envelope: Blob;
};

/** Shows one file at a time, apart from the page and its keys. */
export interface AttachmentViewer {
  canShow(file: OpenedAttachment): boolean;
  /** In place of what it showed before. Rejects with the sentence to show. */
  open(file: OpenedAttachment): Promise<void>;
  /** When it shows this very file, or is about to. */
  close(file: OpenedAttachment): void;
}
