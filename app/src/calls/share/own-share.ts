import type { LocalTrack } from '../../../../lib/calls/peers/media-slots.ts';
import { wouldMirrorItself } from './self-mirror.ts';

/** Where a shared picture comes from. */
export type ShareSource = {
  /** The person chooses what others see of their screen. */
  start(): Promise<MediaStream>;
  /** Ends what stands around it, and the choice if it has not been made. */
  stop(): void;
  /** Whether the page would film itself, where what is sent does not tell any more what was captured. */
  isMirror?(ownWindows: readonly string[]): boolean;
};

/** What this device shows of its screen, in whichever call it is on. */
export type OwnShare = {
  /** The picture, and the sound that goes with it where there is one. */
  readonly tracks: readonly LocalTrack[];
  /** What its button says: not yet while the person chooses. */
  readonly isOn: boolean;
  /** It would show itself here, smaller and smaller. */
  readonly isMirror: boolean;
  /** False when the person has chosen something else meanwhile. Fails when nothing can be shared. */
  start(source: ShareSource): Promise<boolean>;
  stop(): void;
};

export type OwnShareNeeds = {
  /** The program's own windows, as captures name them. */
  ownCaptureIds(): Promise<readonly string[]>;
  onChange(): void;
};

export function createOwnShare({ ownCaptureIds, onChange }: OwnShareNeeds): OwnShare {
  let source: ShareSource | null = null;
  let tracks: readonly LocalTrack[] = [];
  let ownWindows: readonly string[] = [];

  function stop(): void {
    const [ended, shown] = [source, tracks];
    if (!ended) return;
    // it may say itself that it has ended
    source = null;
    tracks = [];
    ended.stop();
    for (const { track } of shown) track.stop();
    onChange();
  }

  function show(stream: MediaStream): void {
    const [screen] = stream.getVideoTracks();
    if (screen?.readyState !== 'live') throw new Error('No screen picture was provided.');
    // letters are to be sharp, also where that takes a moment longer
    screen.contentHint = 'detail';
    screen.addEventListener('ended', () => tracks[0]?.track === screen && stop());
    const sound = stream.getAudioTracks().find(({ readyState }) => readyState === 'live');
    sound?.addEventListener('ended', () => {
      tracks = tracks.filter(({ track }) => track !== sound);
      onChange();
    });
    tracks = [{ role: 'screen', track: screen }, ...(sound ? [{ role: 'screen-audio', track: sound } as const] : [])];
    onChange();
  }

  return {
    get tracks() {
      return tracks;
    },
    get isOn() {
      return tracks.length > 0;
    },
    get isMirror() {
      const [screen] = tracks;
      if (!screen) return false;
      return source?.isMirror?.(ownWindows) ?? wouldMirrorItself(screen.track.getSettings(), ownWindows);
    },
    async start(next) {
      if (source) return false;
      source = next;
      let stream: MediaStream | null = null;
      try {
        stream = await next.start();
        ownWindows = await ownCaptureIds().catch(() => []);
        if (source === next) show(stream);
      } catch (error) {
        if (source === next) {
          stop();
          throw error;
        }
      } finally {
        if (source !== next) for (const track of stream?.getTracks() ?? []) track.stop();
      }
      return source === next;
    },
    stop,
  };
}
