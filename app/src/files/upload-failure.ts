import type { FileServerError } from '../../../lib/files/file-server-error.ts';

export type UploadFacts = {
  readonly online: boolean;
  /** The file's. */
  readonly name: string;
  /** The server's. */
  readonly host: string;
  /** Of the file, as people read it. */
  readonly sizeText: string;
  /** The server is the person's own. */
  readonly own?: boolean;
};

export type UploadFailure = {
  readonly text: string;
  /** The same can be tried again. */
  readonly retry?: true;
  /** Another server may take it. */
  readonly another?: true;
  /** The origin of the one that is offered. */
  readonly nextServer?: string;
};

/** What the person reads when an upload failed, and what they can do. Null when the error speaks for itself. */
export function uploadFailureText(error: unknown, facts: UploadFacts): UploadFailure | null {
  const { online, name, host, sizeText, own } = facts;
  if (!online) return { text: `You’re offline. ${name} will upload when you try again.`, retry: true };
  if (!isFileServerError(error)) return null;
  const { status, unreachable } = error;
  if (status === 413) return { text: `${host} won’t take a file as big as ${name} (${sizeText}).`, another: true };
  if (status === 415) return { text: `${host} won’t store ${name}. Choose another server.`, another: true };
  if (own && (status === 401 || status === 403)) {
    const text = `${host} didn’t let this device upload. If it’s Pellowick Node, let Quendle in again in Settings.`;
    return { text, another: true };
  }
  if (!unreachable && (status ?? 0) < 400) return null;
  return { text: `${host} didn’t take ${name}. Check your connection and try again.`, retry: true, another: true };
}

const isFileServerError = (error: unknown): error is FileServerError =>
  (error as Partial<Error> | null | undefined)?.name === 'FileServerError';
