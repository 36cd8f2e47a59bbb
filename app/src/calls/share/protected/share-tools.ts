import type { QuendleDesktop } from '../../../../../lib/desktop-bridge.ts';
import type { Clock } from '../../../../../lib/flow/clock.ts';
import type { Life } from '../../../../../lib/flow/life.ts';
import type { CallMarks } from '../marks/call-marks.ts';
import type { ShareSource } from '../own-share.ts';
import { plainShare } from '../plain-share.ts';
import { areaShare } from './area/area.ts';
import { createRedactionBoxes, type RedactionBoxes } from './boxes/boxes.ts';
import { COVER_WORDS } from './boxes/cover-words.ts';
import { redactedShare } from './boxes/redacted-share.ts';
import { SURFACES } from './picture/plan.ts';
import { previewShare } from './preview/preview.tsx';

/** What lets a person show less than all of their screen. */
export type ShareTools = {
  /** Null where nobody can place them. */
  readonly boxes: RedactionBoxes | null;
  /** Why others see nothing of the screen at the moment. */
  readonly note: string | null;
  /** What is shared as a whole. Null when it is a part or a tab, or nobody knows. */
  readonly filmed: 'window' | 'screen' | null;
  whole(): ShareSource;
  area(marks: CallMarks): ShareSource;
  /** One window or tab, of which the person covers parts in a picture. */
  masked(): ShareSource;
};

export type ShareToolsNeeds = {
  readonly page: Window;
  readonly clock: Clock;
  /** Undefined in a browser. */
  readonly desktop: QuendleDesktop | undefined;
  onChange(): void;
  /** The share has ended for that. */
  failed(error: unknown): void;
};

export function createShareTools(life: Life, needs: ShareToolsNeeds): ShareTools {
  const { page, clock, desktop, onChange, failed } = needs;
  const boxes = desktop?.supportsRedaction ? createRedactionBoxes(life, { page, clock, desktop }) : null;
  let note: string | null = null;
  /** As it was captured. */
  let screen: MediaStreamTrack | undefined;
  if (boxes) life.onClose(boxes.onChange(onChange));

  const prepared = (withArea: boolean) => previewShare({ page, clock, withArea, failed });
  return {
    boxes,
    get note() {
      return boxes?.isHidden ? COVER_WORDS.hidden : note;
    },
    get filmed() {
      const surface = screen?.readyState === 'live' ? screen.getSettings().displaySurface : undefined;
      if (!surface) return null;
      return (boxes ? boxes.sourceOf(surface)?.kind : SURFACES[surface]) ?? null;
    },
    whole() {
      // the program has no tabs, with which the engine's list begins otherwise
      const plain = plainShare(page.navigator, desktop !== undefined);
      const noted: ShareSource = {
        ...plain,
        async start() {
          const captured = await plain.start();
          [screen] = captured.getVideoTracks();
          return captured;
        },
      };
      if (!boxes) return noted;
      return redactedShare(noted, {
        document: page.document,
        clock,
        boxes,
        failed,
        note(text) {
          note = text;
          onChange();
        },
      });
    },
    area: (marks) => (desktop ? areaShare({ page, clock, desktop, boxes, marks, failed }) : prepared(true)),
    masked: () => prepared(false),
  };
}
