import { expect, test } from 'vitest';
import { withDeviceAdmissionGate } from './admission-gate.ts';

const id = (number: number) => number.toString(16).padStart(64, '0');

test('callers take the lock of each device once, in the order in which all others do', async () => {
  const taken: string[] = [];
  const lock = async <T>(name: string, work: () => Promise<T>, mode?: LockMode) => {
    taken.push(`${mode} ${name}`);
    return work();
  };
  expect(await withDeviceAdmissionGate(lock, [id(2), id(1), id(2)], 'shared', async () => taken.length)).toBe(2);
  expect(taken).toEqual([1, 2].map((number) => `shared quendle.qmls-grant-install.v1.${id(number)}`));

  for (const devices of [[], ['Ann'], Array.from({ length: 65 }, (_, number) => id(number))]) {
    const admission = withDeviceAdmissionGate(lock, devices, 'exclusive', async () => 'in');
    await expect(admission).rejects.toThrow('Invalid MLS device admission gate binding.');
  }
});
