import type { ShareAreaMode } from '../../../lib/desktop-bridge.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import type { MainWindow, Shell } from '../shell/shell.ts';
import { companionFolder, createCompositorMarks } from './compositor-marks.ts';
import { createMarksOverlay } from './marks-overlay.ts';
import { createRedaction } from './redaction.ts';
import { createShareArea } from './share-area.ts';
import type { ShareTools } from './share-tools.ts';
import { followByShell, watchShareWindow } from './watch-window.ts';

export type ShareToolsNeeds = {
  readonly shell: Shell;
  /** The window of the call. */
  owner(): MainWindow | undefined;
  send(channel: string, ...values: readonly unknown[]): void;
};

export function createShareTools(mode: ShareAreaMode, { shell, owner, send }: ShareToolsNeeds): ShareTools {
  const area = createShareArea(mode, { shell, owner, send });
  if (mode === 'preview') return { area, compositor: createCompositorMarks(companionFolder(process.env)) };
  const redaction = createRedaction({ shell, clock: systemClock, send });
  const launch = followByShell(shell, systemClock);
  const marks = createMarksOverlay({
    shell,
    capture: () => redaction.capture,
    watch: (captureId, report) => watchShareWindow(captureId, report, { clock: systemClock, launch }),
    send,
  });
  return { area, redaction, marks };
}
