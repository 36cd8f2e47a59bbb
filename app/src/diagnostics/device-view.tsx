/*
 * Draws the rows of a device report into an element, under a heading with a button to check again.
 * It keeps no state: the caller draws again with a new model, and Preact changes what differs.
 */
import { render } from 'preact';
import type { DeviceRow } from './device-report.ts';

export type DeviceModel = { readonly rows: readonly DeviceRow[]; readonly checked: string };

/**
 * One path for each state, in a box of 16 by 16. Lines without length, such as `h0`, appear as
 * dots if the style gives strokes round ends.
 */
const SIGNS: Readonly<Record<DeviceRow['state'], string>> = {
  waiting: 'M4 8h0M8 8h0M12 8h0',
  good: 'M3 8.5l3.5 3.5L13 4.5',
  problem: 'M8 3v5.5M8 12.5v0',
  absent: 'M4 8h8',
};

export function drawDevice(element: HTMLElement, { rows, checked }: DeviceModel, checkAgain: () => void): void {
  render(
    <>
      <div class="device-head">
        <h2 id="thisDeviceTitle">This device</h2>
        <span class="device-detail">{checked}</span>
        <button type="button" onClick={checkAgain}>
          Check again
        </button>
      </div>
      <ul>
        {rows.map(({ key, state, subject, detail, answer }) => (
          <li key={key} class={`device-row ${state}`}>
            <svg viewBox="0 0 16 16" aria-hidden="true">
              <path d={SIGNS[state]} />
            </svg>
            <span>{subject}</span>
            <span class="device-detail">{detail}</span>
            <span class="device-answer">{answer}</span>
          </li>
        ))}
      </ul>
    </>,
    element,
  );
}
