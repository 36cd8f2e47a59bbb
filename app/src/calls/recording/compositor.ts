/*
 * Draws a call onto a canvas that is never put on the page, and offers that canvas as one video
 * track. For each frame it asks `look` afresh, turns the answer into pairs of place and tile, and
 * paints every tile with the picture of a hidden video element or with a text. The video elements
 * are kept from frame to frame by their track and released when a frame no longer uses it. The
 * very first frame is drawn while the compositor is created, so its failure reaches the caller; a
 * later one pauses the drawing and goes to `onFailed`.
 */
import { clamp } from '../../../../lib/clamp.ts';
import { type Clock, every } from '../../../../lib/flow/clock.ts';
import { fitAspect, layoutGrid, type Rect } from '../stage/layout.ts';
import { SpeakerChooser } from '../stage/speaker-choice.ts';

export type RecordedPerson = {
  readonly id: string;
  readonly label: string;
  readonly camera: MediaStreamTrack | null;
  /** Stands where there is no picture. */
  readonly fallback: string;
  readonly isSpeaking: boolean;
  readonly isMuted: boolean;
};

export type RecordedScreen = Pick<RecordedPerson, 'label' | 'camera' | 'fallback'> & {
  readonly track: MediaStreamTrack | null;
};

/** What there is to see on the call at the moment. */
export type RecordedCall = {
  /** Which call it is. */
  readonly origin: string;
  readonly people: readonly RecordedPerson[];
  readonly share: RecordedScreen | null;
};

export type VideoLayout = 'gallery' | 'speaker' | 'screen-camera';

export type CompositorNeeds = {
  readonly layout: VideoLayout;
  readonly document: Document;
  readonly clock: Clock;
  /** Null once the call is gone. */
  look(): RecordedCall | null;
  /**
   * Called after the drawing has already been paused. The track is not stopped by this; that takes
   * `close`.
   */
  onFailed(reason: string): void;
};

/** Paints a call into one picture for its recording. */
export interface RecordingCompositor {
  readonly track: MediaStreamTrack;
  /**
   * Releases the hidden videos too, but leaves the track live, so that `resume` can go on with the
   * same one.
   */
  pause(): void;
  resume(): void;
  close(): void;
}

type Tile = {
  readonly track: MediaStreamTrack | null;
  readonly label: string;
  readonly text: string;
  readonly isSpeaking?: boolean;
};

/**
 * Fifteen frames a second make one due about every 67 ms.
 */
const [WIDTH, HEIGHT, FRAMES] = [1280, 720, 15];
const TITLE: Rect = { x: 20, y: 0, width: 1240, height: 46 };
const CONTENT: Rect = { x: 16, y: 52, width: 1248, height: 648 };
/**
 * Lies inside CONTENT: it ends at 976 + 280 = 1256 and 502 + 174 = 676, where CONTENT ends at 1264
 * and 700.
 */
const INSET: Rect = { x: 976, y: 502, width: 280, height: 174 };
/**
 * With more people than this, one further tile counts the rest, so a gallery has at most 25 tiles.
 */
const MOST_TILES = 24;
const BAND = 34;
/**
 * How old the last sign of a moving picture may be before text takes its place.
 */
const STALE_MS = 5000;
/** The file looks the same, whoever plays it in whatever theme. */
const COLOURS = { ground: '#10151d', tile: '#252e3d', band: '#10151de8', speaking: '#f49a42', text: 'white' } as const;
const NO_PICTURE = 'This browser cannot compose a video recording.';

export function createCompositor({ layout, document, clock, look, onFailed }: CompositorNeeds): RecordingCompositor {
  const canvas = document.createElement('canvas');
  canvas.width = WIDTH;
  canvas.height = HEIGHT;
  const pen = canvas.getContext('2d', { alpha: false });
  if (!pen || !canvas.captureStream) throw new Error(NO_PICTURE);
  const cameras = createHiddenVideos(document, clock);
  // Lives as long as the compositor, since each choice of a speaker is an update of the one
  // before.
  const speakers = new SpeakerChooser();
  let stopFrames: (() => void) | null = null;

  // The order counts: later tiles are painted over earlier ones, which is why the inset comes
  // after the screen.
  function tiles({ people, share }: RecordedCall): readonly (readonly [Rect, Tile])[] {
    if (layout === 'gallery') return galleryTiles(people);
    if (layout === 'speaker') {
      const speaking = new Set(people.filter(({ isSpeaking }) => isSpeaking).map(({ id }) => id));
      const { current } = speakers.update(
        speaking,
        people.map(({ id }) => id),
        clock.steadyMs(),
      );
      // The chosen id may be missing or belong to nobody on the call; then the waiting tile is
      // drawn.
      const speaker = people.find(({ id }) => id === current);
      return [[CONTENT, speaker ? tileOf(speaker) : { track: null, label: 'Waiting for a speaker', text: '' }]];
    }
    const label = share?.label ?? 'Selected screen share';
    const screen = { track: share?.track ?? null, label, text: share?.fallback ?? 'Share unavailable' };
    // Once there is a share, the inset is drawn even if its camera is null, and then shows the
    // text. Without a share there is no inset at all.
    const camera = share && { track: share.camera, label: `${label} · camera`, text: 'Camera off or unavailable' };
    return camera
      ? [
          [CONTENT, screen],
          [INSET, camera],
        ]
      : [[CONTENT, screen]];
  }

  function draw(pen: CanvasRenderingContext2D): void {
    const call = look();
    // From the timer this ends up in the catch of `drawNext`; during creation it goes to the
    // caller.
    if (!call) throw new Error('The originating call is no longer available.');
    pen.fillStyle = COLOURS.ground;
    pen.fillRect(0, 0, WIDTH, HEIGHT);
    write(pen, call.origin, TITLE, 22);
    const drawn = tiles(call);
    for (const [place, tile] of drawn) drawTile(pen, place, tile, cameras.of(tile.track));
    // Comes after the drawing, when it is known which tracks this frame used. The null of a tile
    // without a track matches no video.
    cameras.keepOnly(new Set(drawn.map(([, { track }]) => track)));
  }

  function drawNext(pen: CanvasRenderingContext2D): void {
    try {
      if (track.readyState !== 'live') throw new Error('The composed video track ended.');
      draw(pen);
    } catch (error) {
      console.warn('A recording’s picture could not be composed:', error);
      // First of all stops the timer: else the same failure would be reported again with every
      // frame.
      pause();
      onFailed('video composition failed');
    }
  }

  function pause(): void {
    stopFrames?.();
    stopFrames = null;
    // Nothing is in the empty set, so every hidden video is stopped.
    cameras.keepOnly(new Set());
  }

  function resume(): void {
    // A second timer would replace the function that stops the first, which then could not be
    // stopped any more.
    if (stopFrames || !pen) return;
    // The timer is set before the frame below is drawn, so that a failure in that frame can
    // already stop it through `pause`.
    stopFrames = every(clock, 1000 / FRAMES, () => drawNext(pen));
    drawNext(pen);
  }

  const track = trackOf(canvas.captureStream(FRAMES));
  // Not through `drawNext`, so that an error here is thrown to whoever creates the compositor.
  draw(pen);
  resume();
  return {
    track,
    pause,
    // The call inside goes to the function above, not to this method. An ended track cannot become
    // live again, so nothing is started for it.
    resume() {
      if (track.readyState === 'live') resume();
    },
    close() {
      pause();
      track.stop();
    },
  };
}

function trackOf(stream: MediaStream): MediaStreamTrack {
  const [track] = stream.getVideoTracks();
  if (!track) throw new Error('This browser did not provide a recording video track.');
  return track;
}

/**
 * Thirty people, for example, give 24 tiles of their own and one that says "6 more call devices",
 * laid out in a grid of 25.
 */
function galleryTiles(people: readonly RecordedPerson[]): readonly (readonly [Rect, Tile])[] {
  if (people.length === 0) return [[CONTENT, { track: null, label: 'Waiting for call participants', text: '' }]];
  const left = people.length - MOST_TILES;
  const shown = people.slice(0, MOST_TILES).map(tileOf);
  const rest = { track: null, label: `${left} more call devices`, text: 'Audio only: gallery limit reached' };
  const all = left > 0 ? [...shown, rest] : shown;
  const places = layoutGrid(CONTENT, all.length);
  return all.map((tile, index) => [places[index] as Rect, tile]);
}

const tileOf = ({ camera, label, fallback, isSpeaking, isMuted }: RecordedPerson): Tile => ({
  track: camera,
  label: isMuted ? `${label} · muted` : label,
  text: fallback,
  isSpeaking,
});

function drawTile(pen: CanvasRenderingContext2D, place: Rect, tile: Tile, picture: HTMLVideoElement | null): void {
  const { x, y, width, height } = place;
  pen.fillStyle = COLOURS.tile;
  pen.fillRect(x, y, width, height);
  // The picture gets only what is above the band, so the label never covers it.
  const free = { ...place, height: height - BAND };
  if (picture) {
    // Keeps the shape of the video. The width is above zero here, since `of` holds back a video
    // without one.
    const at = fitAspect(free, picture.videoWidth / picture.videoHeight);
    pen.drawImage(picture, at.x, at.y, at.width, at.height);
  } else {
    const text = tile.track ? 'Video unavailable or reconnecting' : tile.text;
    // Letters grow with the tile within limits: a tile 1248 wide gets 24 px instead of 56, the
    // inset of 280 gets 13 instead of 12.7.
    write(pen, text, free, clamp(width / 22, 13, 24));
  }
  pen.fillStyle = COLOURS.band;
  pen.fillRect(x, y + height - BAND, width, BAND);
  const band = { x: x + 8, y: y + height - BAND, width: width - 16, height: BAND };
  write(pen, tile.label, band, clamp(width / 30, 12, 20));
  if (!tile.isSpeaking) return;
  pen.strokeStyle = COLOURS.speaking;
  pen.lineWidth = 4;
  // A line of 4 px is centred on its path, so moving the path in by 2 keeps all of it inside the
  // tile.
  pen.strokeRect(x + 2, y + 2, width - 4, height - 4);
}

/**
 * Centres one line of text in the box and shortens it until it leaves 4 px free on either side.
 */
function write(pen: CanvasRenderingContext2D, text: string, { x, y, width, height }: Rect, size: number): void {
  pen.font = `${size}px sans-serif`;
  pen.fillStyle = COLOURS.text;
  pen.textAlign = 'center';
  pen.textBaseline = 'middle';
  // Split by code points, so that shortening does not cut a surrogate pair in half.
  const letters = [...text];
  let shown = text;
  while (letters.length > 1 && pen.measureText(shown).width > width - 8) {
    // The first round takes two letters away to make room for the ellipsis: "Choir" becomes
    // "Cho…", then "Ch…". At the latest the loop ends with the ellipsis alone.
    letters.pop();
    shown = `${letters.slice(0, -1).join('')}…`;
  }
  pen.fillText(shown, x + width / 2, y + height / 2);
}

/** One for each camera in the picture. What nobody sees is not decoded. */
function createHiddenVideos(document: Document, clock: Clock) {
  const videos = new Map<MediaStreamTrack, { readonly video: HTMLVideoElement; seenAt: number; stop(): void }>();

  function open(track: MediaStreamTrack) {
    const video = document.createElement('video');
    // Counts as stale until the first frame has come, because the distance to minus infinity is
    // above any limit.
    const entry = { video, seenAt: Number.NEGATIVE_INFINITY, stop: () => {} };
    video.muted = true;
    video.playsInline = true;
    video.srcObject = new MediaStream([track]);
    const see = () => {
      entry.seenAt = clock.steadyMs();
    };
    // frame reports rest while the window is hidden
    video.addEventListener('timeupdate', see);
    // Each request reports one frame only, so it is made again every time. `frame` holds the
    // newest handle, which `stop` needs for cancelling.
    let frame = video.requestVideoFrameCallback(function next() {
      see();
      frame = video.requestVideoFrameCallback(next);
    });
    entry.stop = () => {
      video.cancelVideoFrameCallback(frame);
      video.pause();
      video.srcObject = null;
    };
    video.play().catch(() => {}); // it was released again
    videos.set(track, entry);
    return entry;
  }

  return {
    /** Null while there is no picture to see. */
    of(track: MediaStreamTrack | null): HTMLVideoElement | null {
      // No video is opened for a track that is missing, ended, disabled or muted; the tile shows
      // text meanwhile.
      if (track?.readyState !== 'live' || !track.enabled || track.muted) return null;
      const { video, seenAt } = videos.get(track) ?? open(track);
      // The element would go on showing its last frame when a connection stalls. After five
      // seconds without a sign it is no longer used.
      const isFresh = clock.steadyMs() - seenAt <= STALE_MS;
      return isFresh && video.readyState >= video.HAVE_CURRENT_DATA && video.videoWidth > 0 ? video : null;
    },
    keepOnly(tracks: ReadonlySet<MediaStreamTrack | null>): void {
      // Deleting the current entry while walking through a Map is allowed and skips no other.
      for (const [track, { stop }] of videos) {
        if (tracks.has(track)) continue;
        stop();
        videos.delete(track);
      }
    },
  };
}
