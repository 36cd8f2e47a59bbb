import type { Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { savedEffects, saveEffects } from '../devices/effect-choices.ts';
import type { DeviceUse } from '../local-tracks.ts';
import type { CameraChoices, CameraReport } from './camera-orders.ts';
import { type CameraPipeline, type CameraPipelineNeeds, startCameraPipeline } from './camera-pipeline.ts';

/** How the person is seen on a call. */
export type CameraEffects = {
  /** Aborts when the call is over. */
  readonly signal: AbortSignal;
  readonly choices: CameraChoices;
  /** What becomes of the picture at the moment. Null while no camera is on. */
  readonly report: CameraReport | null;
  choose(changes: Partial<CameraChoices>): void;
  /** Gives what the call gets of this camera. */
  apply(camera: MediaStreamTrack, use: DeviceUse): Promise<MediaStreamTrack>;
  onChange(listener: () => void): () => void;
};

export type CameraEffectsNeeds = Omit<CameraPipelineNeeds, 'onReport'> & { readonly store: DeviceStore };

export function createCameraEffects(
  { signal }: Pick<Life, 'signal'>,
  { store, document, ...needs }: CameraEffectsNeeds,
): CameraEffects {
  const changes = createListeners();
  let choices = savedEffects(store);
  let report: CameraReport | null = null;
  let pipeline: CameraPipeline | null = null;

  /** A person who wants less to move on screen sees the sea, and no fish. */
  const calm = document.defaultView?.matchMedia('(prefers-reduced-motion: reduce)');
  const forCamera = () => ({ ...choices, fish: choices.fish && !calm?.matches });

  function become(next: CameraReport | null): void {
    report = next;
    changes.tell();
  }

  return {
    signal,
    get choices() {
      return choices;
    },
    get report() {
      return report;
    },
    choose(changed) {
      choices = { ...choices, ...changed };
      saveEffects(store, changed);
      pipeline?.choose(forCamera());
      changes.tell();
    },
    async apply(camera, use) {
      const own = startCameraPipeline(camera, forCamera(), use, { ...needs, document, onReport: become });
      pipeline = own;
      use.signal.addEventListener('abort', () => {
        if (pipeline !== own) return;
        pipeline = null;
        become(null);
      });
      await own.started;
      return own.track;
    },
    onChange: changes.add,
  };
}
