import type { DeviceUse } from '../local-tracks.ts';
import { openCameraEnds } from './camera-ends.ts';
import type { CameraChoices, CameraOrder, CameraReport } from './camera-orders.ts';
import workerUrl from './worker/camera-worker.ts?worker&url';

export type CameraPipelineNeeds = {
  readonly document: Document;
  readonly openWorker?: () => Worker;
  onReport(report: CameraReport): void;
};

export type CameraPipeline = {
  /** What others see. */
  readonly track: MediaStreamTrack;
  /** Resolves with the first picture that went out. */
  readonly started: Promise<unknown>;
  choose(choices: CameraChoices): void;
};

/** How much is seen of the person and their room. */
const exposure = ({ mode, facePrivacy }: CameraChoices): number =>
  facePrivacy === 'off' ? ['replace', 'blur', 'off'].indexOf(mode) + 1 : 0;

/**
 * Has the frames of a camera worked on in a worker, so that the page stays at hand. Whatever fails, what the camera sees goes out in
 * no other way. Throws where the engine cannot do that.
 */
export function startCameraPipeline(
  camera: MediaStreamTrack,
  first: CameraChoices,
  { signal, lost, failed }: DeviceUse,
  { document, openWorker = () => new Worker(workerUrl), onReport }: CameraPipelineNeeds,
): CameraPipeline {
  const { promise: started, resolve, reject } = Promise.withResolvers<void>();
  const { track, way } = openCameraEnds(camera, document, { signal });
  const worker = openWorker();
  const order = (what: CameraOrder, handedOver: Transferable[] = []) => worker.postMessage(what, handedOver);
  const tellHidden = () => order({ do: 'hidden', hidden: document.hidden });
  let choices = first;
  let number = 1;

  function hear(report: CameraReport): void {
    if (report.number > 0) resolve();
    if (report.number === number) track.enabled = true;
    onReport(report);
  }

  function fail(reason: string): void {
    const error = new Error(`The camera cannot be used: ${reason}`);
    reject(error);
    failed(error);
  }

  function end(): void {
    worker.terminate();
    track.stop();
    reject(signal.reason);
  }

  camera.addEventListener('ended', lost, { signal });
  worker.addEventListener('message', ({ data }: MessageEvent<CameraReport>) => hear(data), { signal });
  worker.addEventListener(
    'error',
    (event) => {
      event.preventDefault(); // the person is told, so it is no uncaught error of the page
      fail(event.message);
    },
    { signal },
  );
  document.addEventListener('visibilitychange', tellHidden, { signal });
  order({ do: 'start', number, choices, ...way }, Object.values(way));
  tellHidden();
  signal.addEventListener('abort', end);

  return {
    track,
    started,
    choose(next) {
      // frames that show more are still on their way
      if (exposure(next) < exposure(choices)) track.enabled = false;
      choices = next;
      number += 1;
      order({ do: 'choose', number, choices });
    },
  };
}
