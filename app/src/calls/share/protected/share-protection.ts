import type { Life } from '../../../../../lib/flow/life.ts';
import type { ShareTools, ShareToolsNeeds } from './share-tools.ts';

/** What this computer offers of it. Nothing is loaded before the person uses some of it. */
export type ShareProtection = {
  readonly hasAreas: boolean;
  readonly hasBoxes: boolean;
  readonly hasMasks: boolean;
  readonly tools: ShareTools | null;
  load(): Promise<ShareTools>;
};

/** Null where there is nothing. */
export function offerShareProtection(life: Life, needs: ShareToolsNeeds): ShareProtection | null {
  const offer = offerOf(needs);
  if (!Object.values(offer).some(Boolean)) return null;
  let tools: ShareTools | null = null;
  return {
    ...offer,
    get tools() {
      return tools;
    },
    async load() {
      const { desktop } = needs;
      const [{ createShareTools }] = await Promise.all([
        import('./share-tools.ts'),
        // by its answer it is ready to place the windows of these tools
        desktop?.supportsRedaction ? desktop.redactionState() : null,
      ]);
      tools ??= createShareTools(life, needs);
      return tools;
    },
  };
}

function offerOf({ desktop, page }: ShareToolsNeeds) {
  if (desktop) return { hasAreas: desktop.supportsShareArea, hasBoxes: desktop.supportsRedaction, hasMasks: false };
  // what is captured is painted frame by frame, and only Chromium gives the frames of a track
  const canPaint = 'MediaStreamTrackGenerator' in page && Boolean(page.navigator.mediaDevices?.getDisplayMedia);
  return { hasAreas: canPaint, hasBoxes: false, hasMasks: canPaint };
}
