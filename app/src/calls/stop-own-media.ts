import type { RoomCall } from './room-call.ts';

const DEVICES = [
  ['mic', 'microphone'],
  ['camera', 'camera'],
] as const;

/** Turns off what this device gives into the call. Gives what was on, in words. */
export function stopOwnMedia({ own, share }: Pick<RoomCall, 'own' | 'share'>): readonly string[] {
  const devices = DEVICES.flatMap(([device, word]) => {
    const wasOn = own?.tracks.isOn(device);
    // also one that the system has muted, and would give back
    own?.tracks.turn(device, false);
    return wasOn ? word : [];
  });
  if (!share.isOn) return devices;
  share.stop();
  return [...devices, 'screen share'];
}
