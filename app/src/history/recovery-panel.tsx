/*
 * Draws the recovery section from the current values of a `Recovery` and passes presses and
 * choices back to it. It keeps no state of its own: whether a run is on, the box and the report
 * are read at each rendering. `start` turns its failures into the status text, so the button does
 * not wait for its promise.
 */
import { Icon } from '../../../lib/ui/icons.tsx';
import { boxLabel, introduction, rowText, TEXTS } from './panel-texts.ts';
import type { Recovery } from './recovery.ts';

type RecoveryPanelProps = {
  readonly recovery: Recovery;
  /** Whether the person's signer can write to a box. */
  readonly canSeal: boolean;
};

export function RecoveryPanel({ recovery, canSeal }: RecoveryPanelProps) {
  // `box` can be null although `boxes` is not empty, when nothing was chosen and no box is the
  // person's own.
  const { isOn, boxes, box, report } = recovery;
  const isReady = canSeal && boxes.length > 0;
  // The signer is checked first, since no box helps without it. This text only stands in while the
  // recovery has no status, but the hint about cards depends on it even then.
  const status = !canSeal ? TEXTS.cannotSeal : !isReady ? TEXTS.noBox : introduction(recovery.windows);
  // The buttons stay during a run even if the last box drops out, so that it can be stopped. A
  // single box is shown as plain text only when it is also the selected one. Otherwise the list
  // appears with "Choose a box", and the start button is disabled until the person picks.
  return (
    <section id="historyRecovery" class="server" aria-labelledby="historyRecoveryTitle" data-runs={isOn || undefined}>
      <span class="server-icon">
        <Icon name="fetch" />
      </span>
      <h2 id="historyRecoveryTitle">Bring recent Nostr history home</h2>
      <p role="status">{recovery.status ?? status}</p>
      {status === TEXTS.noBox && <p class="hint">{TEXTS.whereCardsAre}</p>}
      {isOn && report && (
        <div class="server-meter">
          <progress aria-label="How much is done" max={1} value={report.share} />
        </div>
      )}
      {(isOn || isReady) && (
        <div class="server-buttons">
          {isOn ? (
            <button id="stopHistoryRecovery" type="button" onClick={recovery.stop}>
              Stop
            </button>
          ) : (
            <button
              id="recoverRecentHistory"
              class="primary"
              type="button"
              disabled={!box}
              onClick={() => void recovery.start()}
            >
              Bring the next windows home
            </button>
          )}
          {box && boxes.length === 1 ? (
            <p class="hint">{boxLabel(box)}</p>
          ) : (
            <select
              id="historyRecoveryBox"
              aria-label="Box"
              value={box?.node ?? ''}
              disabled={isOn}
              onChange={({ currentTarget }) => recovery.choose(currentTarget.value)}
            >
              {!box && <option value="">Choose a box</option>}
              {boxes.map((each) => (
                <option key={each.node} value={each.node}>
                  {boxLabel(each)}
                </option>
              ))}
            </select>
          )}
        </div>
      )}
      {!isOn && report && report.rows.length > 0 && (
        <details>
          <summary>Relays of the last run</summary>
          <ul id="historyRecoveryReport" class="hint">
            {report.rows.map((row) => (
              <li key={`${row.relay} ${row.class}`}>{rowText(row)}</li>
            ))}
          </ul>
        </details>
      )}
    </section>
  );
}
