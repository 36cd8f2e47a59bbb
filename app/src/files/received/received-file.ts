import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { openEnvelopeBlob } from '../../../../lib/files/envelope-blob.ts';
import { fetchAttachment } from '../../../../lib/files/fetch-attachment.ts';
import { judgeIncomingFile } from '../../../../lib/files/judge-file.ts';
import type { KeptFiles } from '../../../../lib/files/kept-files.ts';
import { SNIFFED_BYTES } from '../../../../lib/files/sniff.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import type { GiveBack } from '../attach/give-back.ts';
import { isPrivateFile } from '../private-files.ts';
import { isRetired } from '../storage-plan.ts';
import { attachmentOpenErrorText } from './open-error.ts';
import type { DecodePicture, ShownPicture } from './shown-picture.ts';
import type { AttachmentViewer, OpenedAttachment } from './viewer.ts';

export type SentFile = {
  readonly attachment: AttachmentRef;
  /** As people read it. */
  readonly sender: string;
  /** The key by which the sender is in the room, where that is known. */
  readonly participant?: string | undefined;
};

export type ReceivedFileNeeds = {
  readonly fetch: typeof fetch;
  /** Fetches a file from one of the group's own computers; null for a file that lies elsewhere. */
  fetchFromGroup(attachment: AttachmentRef, signal: AbortSignal): Promise<Blob> | null;
  readonly kept: Pick<KeptFiles, 'get' | 'keep'>;
  /** Null in a room that has ended: nothing is sent for it any more. */
  readonly giveBack: GiveBack | null;
  readonly viewer: AttachmentViewer;
  readonly decodePicture: DecodePicture;
  readonly clock: Pick<Clock, 'later'>;
  /** False also when the room has closed meanwhile. */
  confirm(question: Question): Promise<boolean>;
  /** Lets the person choose a place for it. */
  save(file: Blob, name: string): void;
  copy(text: string): void;
  /** The person's own file server, when they have one. */
  ownServer(): OwnServer | null;
};

export type OwnServer = {
  readonly origin: string;
  readonly host: string;
  /** Puts the file there as it is, encrypted. Rejects with the sentence to show. */
  keep(envelope: Blob, sha256: string): Promise<void>;
};

export type KeptCopy = {
  readonly host: string;
  readonly status: 'ready' | 'saving' | 'saved' | 'error';
  readonly detail: string;
};

export type ReceivedFileState =
  | { readonly at: 'closed'; readonly problem: string | null }
  | {
      readonly at: 'opening';
      /** The part that has come, from 0 to 1; null where the server does not say how much is to come. */
      readonly done: number | null;
      /** Whether the person can stop it. Most files are there before they could want to. */
      readonly canStop: boolean;
    }
  | {
      readonly at: 'open';
      readonly file: OpenedAttachment;
      readonly text: ShownText | null;
      /** Null for what the message itself does not show. */
      readonly picture: ShownPicture | null;
      readonly canView: boolean;
      readonly kept: KeptCopy | null;
      readonly problem: string | null;
    };

export type ShownText = { readonly text: string; readonly isWhole: boolean; readonly canCopy: boolean };

/** A file that was sent, from the moment that its message is on screen. */
export interface ReceivedFile {
  readonly state: ReceivedFileState;
  /** Fetches, opens and judges it, and shows it when that is harmless: in the message, or in the viewer. */
  open(): Promise<void>;
  /** Stops the opening. */
  stop(): void;
  view(): Promise<void>;
  /** Asks first where the judgement says so. */
  save(): Promise<void>;
  /** All of a text. */
  copy(): Promise<void>;
  /** Keeps a copy on the person's own server. */
  keep(): Promise<void>;
  /** To be called when the file's message is gone from the screen for good. */
  close(): void;
}

/** The most text of a file that a message shows. More would be slow to lay out, and is not read there. */
const SHOWN_TEXT_BYTES = 65_536;
const MOST_COPIED_BYTES = 4 * 1_048_576;
const STOP_AFTER_MS = 300;

export function createReceivedFile(
  {
    fetch,
    fetchFromGroup,
    kept,
    giveBack,
    viewer,
    decodePicture,
    clock,
    confirm,
    save,
    copy,
    ownServer,
  }: ReceivedFileNeeds,
  { attachment, sender, participant }: SentFile,
  onChange: () => void,
): ReceivedFile {
  const gone = isRetired(attachment.url) ? `This file is no longer on ${hostOf(attachment.url)}.` : null;
  let state: ReceivedFileState = { at: 'closed', problem: gone };
  let opening = new AbortController();
  let isClosed = false;

  function show(next: ReceivedFileState): void {
    state = next;
    if (!isClosed) onChange();
  }

  function goOn(signal: AbortSignal, how: { readonly done: number | null } | { readonly canStop: true }): void {
    if (!signal.aborted && state.at === 'opening') show({ ...state, ...how });
  }

  async function fetchIt(signal: AbortSignal) {
    const { sha256, key } = attachment;
    const copy = await kept.get(sha256, participant);
    // the server may still have a file whose copy is damaged
    const opened = copy && (await openEnvelopeBlob(copy, key, { signal }).catch(() => null));
    signal.throwIfAborted();
    if (opened) {
      void giveBack?.(attachment, opened.envelope);
      return opened;
    }
    const inGroup = fetchFromGroup(attachment, signal);
    const fetched = inGroup
      ? await openEnvelopeBlob(await inGroup, key, { signal })
      : await fetchAttachment(attachment, {
          fetch,
          signal,
          onProgress: (bytes, length) => goOn(signal, { done: length && bytes / length }),
        });
    // people delete files from a home server one by one
    if (!isPrivateFile(attachment)) void kept.keep(sha256, fetched.envelope, participant);
    return fetched;
  }

  async function load(signal: AbortSignal): Promise<OpenedAttachment> {
    const { name, type, source, envelope } = await fetchIt(signal);
    const decision = judgeIncomingFile({
      bytes: new Uint8Array(await source.slice(0, SNIFFED_BYTES).arrayBuffer()),
      envelopeName: name,
      declaredType: type || attachment.type || '',
      messageName: attachment.name,
      sender,
    });
    return { decision, envelope, source: source.slice(0, source.size, decision.mime) };
  }

  const received: ReceivedFile = {
    get state() {
      return state;
    },
    async open() {
      if (state.at !== 'closed') return;
      opening = new AbortController();
      const { signal } = opening;
      show({ at: 'opening', done: null, canStop: false });
      const stopWaiting = clock.later(() => goOn(signal, { canStop: true }), STOP_AFTER_MS);
      try {
        const file = await load(signal);
        const { preview, tier } = file.decision;
        const isHarmless = tier === 'inline';
        const text = preview === 'text' ? await beginningOf(file.source) : null;
        const picture = preview === 'image' && isHarmless ? await decodePicture(file.source) : null;
        if (signal.aborted) {
          if (picture) URL.revokeObjectURL(picture.address);
          return;
        }
        const own = ownServer();
        const isElsewhere = own && !attachment.url.startsWith(`${own.origin}/`);
        const kept = isElsewhere ? ({ host: own.host, status: 'ready', detail: '' } as const) : null;
        show({ at: 'open', file, text, picture, canView: viewer.canShow(file), kept, problem: null });
        if (isHarmless && !picture) await received.view();
      } catch (error) {
        if (signal.aborted) return;
        console.warn('A file could not be opened:', error);
        show({ at: 'closed', problem: attachmentOpenErrorText(error, hostOf(attachment.url), giveBack !== null) });
      } finally {
        stopWaiting();
      }
    },
    stop() {
      if (state.at !== 'opening' || !state.canStop) return;
      opening.abort();
      show({ at: 'closed', problem: null });
    },
    async view() {
      if (state.at !== 'open' || !state.canView) return;
      const tell = (problem: string | null) => state.at === 'open' && show({ ...state, problem });
      try {
        await viewer.open(state.file);
        if (state.problem) tell(null);
      } catch (error) {
        tell(messageOf(error));
      }
    },
    async save() {
      if (state.at !== 'open') return;
      const { decision, source } = state.file;
      if (decision.save === 'block') return;
      if (decision.save === 'warn') {
        const title = `Save ${decision.name}?`;
        const question = { title, message: decision.confirmation, confirmLabel: 'Save anyway', danger: true };
        if (!(await confirm(question))) return;
      }
      save(source, decision.name);
    },
    async keep() {
      const server = ownServer();
      if (state.at !== 'open' || state.kept?.status === 'saving' || !server) return;
      const { host } = server;
      const tell = (status: KeptCopy['status'], detail: string) =>
        state.at === 'open' && show({ ...state, kept: { host, status, detail } });
      tell('saving', `Saving an encrypted copy to ${host}…`);
      try {
        await server.keep(state.file.envelope, attachment.sha256);
        tell('saved', `Saved to ${host}. It stays encrypted with the room’s key.`);
      } catch (error) {
        tell('error', messageOf(error));
      }
    },
    async copy() {
      if (state.at === 'open' && state.text?.canCopy) copy(await state.file.source.text());
    },
    close() {
      isClosed = true;
      opening.abort();
      if (state.at === 'open') {
        viewer.close(state.file);
        if (state.picture) URL.revokeObjectURL(state.picture.address);
      }
      state = { at: 'closed', problem: null };
    },
  };
  return received;
}

async function beginningOf(source: Blob): Promise<ShownText> {
  const bytes = await source.slice(0, SHOWN_TEXT_BYTES).arrayBuffer();
  const isWhole = source.size <= SHOWN_TEXT_BYTES;
  // as a stream, because the last character may have been cut
  const text = new TextDecoder().decode(bytes, { stream: !isWhole });
  return { text, isWhole, canCopy: source.size <= MOST_COPIED_BYTES };
}

const hostOf = (url: string) => (URL.canParse(url) && new URL(url).hostname) || 'the server';
