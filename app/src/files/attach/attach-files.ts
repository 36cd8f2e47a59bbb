import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { serverHost } from '../../../../lib/files/blossom-address.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { untilAborted } from '../../../../lib/flow/until-aborted.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import { formatFileSize } from '../file-size.ts';
import type { WaitingFiles } from '../group-storage/waiting-files.ts';
import { type FileDestination, isOwnServer } from '../storage-plan.ts';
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
import type { UploadOrder, UploadProgress } from './upload-file.ts';
import type { UploadedFile } from './upload-to-group.ts';

/** Where files can go. */
export type FilePlace = Extract<FileDestination, { readonly kind: 'default' | 'server' | 'group' | 'yarnel' }>;

export type UploadFile = (file: File, place: FilePlace, order: UploadOrder) => Promise<UploadedFile>;

export type AttachNeeds = {
  /** The files of the message that is being written. It outlives the room on screen. */
  readonly draft: { readonly files: FileTray; keepFiles(files: FileTray): void };
  /** Where files go now. Asked each time: another window may have chosen. */
  destination(): FileDestination;
  /** The person sends a file, and has seen where it goes. */
  chooseDefault(origin: string): void;
  /** The one that is offered when this one refuses a file, or null. */
  nextServer(origin: string): string | null;
  /** The person has pressed the button with its name: from now on files go there. */
  chooseNamed(origin: string): void;
  readonly upload: UploadFile;
  /** The files that wait for the group's storage. */
  readonly waiting: Pick<WaitingFiles, 'isLost' | 'drop'>;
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
  /** Removes a file, and stops its upload. */
  remove(source: TrayFile['source']): void;
  /** The server that the person had chosen keeps no files any more. */
  readonly lostServer: boolean;
  /** What is on its way waits, until the person sends the message or tries again. */
  pause(): void;
  retry(): void;
  /** Sends the files to this server, which the person has seen named, and keeps it as their choice. Gives what `finish` does. */
  sendTo(origin: string): Promise<boolean>;
  chooseServer(): Promise<void>;
  /**
   * Adds a text that is too long for a message as a file. `finish` uploads it with the other files. False when it has no place
   * there.
   */
  addText(text: string): boolean;
  /**
   * Uploads what is not up yet. True when the message can go: its files are on their server, or wait for the group's. Otherwise
   * the tray says what is wrong.
   */
  finish(): Promise<boolean>;
}

const STOPPED: UploadFailure = { text: 'Stopped. Files already added stay in this message.' };

/** What a person does with the files of one message, until it is sent. Files go up one after the other. */
export function createAttachFlow(needs: AttachNeeds): AttachFlow {
  const { draft, upload, waiting, isOnline } = needs;
  let job: Promise<boolean> | null = null;
  let stop = new AbortController();

  const change = (source: TrayFile['source'], next: Parameters<typeof changeFile>[2]) =>
    draft.keepFiles(changeFile(draft.files, source, next));
  const say = (problem: UploadFailure | null) => draft.keepFiles({ ...draft.files, problem });
  const nextChosen = () => draft.files.files.find(({ state }) => state === 'chosen');

  function placeNow(): FilePlace | null {
    const destination = needs.destination();
    return 'origin' in destination || destination.kind === 'group' || destination.kind === 'yarnel'
      ? destination
      : null;
  }

  /** What waited here may have gone with another persona, or with its room. False when the person has to choose a file anew. */
  function findLost(): boolean {
    for (const file of draft.files.files) {
      if (file.state !== 'ready' || !file.waits || !waiting.isLost(file.attachment.sha256)) continue;
      const { source, name } = file;
      if ('sha256' in source) {
        say({
          text: `${name} is no longer waiting on this device, so the message was not sent. Remove it and add the file again.`,
        });
        return false;
      }
      change(source, { state: 'chosen' });
    }
    return true;
  }

  async function uploadAll(): Promise<boolean> {
    if (draft.files.problem) say(null);
    // those of a message that was taken back may have joined others
    if (holdsTooMany(draft.files)) {
      draft.keepFiles(withTooMany(draft.files));
      return false;
    }
    if (!findLost()) return false;
    for (let next = nextChosen(); next; next = nextChosen()) {
      const place = placeNow();
      if (!place) return false;
      if (!isOnline()) {
        say(failureOf(null, next, place));
        return false;
      }
      // what goes there by the person's own press is their choice from then on
      if (place.kind === 'default') needs.chooseDefault(place.origin);
      if (!(await uploadOne(next, place))) return false;
    }
    return draft.files.files.every(({ state }) => state === 'ready');
  }

  async function uploadOne(file: TrayFile, place: FilePlace): Promise<boolean> {
    const { source } = file;
    stop = new AbortController();
    const signal = AbortSignal.any([needs.signal, stop.signal]);
    const order = {
      signal,
      onProgress: (progress: UploadProgress) => signal.aborted || change(source, { state: 'uploading', progress }),
    };
    const putBack = () => change(source, { state: 'chosen' });
    // at once: by the time that the upload has ended, the draft may be another person's
    signal.addEventListener('abort', putBack);
    try {
      const uploaded = await untilAborted(() => upload(source as File, place, order), signal);
      signal.throwIfAborted();
      change(source, { state: 'ready', ...uploaded });
      return true;
    } catch (error) {
      if (signal.aborted) return false;
      putBack();
      say(failureOf(error, file, place));
      return false;
    } finally {
      signal.removeEventListener('abort', putBack);
    }
  }

  function failureOf(error: unknown, { name, size }: TrayFile, place: FilePlace): UploadFailure {
    const host = 'origin' in place ? serverHost(place.origin) : 'The group’s storage';
    const known = uploadFailureText(error, {
      online: isOnline(),
      name,
      host,
      sizeText: formatFileSize(size ?? 0),
      own: isOwnServer(place),
    });
    const nextServer = known?.another && 'origin' in place ? needs.nextServer(place.origin) : null;
    if (known) return { ...known, ...(nextServer && { nextServer }) };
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
      if (destination.kind === 'server' || destination.kind === 'group') void finish();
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
      if (file?.state === 'ready' && file.waits) waiting.drop([file.attachment.sha256]);
      if (file?.state !== 'uploading') return;
      stop.abort();
      if (draft.files.files.length > 0) say(nextChosen() ? { ...STOPPED, retry: true } : STOPPED);
    },
    pause: () => stop.abort(),
    retry: () => void finish(),
    sendTo(origin) {
      needs.chooseNamed(origin);
      draft.keepFiles(judgeAgain(draft.files, needs.destination()));
      return finish();
    },
    finish,
  };
}
