import type { CheckResult } from '../diagnostics/check-result.ts';

/** Beside a problem that the status line tells: leads to the checks. Gives what shows it, or hides it without a finding. */
export function createFailureStrip(
  button: HTMLButtonElement,
  diagnose: (finding?: CheckResult) => void,
): (finding?: CheckResult) => void {
  let shown: CheckResult | undefined;
  button.addEventListener('click', () => diagnose(shown));
  return (finding) => {
    shown = finding;
    button.hidden = finding === undefined;
  };
}
