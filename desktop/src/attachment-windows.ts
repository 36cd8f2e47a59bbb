import { setImmediate as nextTurn } from 'node:timers/promises';
import { answerMedia } from './attachment-media.ts';
import { AttachmentStream, MAX_ATTACHMENT_BYTES, validateAttachmentMetadata } from './attachment-stream.ts';
import { ATTACHMENT_FRAME_URL, attachmentViewerAsset } from './attachment-viewer-files.ts';
import { ATTACHMENT_ORIGIN } from './origin-policy.ts';
import type { MainRules, MainWindow, Off, PageRequest, Reply, Shell, Viewer } from './shell/shell.ts';

export type AttachmentWindowsNeeds = {
  openViewer: Shell['openViewer'];
  /** Gives 64 random lower-case hex characters. */
  randomId(): string;
  /** Answers requests for the program's own files, those of the viewer among them. */
  answerPageRequest: MainRules['answer'];
};

/** The window whose page began an attachment. */
export type AttachmentOwner = Pick<MainWindow, 'on'>;

type Attachment = { readonly owner: AttachmentOwner; readonly stream: AttachmentStream; viewer?: Viewer };

const MAX_STREAMS = 8;
const MAX_OWNER_BYTES = 2 * MAX_ATTACHMENT_BYTES;

/** Shows decrypted attachments, each in a window of its own, for as long as the page that holds them is there. */
export class AttachmentWindows {
  readonly #needs: AttachmentWindowsNeeds;
  readonly #open = new Map<string, Attachment>();
  readonly #watched = new Map<AttachmentOwner, readonly Off[]>();

  constructor(needs: AttachmentWindowsNeeds) {
    this.#needs = needs;
  }

  /** Gives the id to write to. The window opens meanwhile; if it fails to, writing says so. */
  async begin(owner: AttachmentOwner, metadata: unknown): Promise<string | null> {
    const valid = validateAttachmentMetadata(metadata);
    if (!valid) return null;
    const sizes = this.#of(owner).map(({ stream }) => stream.metadata.size);
    const total = sizes.reduce((sum, size) => sum + size, valid.size);
    if (sizes.length >= MAX_STREAMS || total > MAX_OWNER_BYTES) return null;

    const attachment: Attachment = { owner, stream: new AttachmentStream(this.#needs.randomId(), valid) };
    this.#open.set(attachment.stream.id, attachment);
    this.#watch(owner);
    void this.#show(attachment);
    // A shell that cannot open any window refuses at once.
    await nextTurn();
    return attachment.stream.active ? attachment.stream.id : null;
  }

  /** False when the chunk was not taken: unless everything had arrived before, the attachment is then gone. */
  write(owner: AttachmentOwner, id: string, chunk: unknown, finish: unknown): boolean {
    const attachment = this.#find(owner, id);
    if (!attachment) return false;
    const taken = attachment.stream.write(chunk, finish);
    if (!attachment.stream.active) this.#end(attachment);
    return taken;
  }

  close(owner: AttachmentOwner, id: string): boolean {
    const attachment = this.#find(owner, id);
    if (attachment) this.#end(attachment);
    return attachment !== undefined;
  }

  /** Closes all attachments of a page. Gives how many there were. */
  closeOwner(owner: AttachmentOwner): number {
    const attachments = this.#of(owner);
    for (const attachment of attachments) this.#end(attachment);
    return attachments.length;
  }

  closeAll(): void {
    for (const attachment of [...this.#open.values()]) this.#end(attachment);
  }

  #of(owner: AttachmentOwner): readonly Attachment[] {
    return [...this.#open.values()].filter((attachment) => attachment.owner === owner);
  }

  #find(owner: AttachmentOwner, id: string): Attachment | undefined {
    const attachment = this.#open.get(id);
    return attachment?.owner === owner ? attachment : undefined;
  }

  /** A page that is being left takes its attachments with it. */
  #watch(owner: AttachmentOwner): void {
    if (this.#watched.has(owner)) return;
    const end = () => this.closeOwner(owner);
    this.#watched.set(owner, [owner.on('closed', end), owner.on('gone', end), owner.on('navigate', end)]);
  }

  async #show(attachment: Attachment): Promise<void> {
    const { id, metadata } = attachment.stream;
    const end = () => this.#end(attachment);
    try {
      const viewer = await this.#needs.openViewer({
        url: `${ATTACHMENT_FRAME_URL}#${new URLSearchParams({ id, kind: metadata.kind, name: metadata.name })}`,
        title: metadata.name,
        answer: (request) => this.#answer(attachment.stream, request),
      });
      attachment.viewer = viewer;
      viewer.on('closed', end);
      viewer.on('gone', end);
      if (!attachment.stream.active) viewer.close();
    } catch {
      // The page learns of it from `begin` or from its next write.
      end();
    }
  }

  async #answer(stream: AttachmentStream, request: PageRequest): Promise<Reply> {
    if (request.url.startsWith(`${ATTACHMENT_ORIGIN}/`)) return answerMedia(stream, request);
    const reply = attachmentViewerAsset(request.url) && (await this.#needs.answerPageRequest(request));
    return reply && reply !== 'network' ? reply : { status: 404, headers: {}, body: Buffer.from('Not found') };
  }

  #end(attachment: Attachment): void {
    const { owner, stream, viewer } = attachment;
    // Closing the window brings its own `closed` back here.
    if (!this.#open.delete(stream.id)) return;
    stream.invalidate();
    viewer?.close();
    if (this.#of(owner).length > 0) return;
    for (const off of this.#watched.get(owner) ?? []) off();
    this.#watched.delete(owner);
  }
}
