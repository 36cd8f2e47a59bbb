import { runAttempt } from '../../../../../../lib/flow/attempt.ts';
import { type OwnWindow, openOwnWindow } from '../../../../shell/own-window.ts';
import type { Crop } from '../../../camera/worker/auto-framer.ts';
import type { ShareSource } from '../../own-share.ts';
import { shareByFrame } from './area-frame.tsx';
import { shareByPreview } from './area-preview.tsx';
import type { AreaShareNeeds } from './choose-area.ts';

/** So much of the display, and the page has itself in sight. */
const WHOLE = 0.9;

/** Shares a part of a screen, by a window that stays open as long as it is shared. */
export function areaShare(needs: AreaShareNeeds): ShareSource {
  const { page, desktop, boxes } = needs;
  let own: OwnWindow | null = null;
  let area: Crop | null = null;
  return {
    async start() {
      const opened = openOwnWindow(page, {
        title: 'Share an area',
        features: 'popup,width=900,height=600',
        address: 'about:blank#quendle-share-area',
      });
      if (!opened) throw new Error('The sharing frame could not be opened.');
      own = opened;
      // runs last: what was hidden stays so until the capture has ended
      opened.onClose(() => {
        desktop.shareAreaAction('close');
        boxes?.hide(false);
      });
      const changed = (next: Crop | null) => {
        area = next;
      };
      const choose = desktop.shareAreaMode === 'preview' ? shareByPreview : shareByFrame;
      const stream = await runAttempt(opened, (attempt) => choose(opened, attempt, needs, changed));
      // as the engine says it when somebody chooses nothing
      if (!stream) throw new DOMException('Sharing cancelled.', 'NotAllowedError');
      return stream;
    },
    stop: () => void own?.close(),
    isMirror: () => area !== null && area.width >= WHOLE && area.height >= WHOLE,
  };
}
