import type { Clock } from '../../../lib/flow/clock.ts';

export type StatusKind = 'problem' | 'progress' | 'done';

export type Status = {
  readonly kind: StatusKind;
  readonly text: string;
  /** It comes back whenever nothing else is to be said. */
  readonly lasts?: true;
  /** The text of what no longer lasts. */
  readonly ends?: string;
};

/** Long enough to read what went well. Problems stay until something else is said. */
const DONE_MS = 8000;

/** The one line that says how things stand. It is read out when it changes, so the same status is not written twice. */
export function createStatusLine(element: HTMLElement, clock: Clock) {
  let lasting: readonly Status[] = [];
  let stop = () => {};

  return function show(status: Status): void {
    stop();
    if (status.ends) lasting = lasting.filter(({ text }) => text !== status.ends);
    if (status.lasts) lasting = [...lasting.filter(({ text }) => text !== status.text), status];
    const { kind, text } = status.text ? status : (lasting.at(-1) ?? status);
    if (kind === 'done' && text) stop = clock.later(() => show({ kind: 'done', text: '' }), DONE_MS);
    element.classList.remove('problem', 'progress', 'done');
    element.classList.add(kind);
    if (element.textContent !== text) element.textContent = text;
  };
}
