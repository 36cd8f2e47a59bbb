/*
 * Shows the steps of a tidy-up plan in a sheet, runs the plan when the person starts it, and fills
 * in the result of each step as it is reported. The state lives in the variables of `openTidyUp`;
 * whoever changes them calls `sheet.redraw()`, and the components below only render what they are
 * given. `run` brackets the work with the running state, while `tidyUp` turns success and failure
 * alike into a summary. If the dialog was closed in the meantime, that summary goes to `say`.
 */
import { messageOf } from '../../../lib/message-of.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { Status } from '../shell/status-line.ts';
import type { TidyUpPlan } from './tidy-up-plan.ts';
import { type StepId, type StepReport, type TidyUpStep, tidyUpSteps } from './tidy-up-steps.ts';
import {
  type StepStatus,
  type TidyUpSummary,
  tidyUpLimitTexts,
  tidyUpStepResultText,
  tidyUpStepStatus,
  tidyUpSummary,
} from './tidy-up-texts.ts';

export type TidyUpDialogNeeds = {
  readonly document: Document;
  readonly plan: TidyUpPlan;
  /** For whoever may end the room for everybody. */
  readonly endRoom: (() => Promise<void>) | undefined;
  /** For whoever has closed the dialog before it was over. */
  say(status: Status): void;
};

/** Tells what leaving a room without a trace consists of, and how each step goes. */
export function openTidyUp({ document, plan, endRoom, say }: TidyUpDialogNeeds): void {
  // A step without an entry has not reported yet. Both the mark of the current step and the
  // permission to close depend on that.
  const reports = new Map<StepId, StepReport>();
  let ends = false;
  let isRunning = false;
  let summary: TidyUpSummary | null = null;

  const sheet = openSheet(document, {
    id: 'tidyUpDialog',
    label: 'tidyUpTitle',
    focus: '#tidyUpCancel',
    view({ close }) {
      // The step list is computed from `ends` in each drawing, so ticking the box puts the 'end'
      // step on top at once, and unticking removes it.
      const chooseEnd = (chosen: boolean) => {
        ends = chosen;
        sheet.redraw();
      };
      // The variables are read inside this inner function, so that every drawing sees their
      // present values and not those from when the sheet opened.
      return () => (
        <TidyUp
          hasLeft={plan.hasLeft === true}
          reports={reports}
          isRunning={isRunning}
          summary={summary}
          chooseEnd={chooseEnd}
          steps={tidyUpSteps({ ...plan.steps, end: ends })}
          ends={endRoom ? ends : null}
          start={() => void sheet.stayOpenFor(run())}
          close={close}
        />
      );
    },
  });

  async function run(): Promise<void> {
    // Set and drawn before the first wait: the buttons disappear while it is true, so the plan
    // cannot be started a second time.
    isRunning = true;
    sheet.redraw();
    summary = await tidyUp();
    isRunning = false;
    // The person may have closed the dialog after the 'tabs' step. Then there is nothing to draw
    // or focus, and the outcome is told outside of it.
    if (!sheet.current()) return say({ kind: summary.isDone ? 'done' : 'problem', text: summary.text });
    // Has to come before the focus below, because the `#tidyUpDone` button is rendered only once
    // there is a summary and nothing is running.
    sheet.redraw();
    sheet.dialog.querySelector('#tidyUpResults')?.scrollIntoView({ block: 'nearest' });
    sheet.dialog.querySelector<HTMLElement>('#tidyUpDone')?.focus();
  }

  // A failed run does not reject here but gives a summary without `isDone`. `run` therefore gets
  // to reset `isRunning` after a failure as well.
  async function tidyUp(): Promise<TidyUpSummary> {
    try {
      const result = await plan.run({
        endRoom: ends ? endRoom : undefined,
        // A later report with the same id replaces the earlier one.
        progress(report) {
          reports.set(report.id, report);
          sheet.redraw();
        },
      });
      return tidyUpSummary(result);
    } catch (error) {
      console.warn('A room could not be tidied up:', error);
      const text = `The tidy-up stopped: ${messageOf(error)}. Steps marked above ran; the rest did not.`;
      return { heading: 'Tidy-up paused', text, remaining: [] };
    }
  }
}

type TidyUpProps = {
  readonly hasLeft: boolean;
  readonly steps: readonly TidyUpStep[];
  readonly reports: ReadonlyMap<StepId, StepReport>;
  readonly isRunning: boolean;
  readonly summary: TidyUpSummary | null;
  /** Null where that is no question. */
  readonly ends: boolean | null;
  readonly chooseEnd: (ends: boolean) => void;
  readonly start: () => void;
  readonly close: () => void;
};

function TidyUp({ hasLeft, steps, reports, isRunning, summary, ends, chooseEnd, start, close }: TidyUpProps) {
  const title = hasLeft ? 'Tidy up' : 'Leave and tidy up';
  // The first step in order that has no report. With the steps 'tabs', 'device' and 'check' and a
  // report for 'tabs' alone, it is 'device'; when all have reported, it is undefined and no row is
  // marked.
  const current = isRunning ? steps.find(({ id }) => !reports.has(id)) : undefined;
  // once the room is left, nothing more is asked of the person, and it may take half an hour
  const mayClose = !isRunning || reports.has('tabs');
  // The `role="status"` element is there from the start and empty until the summary comes, since
  // screen readers announce changes within a live region more reliably than a region that is newly
  // added.
  return (
    <SheetPage
      id="tidyUpTitle"
      title={title}
      {...(mayClose && { close })}
      buttons={<Buttons title={title} isRunning={isRunning} summary={summary} start={start} close={close} />}
    >
      <p class="hint">
        {hasLeft ? 'Ask the room’s relays' : 'Leave this room, ask its relays'} to delete what you left there, and ask
        the file server to delete the files this device shared. These steps run in this order:
      </p>
      <ol id="tidyUpSteps" class="steps">
        {steps.map((step) => (
          <Step key={step.id} step={step} report={reports.get(step.id)} isCurrent={step === current} />
        ))}
      </ol>
      {ends !== null && (
        <label id="tidyUpEndRow" class="check">
          <input
            type="checkbox"
            checked={ends}
            disabled={isRunning || summary !== null}
            onChange={({ currentTarget }) => chooseEnd(currentTarget.checked)}
          />
          End the room for everyone first. Everyone is taken out and every invite link stops working.
        </label>
      )}
      <div id="tidyUpResults" role="status">
        {summary && <Summary {...summary} />}
      </div>
      <section class="part" aria-labelledby="tidyUpLimitsTitle">
        <h3 id="tidyUpLimitsTitle">What nobody can delete</h3>
        <ul id="tidyUpLimits" class="hint">
          {tidyUpLimitTexts.map((text) => (
            <li key={text}>{text}</li>
          ))}
        </ul>
      </section>
    </SheetPage>
  );
}

type ButtonsProps = Pick<TidyUpProps, 'isRunning' | 'summary' | 'start' | 'close'> & { readonly title: string };

/**
 * Goes through three states: Cancel and start before the run, nothing during it, and a single
 * closing button afterwards. The start button does not come back after a failure, so another try
 * needs the dialog to be opened again.
 */
function Buttons({ title, isRunning, summary, start, close }: ButtonsProps) {
  if (isRunning) return null;
  if (summary) {
    return (
      <button id="tidyUpDone" class="primary" type="button" onClick={close}>
        {summary.isDone ? 'Done' : 'Close'}
      </button>
    );
  }
  return (
    <>
      <button id="tidyUpCancel" type="button" onClick={close}>
        Cancel
      </button>
      <button id="tidyUpRun" class="danger primary" type="button" onClick={start}>
        {title}
      </button>
    </>
  );
}

/**
 * `satisfies` makes the compiler demand a mark for each status, while `as const` keeps the exact
 * icon names as types.
 */
const MARKS = { done: 'check', partial: 'warn', skipped: 'info' } as const satisfies Record<StepStatus, string>;

type StepProps = {
  readonly step: TidyUpStep;
  readonly report: StepReport | undefined;
  readonly isCurrent: boolean;
};

/**
 * Without a report only the label is shown. Icon and `data-status` come from the same status, so
 * they agree.
 */
const Step = ({ step, report, isCurrent }: StepProps) => (
  <li data-step={step.id} aria-current={isCurrent ? 'step' : undefined}>
    <span class="step-mark">{report && <Icon name={MARKS[tidyUpStepStatus(report)]} />}</span>
    {step.label}
    {report && (
      <span class="tidyResult" data-status={tidyUpStepStatus(report)}>
        {tidyUpStepResultText(report)}
      </span>
    )}
  </li>
);

const Summary = ({ heading, text, remaining }: TidyUpSummary) => (
  <>
    <h3>{heading}</h3>
    <p>{text}</p>
    {remaining.length > 0 && (
      <ul id="tidyUpRemaining" class="hint">
        {remaining.map((line) => (
          <li key={line}>{line}</li>
        ))}
      </ul>
    )}
  </>
);
