import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { serverHost } from '../../../../lib/files/blossom-address.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { untilAborted } from '../../../../lib/flow/until-aborted.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { formatFileSize } from '../file-size.ts';
import type { FileDestination } from '../storage-plan.ts';
import { type UploadFailure, uploadFailureText } from '../upload-failure.ts';
import {
  attachText,
  changeFile,
  chooseFiles,
  type FileTray,
  holdsTooMany,
  judgeAgain,
  type TrayFile,
  withAttachments,
  withoutFile,
  withTooMany,
} from './file-tray.ts';
import type { UploadFile, UploadProgress } from './upload-file.ts';

export type AttachNeeds = {
  /** The files of the message that is being written. It outlives the room on screen. */
  readonly draft: { readonly files: FileTray; keepFiles(files: FileTray): void };
  /** Where files go now. Asked each time: another window may have chosen. */
  destination(): FileDestination;
  /** The person sends a file, and has seen where it goes. */
  chooseDefault(origin: string): void;
  readonly upload: UploadFile;
  readonly lostServer: boolean;
  /** Lets the person choose where files go. Resolves when they are done. */
  chooseServer(): Promise<void>;
  /** Asks for a file that lies on a server already; null when there is none after all. */
  askForExisting(): Promise<AttachmentRef | null>;
  isOnline(): boolean;
  readonly clock: Clock;
  /** Aborts when the room closes. */
  readonly signal: AbortSignal;
};

export interface AttachFlow {
  /** Where files would go now. */
  readonly destination: FileDestination;
  add(files: readonly File[]): void;
  addExisting(): Promise<void>;
  /** Also stops it, when it is on its way. */
  remove(source: TrayFile['source']): void;
  /** The server that the person had chosen keeps no files any more. */
  readonly lostServer: boolean;
  /** What is on its way waits, until the person sends the message or tries again. */
  pause(): void;
  retry(): void;
  chooseServer(): Promise<void>;
  /** For a text too long for a message. `finish` uploads it with the other files. False when it has no place there. */
  addText(text: string): boolean;
  /**
   * Uploads what is not up yet. True when all files of the message are on their server; otherwise the tray says what is
   * wrong, and the message has to wait.
   */
  finish(): Promise<boolean>;
}

const STOPPED: UploadFailure = { text: 'Stopped. Files already added stay in this message.' };

type Server = Extract<FileDestination, { readonly origin: string }>;

/** What a person does with the files of one message, until it is sent. Files go up one after the other. */
export function createAttachFlow(needs: AttachNeeds): AttachFlow {
  const { draft, upload, isOnline } = needs;
  let job: Promise<boolean> | null = null;
  let stop = new AbortController();

  const change = (source: TrayFile['source'], next: Parameters<typeof changeFile>[2]) =>
    draft.keepFiles(changeFile(draft.files, source, next));
  const say = (problem: UploadFailure | null) => draft.keepFiles({ ...draft.files, problem });
  const waiting = () => draft.files.files.find(({ state }) => state === 'chosen');

  function serverNow(): Server | null {
    const destination = needs.destination();
    return destination.kind === 'default' || destination.kind === 'server' ? destination : null;
  }

  async function uploadAll(): Promise<boolean> {
    if (draft.files.problem) say(null);
    // those of a message that was taken back may have joined others
    if (holdsTooMany(draft.files)) {
      draft.keepFiles(withTooMany(draft.files));
      return false;
    }
    for (let next = waiting(); next; next = waiting()) {
      const server = serverNow();
      if (!server) return false;
      if (!isOnline()) {
        say(failureOf(null, next, server));
        return false;
      }
      // what goes there by the person's own press is their choice from then on
      if (server.kind === 'default') needs.chooseDefault(server.origin);
      if (!(await uploadOne(next, server))) return false;
    }
    return draft.files.files.every(({ state }) => state === 'ready');
  }

  async function uploadOne(file: TrayFile, server: Server): Promise<boolean> {
    const { source } = file;
    stop = new AbortController();
    const signal = AbortSignal.any([needs.signal, stop.signal]);
    const order = {
      ...{ origin: server.origin, signal },
      onProgress: (progress: UploadProgress) => signal.aborted || change(source, { state: 'uploading', progress }),
    };
    const putBack = () => change(source, { state: 'chosen' });
    // at once: by the time that the upload has ended, the draft may be somebody else's
    signal.addEventListener('abort', putBack);
    try {
      const attachment = await untilAborted(() => upload(source as File, order), signal);
      signal.throwIfAborted();
      change(source, { state: 'ready', attachment });
      return true;
    } catch (error) {
      if (signal.aborted) return false;
      putBack();
      say(failureOf(error, file, server));
      return false;
    } finally {
      signal.removeEventListener('abort', putBack);
    }
  }

  function failureOf(error: unknown, { name, size }: TrayFile, server: Server): UploadFailure {
    const known = uploadFailureText(error, {
      ...{ online: isOnline(), name, host: serverHost(server.origin), sizeText: formatFileSize(size ?? 0) },
      own: server.kind === 'server' && server.via !== 'default',
    });
    if (known) return known;
    const text = messageOf(error);
    return { text: text.includes(name) ? text : `${name}: ${text}` };
  }

  function finish(): Promise<boolean> {
    job ??= uploadAll().finally(() => {
      job = null;
    });
    return job;
  }

  return {
    lostServer: needs.lostServer,
    get destination() {
      return needs.destination();
    },
    add(files) {
      if (files.length === 0) return;
      const destination = needs.destination();
      const tray = chooseFiles(draft.files, files, destination);
      draft.keepFiles(tray);
      if (tray.problem) return;
      // to a server that they have not chosen, files go only when the person presses Send
      if (destination.kind === 'server') void finish();
    },
    async chooseServer() {
      await needs.chooseServer();
      draft.keepFiles(judgeAgain(draft.files, needs.destination()));
    },
    async addExisting() {
      const file = await needs.askForExisting();
      if (!file) return;
      const tray = withAttachments(draft.files, [file]);
      draft.keepFiles(holdsTooMany(tray) ? withTooMany(draft.files) : tray);
    },
    addText(text) {
      draft.keepFiles(attachText(draft.files, text, new Date(needs.clock.nowMs()), needs.destination()));
      return draft.files.files.some(({ ofText }) => ofText === text);
    },
    remove(source) {
      const file = draft.files.files.find((each) => each.source === source);
      draft.keepFiles(withoutFile(draft.files, source));
      if (file?.state !== 'uploading') return;
      stop.abort();
      if (draft.files.files.length > 0) say(waiting() ? { ...STOPPED, retry: true } : STOPPED);
    },
    pause: () => stop.abort(),
    retry: () => void finish(),
    finish,
  };
}
