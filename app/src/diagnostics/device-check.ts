/*
 * Tries out a microphone, a camera or the sound output and turns what happens into a
 * `CheckResult`. For sound it looks for an output and plays something; for the others it asks for
 * a stream and stops its tracks at once. What the devices or the player throw ends in one `catch`,
 * which chooses the result by the error's name.
 */
import { type CheckResult, checkResult } from './check-result.ts';
import type { DeviceAccess, DeviceKind } from './device-access.ts';

export type DeviceCheckNeeds = {
  readonly devices: Pick<MediaDevices, 'getUserMedia' | 'enumerateDevices'>;
  /** Plays something that can be heard. */
  playSound(): Promise<void>;
  readonly access: Pick<DeviceAccess, 'help'>;
  /** Ends the check. What opens later is switched off at once. */
  readonly signal: AbortSignal;
};

export const MEDIA_PERMISSION_BLOCKED = 'MEDIA_PERMISSION_BLOCKED';

/**
 * Held as `unknown` so that `includes` accepts the name of whatever was thrown.
 */
const REFUSED: readonly unknown[] = ['NotAllowedError', 'SecurityError'];
const MISSING: readonly unknown[] = ['NotFoundError', 'OverconstrainedError'];

const found = (outcome: CheckResult['outcome'], code: string, happened: string, next = '') =>
  checkResult('device', outcome, code, happened, next);

/** Opens the device for a moment. Nothing stays switched on, however the check ends. */
export async function checkDevice(kind: DeviceKind, needs: DeviceCheckNeeds): Promise<CheckResult> {
  const { devices, playSound, access, signal } = needs;
  try {
    if (kind === 'sound') {
      const all = await devices.enumerateDevices();
      // Playing might succeed with nothing there to be heard on, so an output has to be listed
      // first.
      if (!all.some((device) => device.kind === 'audiooutput')) return missing(kind);
      if (!signal.aborted) await playSound();
      return found('ok', 'DEVICE_READY', 'A bell was played');
    }
    const stream = await devices.getUserMedia(kind === 'camera' ? { video: true } : { audio: true });
    // Until its tracks are stopped, the stream would keep the device on.
    for (const track of stream.getTracks()) track.stop();
    return found('ok', 'DEVICE_READY', 'Works');
  } catch (error) {
    // errors of other windows are of other classes
    const { name } = error as { readonly name?: unknown };
    if (REFUSED.includes(name)) {
      return found('problem', MEDIA_PERMISSION_BLOCKED, `Quendle was denied access to the ${kind}.`, access.help(kind));
    }
    if (MISSING.includes(name)) return missing(kind);
    // Errors of any other name end here, a NotReadableError for example.
    console.warn('A device could not be checked:', error);
    const next = 'Close other programs that may use it, then check again.';
    return found('problem', 'DEVICE_BUSY', `The ${kind} could not be started.`, next);
  }
}

/**
 * `NAMES` is declared further down. That works because it is read when this is called, after the
 * module has loaded.
 */
const missing = (kind: DeviceKind) =>
  found('problem', 'DEVICE_MISSING', `No ${NAMES[kind]} was found.`, 'Connect one, then check again.');

/**
 * 'sound' needs other words here: 'No speaker or headphone was found.'
 */
const NAMES: Readonly<Record<DeviceKind, string>> = {
  microphone: 'microphone',
  camera: 'camera',
  sound: 'speaker or headphone',
};
