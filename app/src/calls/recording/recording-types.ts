/** Tried in this order: other players know the first ones best. */
const TYPES = {
  audio: ['audio/webm;codecs=opus', 'audio/ogg;codecs=opus', 'audio/mp4'],
  video: [
    'video/webm;codecs=vp8,opus',
    'video/webm;codecs=vp9,opus',
    'video/mp4;codecs=avc1.42E01E,mp4a.40.2',
    'video/mp4',
  ],
} as const;

const ENDINGS: readonly (readonly [type: string, ending: string])[] = [
  ['video/mp4', 'mp4'],
  ['audio/mp4', 'm4a'],
  ['audio/ogg', 'ogg'],
];

/** In which the engine can record, or null. */
export const recordingType = (kind: keyof typeof TYPES): string | null =>
  typeof MediaRecorder === 'undefined'
    ? null
    : (TYPES[kind].find((type) => MediaRecorder.isTypeSupported(type)) ?? null);

/** `start` in milliseconds, as its day is here. */
export function recordingFileName(start: number, type: string): string {
  const date = new Date(start);
  const two = (value: number) => String(value).padStart(2, '0');
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-');
  const [, ending = 'webm'] = ENDINGS.find(([prefix]) => type.startsWith(prefix)) ?? [];
  return `call-recording-${day}-${two(date.getHours())}${two(date.getMinutes())}.${ending}`;
}
