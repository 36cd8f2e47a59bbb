import { type Clock, every } from '../../../../lib/flow/clock.ts';
import { NEW_VIDEO, nextVideoAction } from './video-step.ts';

/** A picture as it is sent: of a camera, or of a screen. */
export type SentPicture = {
  readonly participant: string;
  readonly device: string;
  readonly role: 'camera' | 'screen';
  readonly isOwn: boolean;
  readonly track: MediaStreamTrack;
  /** Its sender says in the room that it is on. That may come late. */
  readonly isAdvertised: boolean;
  /** When something last came in, by any clock. */
  packetAt(): number;
};

/** One that there is something to see of. */
export type CallPicture = Omit<SentPicture, 'track' | 'packetAt' | 'isAdvertised'> & {
  readonly id: string;
  /** The same element for as long as it is the same picture. It is moved into its place, never made anew there. */
  readonly video: HTMLVideoElement;
};

/** Everybody's pictures, wherever they are shown. */
export type CallPictures = {
  /** All that may be seen. What of it has something to show, shows by itself: the room may hear late of that, or never. */
  follow(sent: readonly SentPicture[]): void;
  readonly shown: readonly CallPicture[];
  close(): void;
};

export type CallPicturesNeeds = {
  readonly document: Document;
  readonly clock: Clock;
  /** A picture has come or gone, or has another shape. */
  onChange(): void;
};

const LOOK_MS = 500;
/** So long the last picture stays while the next one begins. */
const KEPT_MS = 3000;

type Kept = {
  sent: SentPicture;
  video: HTMLVideoElement;
  before: { readonly video: HTMLVideoElement; readonly until: number } | null;
  state: typeof NEW_VIDEO;
  seen: { readonly frames: number; readonly packetAt: number };
};

const NOTHING_SEEN = { frames: 0, packetAt: 0 };

const hasFrame = ({ readyState, videoWidth }: HTMLVideoElement) => readyState >= 2 && videoWidth > 0;

export function createCallPictures({ document, clock, onChange }: CallPicturesNeeds): CallPictures {
  const kept = new Map<string, Kept>();
  /** What shows nothing, and what had come in when somebody last looked. */
  const dark = new Map<string, { readonly sent: SentPicture; readonly packetAt: number }>();

  function play(track: MediaStreamTrack): HTMLVideoElement {
    const video = document.createElement('video');
    video.muted = true;
    video.playsInline = true;
    // also while it stands nowhere yet: nobody looks at an empty picture
    video.srcObject = new MediaStream([track]);
    video.play().catch(() => {}); // it was taken away again
    for (const event of ['loadeddata', 'resize']) video.addEventListener(event, onChange);
    return video;
  }

  function end(video: HTMLVideoElement | undefined): void {
    if (!video) return;
    for (const event of ['loadeddata', 'resize']) video.removeEventListener(event, onChange);
    video.srcObject = null;
  }

  function begin(id: string, sent: SentPicture): void {
    dark.delete(id);
    kept.set(id, { sent, video: play(sent.track), before: null, state: NEW_VIDEO, seen: NOTHING_SEEN });
  }

  function drop(id: string, { video, before }: Kept): void {
    end(video);
    end(before?.video);
    kept.delete(id);
  }

  /** Its sender has switched it off. */
  function park(id: string, each: Kept): void {
    drop(id, each);
    dark.set(id, { sent: each.sent, packetAt: each.seen.packetAt });
  }

  /** What was there stays until the new stream shows something. */
  function rebind(each: Kept): void {
    if (hasFrame(each.video)) {
      end(each.before?.video);
      each.before = { video: each.video, until: clock.steadyMs() + KEPT_MS };
    } else end(each.video);
    each.video = play(each.sent.track);
    each.seen = { ...NOTHING_SEEN, packetAt: each.seen.packetAt };
  }

  function look(id: string, each: Kept): void {
    const { sent, video, before, seen } = each;
    if (before && (hasFrame(video) || clock.steadyMs() >= before.until)) {
      end(before.video);
      each.before = null;
    }
    const { totalVideoFrames, droppedVideoFrames } = video.getVideoPlaybackQuality();
    // the time of a live picture goes on when nothing comes any more
    const now = { frames: totalVideoFrames - droppedVideoFrames, packetAt: sent.packetAt() };
    const arriving = now.packetAt > seen.packetAt;
    each.seen = now;
    // on another page of the gallery: it rests, and goes on when it is turned to
    if (hasFrame(video) && !video.isConnected && !each.before) {
      video.pause();
      if (!arriving && !sent.isAdvertised) park(id, each);
      return;
    }
    const { action, state } = nextVideoAction(each.state, {
      arriving,
      // Firefox counts no frames of a live picture: there, packets that arrive count as movement
      moving: hasFrame(video) && (totalVideoFrames > 0 ? now.frames > seen.frames : arriving),
      advertised: sent.isAdvertised,
      visible: document.visibilityState === 'visible',
      at: clock.steadyMs(),
    });
    each.state = state;
    if (action === 'park') park(id, each);
    if (action === 'rebind') rebind(each);
  }

  const stopLooking = every(clock, LOOK_MS, () => {
    const before = shown();
    for (const [id, each] of kept) look(id, each);
    for (const [id, { sent, packetAt }] of dark) if (sent.packetAt() > packetAt) begin(id, sent);
    const after = shown();
    if (before.length !== after.length || before.some(({ video }, index) => video !== after[index]?.video)) onChange();
  });

  const shown = (): readonly CallPicture[] =>
    Array.from(kept, ([id, { sent, video, before }]) => {
      const { participant, device, role, isOwn } = sent;
      return { id, participant, device, role, isOwn, video: hasFrame(video) || !before ? video : before.video };
    }).filter(({ video }) => hasFrame(video));

  return {
    follow(sent) {
      const ids = new Set<string>();
      for (const each of sent) {
        const id = `${each.device}|${each.role}`;
        ids.add(id);
        const known = kept.get(id);
        if (known) {
          const isOther = known.sent.track !== each.track;
          known.sent = each;
          if (isOther) rebind(known);
        } else if (each.isAdvertised) begin(id, each);
        else dark.set(id, { sent: each, packetAt: dark.get(id)?.packetAt ?? each.packetAt() });
      }
      for (const id of dark.keys()) if (!ids.has(id)) dark.delete(id);
      for (const [id, each] of kept) if (!ids.has(id)) drop(id, each);
    },
    get shown() {
      return shown();
    },
    close() {
      stopLooking();
      for (const [id, each] of kept) drop(id, each);
    },
  };
}
