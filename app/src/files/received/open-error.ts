/** What every error of an envelope speaks of. */
const DAMAGED = /recovery key|encrypted|envelope/;

/** What the person reads when a file could not be opened. `mayComeBack`: its sender can give it back to a server that has dropped it. */
export function attachmentOpenErrorText(error: unknown, host: string, mayComeBack: boolean): string {
  const { message = '', status = null } = error as { readonly message?: string; readonly status?: number | null };
  if (status === 404 || status === 410) {
    return `${host} no longer has this file.${mayComeBack ? ' It may come back when its sender opens it.' : ''}`;
  }
  if (status) return `${host} didn’t give out this file (${status}). Try again later.`;
  if (message.includes('not the file the message named')) {
    return `${host} sent another file than the one in this message, so Quendle didn’t open it.`;
  }
  if (message.includes('not a Pellowick')) return `What ${host} sent is no encrypted file.`;
  if (message.includes('larger than this room will fetch')) return 'This file is larger than Quendle opens.';
  if (DAMAGED.test(message)) return 'This file is damaged, or its key does not fit. Ask for it again.';
  if ((error as Error).name === 'TypeError') {
    return `Couldn’t reach ${host}. Check your connection and try again.`;
  }
  return message || 'This file could not be opened.';
}
