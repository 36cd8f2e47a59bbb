import type { Clock } from '../../../lib/flow/clock.ts';
import type { CheckResult } from '../diagnostics/check-result.ts';

export type StatusKind = 'problem' | 'progress' | 'done';

export type Status = {
  readonly kind: StatusKind;
  readonly text: string;
  /** It comes back whenever nothing else is to be said, until another one about the same ends it. */
  readonly lasts?: (typeof LASTING)[number];
  /** What the person can find out more about. */
  readonly finding?: CheckResult | undefined;
  /** It can be left unsaid, and is while anything else stands there. */
  readonly isByTheWay?: true;
  /** It takes the place of this text alone. */
  readonly insteadOf?: string;
};

/** What a lasting status may be about, the gravest first: only that is said. */
const LASTING = ['version', 'space', 'history', 'clock'] as const;

/** Long enough to read what went well. Problems stay until something else is said. */
const DONE_MS = 8000;
const NOTHING: Status = { kind: 'done', text: '' };

/** The one line that says how things stand: a problem has a place of its own, all else lies over the page. It is read out when it changes, so the same status is not written twice. */
export function createStatusLine(element: HTMLElement, clock: Clock, showFinding: (finding?: CheckResult) => void) {
  const lasting = new Map<Status['lasts'], Status>();
  let stop = () => {};

  const gravest = () => LASTING.map((each) => lasting.get(each)).find((status) => status?.text) ?? NOTHING;

  // a refusal is about what the person looked at then
  let place = '';
  element.ownerDocument.addEventListener('shell:destination', ({ detail: { destination } }) => {
    if (destination !== place && element.classList.contains('notice')) show(NOTHING);
    place = destination;
  });

  return show;

  function show(status: Status): void {
    if (status.isByTheWay && element.textContent) return;
    if (status.insteadOf !== undefined && element.textContent !== status.insteadOf) return;
    stop();
    if (status.lasts) lasting.set(status.lasts, status);
    const { kind, text, finding } = status.text && !status.lasts ? status : gravest();
    if (kind === 'done' && text) stop = clock.later(() => show(NOTHING), DONE_MS);
    element.classList.toggle('notice', kind === 'problem');
    element.classList.toggle('toast', kind !== 'problem');
    showFinding(finding);
    if (element.textContent !== text) element.textContent = text;
  }
}
