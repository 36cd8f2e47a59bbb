/*
 * Opens a sheet with the finding that matters most on top and what to do about it. Below stand
 * what the page knows of itself and the trials that run on request. The state lives in
 * `diagnosticsIn`: `check` changes it and calls `redraw`, and the function given back draws from
 * it. What the page knows is not kept but asked for at each draw, and a timer draws again so that
 * changes show.
 */
import type { IconName } from '../../../lib/ui/icon-drawings.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { CheckResult } from './check-result.ts';
import type { DeviceAccess, DeviceKind } from './device-access.ts';
import { checkDevice, type DeviceCheckNeeds, MEDIA_PERMISSION_BLOCKED } from './device-check.ts';

/** Something that the page knows about itself. */
export type KnownCheck = { readonly icon: IconName; readonly title: string; readonly result: CheckResult };

/**
 * The signal is left out because the sheet has its own, which is added for each check.
 */
export type DiagnosticsNeeds = Omit<DeviceCheckNeeds, 'signal'> & {
  readonly document: Document;
  /** As things stand now. */
  known(): readonly KnownCheck[];
  /** Sends something over the relay that calls use. */
  checkCalls(signal: AbortSignal): Promise<CheckResult>;
  /** What the person can do about a finding right here, by its code. */
  readonly actions: Readonly<Record<string, Action | undefined>>;
  /**
   * `checkDevice` needs just `help`. The dialog also asks for `settings`, so it wants the whole
   * type.
   */
  readonly access: DeviceAccess;
};

type Action = { readonly label: string; run(): void };

type Tried = DeviceKind | 'calls';

/** What is checked only when the person wants it. */
const TRIALS: readonly {
  readonly kind: Tried;
  readonly icon: IconName;
  readonly title: string;
  /**
   * The button's label for screen readers, since its visible text, 'Check', is the same in each
   * row.
   */
  readonly name: string;
}[] = [
  { kind: 'microphone', icon: 'mic', title: 'Microphone', name: 'Check the microphone' },
  { kind: 'camera', icon: 'video', title: 'Camera', name: 'Check the camera' },
  { kind: 'sound', icon: 'sound', title: 'Sound', name: 'Check the sound' },
  { kind: 'calls', icon: 'phone', title: 'Relay for calls', name: 'Check the relay for calls' },
];

/**
 * How long a change in what is known may go unseen, in milliseconds.
 */
const LOOK_MS = 1000;

/** Says what is wrong and what to try. `finding` is what the person came for. */
export function openDiagnostics(needs: DiagnosticsNeeds, finding: CheckResult | null): void {
  openSheet(needs.document, {
    id: 'diagnostics',
    label: 'diagnosticsTitle',
    view: (sheet) => diagnosticsIn(sheet, needs, finding),
  });
}

function diagnosticsIn(sheet: Sheet, needs: DiagnosticsNeeds, cameFor: CheckResult | null) {
  const { signal, redraw } = sheet;
  // A kind without an entry has not been tried since the sheet opened.
  const tried = new Map<Tried, CheckResult | 'running'>();
  // Holds what the person came for, until a trial replaces or clears it. It goes before the
  // problems in `known`.
  let first = cameFor;
  let settings: Action | undefined;

  async function check(kind: Tried): Promise<void> {
    // Set before the wait, so that the button shows the running check and further clicks do
    // nothing.
    tried.set(kind, 'running');
    redraw();
    const result = await (kind === 'calls' ? needs.checkCalls(signal) : checkDevice(kind, { ...needs, signal }));
    tried.set(kind, result);
    const isRefused = kind !== 'calls' && result.code === MEDIA_PERMISSION_BLOCKED;
    // Stays empty unless access was refused and there are settings to open. Then no button is
    // offered.
    const run = isRefused && needs.access.settings(kind);
    settings = run ? { label: 'Open device settings', run } : undefined;
    // A problem takes the top place. Any other outcome clears a finding about a device, even one
    // from another trial: after a refused microphone, a working camera empties the top. Findings
    // of other stages stay.
    if (result.outcome === 'problem') first = result;
    else if (first?.stage === 'device') first = null;
    redraw();
  }

  // relays come and go meanwhile
  const timer = setInterval(redraw, LOOK_MS);
  // Without this the timer would go on after the sheet is closed.
  sheet.onClose(() => clearInterval(timer));

  return () => {
    // Asked once for each draw, so that the finding and the list below come from the same answers.
    const known = needs.known();
    // A problem from `known` is not stored, so it leaves the top by itself once the page reports
    // it solved.
    const finding = first ?? known.find(({ result }) => result.outcome === 'problem')?.result;
    // The code of a refusal doesn't say which device it was, so its action comes from the last
    // trial and not from `actions`.
    const action = finding && (finding.code === MEDIA_PERMISSION_BLOCKED ? settings : needs.actions[finding.code]);
    // Keeps the finding from being shown twice. Without a finding each row stays.
    const isNews = ({ result }: KnownCheck) => result.code !== finding?.code;
    return (
      <SheetPage id="diagnosticsTitle" title="Diagnostics" close={() => sheet.close()}>
        {finding && (
          <section class="notice finding" aria-labelledby="finding" role="status">
            <Icon name="warn" />
            <h3 id="finding">{finding.happened}</h3>
            {finding.next && <p>{finding.next}</p>}
            {action && (
              <button class="primary" type="button" onClick={action.run}>
                {action.label}
              </button>
            )}
          </section>
        )}
        <ul class="checks">
          {known.filter(isNews).map(({ icon, title, result }) => (
            <li key={title} class="row">
              <RowName icon={icon} title={title} />
              <Outcome {...result} />
            </li>
          ))}
          {TRIALS.map(({ kind, icon, title, name }) => {
            const result = tried.get(kind);
            // The button is marked with `aria-disabled`, which keeps it in reach of the keyboard
            // but stops no clicks, so the click handler has to look at this as well.
            const isRunning = result === 'running';
            return (
              <li key={kind} class="row">
                <RowName icon={icon} title={title} />
                {result && !isRunning && result.outcome === 'ok' ? (
                  <Outcome {...result} />
                ) : (
                  <button
                    class="link-button row-end"
                    type="button"
                    aria-label={name}
                    aria-disabled={isRunning}
                    onClick={() => isRunning || void check(kind)}
                  >
                    {isRunning ? 'Checking…' : result ? 'Check again' : 'Check'}
                  </button>
                )}
              </li>
            );
          })}
        </ul>
      </SheetPage>
    );
  };
}

/**
 * The title can be a person's name, so `dir` lets its own letters decide the direction of writing.
 */
const RowName = ({ icon, title }: Pick<KnownCheck, 'icon' | 'title'>) => (
  <>
    <span class="row-icon">
      <Icon name={icon} />
    </span>
    <span class="row-title" dir="auto">
      {title}
    </span>
  </>
);

/**
 * The tick is for 'ok' alone. A problem or an unknown outcome stands as words without a sign.
 */
const Outcome = ({ outcome, happened }: CheckResult) => (
  <span class="row-end hint" role="status">
    {happened}
    {outcome === 'ok' && <Icon name="check" />}
  </span>
);
