import type { CameraReport, FacePrivacyMode } from '../camera/camera-orders.ts';

type EffectStatus = {
  readonly text: string;
  /** `plain` says only what is seen anyway. */
  readonly kind: 'plain' | 'warning' | 'working' | 'broken';
};

/** What becomes of the room behind the person at the moment. Null while neither is seen. */
export function effectStatus({ choices, status, blurPath, error }: CameraReport): EffectStatus | null {
  const isBlind = blurPath === 'solid';
  if (choices.facePrivacy !== 'off') return null;
  if (choices.mode === 'off') return { kind: 'warning', text: 'The room behind you is going out as it is.' };
  if (status === 'degraded') {
    const seen = isBlind ? 'your backdrop or a plain cover' : 'your backdrop or a full blur';
    return {
      kind: 'broken',
      text: `Background effects have stopped working: ${error ?? 'the model would not load'}. Your camera is not being shown - only ${seen} is, while it keeps retrying.`,
    };
  }
  if (status === 'ready') return { kind: 'plain', text: 'Running.' };
  const covered = isBlind ? 'The picture is covered until it arrives.' : 'Everything is blurred until it arrives.';
  const meanwhile = choices.mode === 'replace' ? 'Your backdrop is covering the frame until it arrives.' : covered;
  return { kind: 'working', text: `Loading the background model. ${meanwhile}` };
}

/** What somebody must know who believes to be seen. Null while they are, and while they want to be hidden. */
export function hiddenNotice({ choices, untrustworthy, path, blurPath }: CameraReport): string | null {
  if (choices.facePrivacy !== 'off' || !untrustworthy) return null;
  if (path === 'cover') return 'Others see only your backdrop, not you. Background cut-outs are unavailable.';
  if (path !== 'blur-all') return null;
  return blurPath === 'solid'
    ? 'Others see a plain cover, not you. This browser cannot blur the camera picture.'
    : 'Others see a full blur, not you. Background cut-outs are unavailable.';
}

export const FACE_PRIVACY_WORDS: Readonly<Record<FacePrivacyMode, string | null>> = {
  off: null,
  mask: 'Picture covered: face detection is unavailable or found no face. Avatar is available.',
  avatar: 'Avatar: the whole camera picture is replaced. The camera stays on locally.',
};
