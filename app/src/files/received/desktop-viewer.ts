import type { AttachmentKind, QuendleDesktop } from '../../../../lib/desktop-bridge.ts';
import type { FileDecision } from '../../../../lib/files/judge-file.ts';
import type { FileKind } from '../../../../lib/files/sniff.ts';
import type { AttachmentViewer, OpenedAttachment } from './viewer.ts';

type Bridge = Pick<QuendleDesktop, 'beginAttachment' | 'writeAttachment' | 'closeAttachment'>;

/** The most that the bridge takes at once. */
const CHUNK_BYTES = 1_048_576;

/** By the content: what senders declare is often a type that the viewer does not know. */
const PLAYED_AS: Partial<Record<FileKind, string>> = {
  mp4: 'mp4',
  webm: 'webm',
  ogg: 'ogg',
  mp3: 'mpeg',
  wav: 'wav',
  flac: 'flac',
};

/** Null for what only a program on the person's computer can show. */
function viewedAs({ preview, kind, mime }: FileDecision): { kind: AttachmentKind; type: string } | null {
  if (preview === 'image') return { kind: preview, type: mime };
  if (preview !== 'audio' && preview !== 'video') return null;
  const format = PLAYED_AS[kind];
  return { kind: preview, type: format ? `${preview}/${format}` : mime };
}

/** A window of its own, without bridge and network. It is handed the file piece by piece. */
export function createDesktopViewer(bridge: Bridge): AttachmentViewer {
  let shown: { readonly file: OpenedAttachment; id: string | null } | null = null;

  function close(): void {
    if (shown?.id) void bridge.closeAttachment(shown.id);
    shown = null;
  }

  return {
    canShow: ({ decision }) => viewedAs(decision) !== null,
    async open(file) {
      const { decision, source } = file;
      const view = viewedAs(decision);
      if (!view) throw new Error('This file can only be saved.');
      close();
      const own = { file, id: null as string | null };
      shown = own;
      const id = await bridge.beginAttachment({ name: decision.name, size: source.size, ...view });
      if (shown !== own) {
        if (id) void bridge.closeAttachment(id);
        return;
      }
      if (!id) throw new Error('The secure viewer could not be opened.');
      own.id = id;
      for (let at = 0; at < source.size; at += CHUNK_BYTES) {
        const chunk = new Uint8Array(await source.slice(at, at + CHUNK_BYTES).arrayBuffer());
        if (shown !== own) return;
        await write(chunk, false);
      }
      if (shown === own) await write(new Uint8Array(), true);

      async function write(chunk: Uint8Array, finish: boolean): Promise<void> {
        if ((await bridge.writeAttachment(id as string, chunk, finish)) || shown !== own) return;
        close();
        throw new Error('The secure viewer could not receive the attachment.');
      }
    },
    close(file) {
      if (shown?.file === file) close();
    },
  };
}
