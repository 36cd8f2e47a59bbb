import type { RoomCall } from './room-call.ts';

const DEVICES = [
  ['mic', 'microphone'],
  ['camera', 'camera'],
] as const;

/** Turns off what this device gives into the call. Gives what was on, in words. */
export function stopOwnMedia({ own, share }: Pick<RoomCall, 'own' | 'share'>): readonly string[] {
  const devices = DEVICES.flatMap(([device, word]) => {
    if (!own?.tracks.isOn(device)) return [];
    own.tracks.turn(device, false);
    return word;
  });
  if (!share.isOn) return devices;
  share.stop();
  return [...devices, 'screen share'];
}
