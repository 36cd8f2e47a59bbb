import type { BlurPath } from './blur-path.ts';
import type { CameraEnds } from './camera-ends.ts';

/** What page and camera worker say to each other. */

export const EFFECT_MODES = ['blur', 'off', 'replace'] as const;
/** What becomes of the room behind the person. */
export type EffectMode = (typeof EFFECT_MODES)[number];

export const FACE_PRIVACY_MODES = ['off', 'mask', 'avatar'] as const;
export type FacePrivacyMode = (typeof FACE_PRIVACY_MODES)[number];

export type CameraChoices = {
  readonly mode: EffectMode;
  /** From 0 to 1. */
  readonly strength: number;
  /** The id of a backdrop. */
  readonly background: string;
  readonly fish: boolean;
  readonly framing: boolean;
  readonly facePrivacy: FacePrivacyMode;
  /** Others see the middle of the picture, as high as a phone that stands upright. */
  readonly portrait?: true;
};

/** Each choice has a number, which the report repeats once it holds. */
export type CameraOrder =
  | (NumberedChoices & { readonly do: 'start' } & CameraEnds['way'])
  | (NumberedChoices & { readonly do: 'choose' })
  | { readonly do: 'hidden'; readonly hidden: boolean };

type NumberedChoices = { readonly number: number; readonly choices: CameraChoices };

/** What became of a frame: it went out as it is, with the person cut out, as the backdrop alone, or blurred as a whole. */
export type CameraPath = 'passthrough' | 'composite' | 'cover' | 'blur-all';

/** The state of the part that tells the person from the room behind them. */
export type CutOutStatus = 'idle' | 'loading' | 'ready' | 'degraded';

export type CameraReport = {
  /** The number of the choice that holds: a frame made by it has gone out, and none follows that was made before. */
  readonly number: number;
  readonly choices: CameraChoices;
  readonly status: CutOutStatus;
  readonly error: string | null;
  readonly path: CameraPath;
  readonly blurPath: BlurPath;
  /** Cut-outs failed, and have not worked for long since. */
  readonly untrustworthy: boolean;
  readonly stats: CameraStats;
};

export type CameraStats = {
  /** Frames since the start, by what became of them. */
  readonly frames: Readonly<Record<CameraPath, number>>;
  /** Both of the last second. */
  readonly fps: number;
  readonly frameCostMs: number;
};
