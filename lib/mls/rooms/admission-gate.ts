import { isHexKey } from '../../check.ts';
import type { Lock } from '../../flow/lock.ts';

const LOCK = 'quendle.qmls-grant-install.v1.';
const MOST_DEVICES = 64;

/**
 * Runs the work under the lock of each device. Callers who let devices into groups say "shared". A caller who ends what a device may do says
 * "exclusive", and never finds an admission half done.
 */
export async function withDeviceAdmissionGate<T>(
  lock: Lock,
  devices: readonly string[],
  mode: LockMode,
  work: () => Promise<T>,
): Promise<T> {
  const isGood = devices.length > 0 && devices.length <= MOST_DEVICES && devices.every(isHexKey);
  if (!isGood) throw new Error('Invalid MLS device admission gate binding.');
  // all callers take the locks in one order: so no two of them wait for each other
  const inOrder = [...new Set(devices)].sort();
  return inOrder.reduceRight((inner, device) => () => lock(LOCK + device, inner, mode), work)();
}
