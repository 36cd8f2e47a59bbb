import { expect, test } from 'vitest';
import type { Participant } from '../../session/people-view.ts';
import { devicesToReach } from './call-devices.ts';

const onCall = (participant: string, count: number, changes: Partial<Participant> = {}) => {
  const devices = Array.from({ length: count }, (_, index) => ({ device: `${participant} ${index}`, callProfile: 2 }));
  return { participant, agent: false, call: { id: 'call', since: 0, devices }, ...changes } as unknown as Participant;
};

test('a device reaches the people on its call, and not a thousand devices of one of them', () => {
  const people = [onCall('ann', 2), onCall('eve', 1000), onCall('program', 1, { agent: true }), onCall('ben', 1)];
  const reached = [...devicesToReach(people, 'call', 'ann 0').keys()];
  expect(reached.filter((device) => !device.startsWith('eve'))).toEqual(['ann 1', 'ben 0']);
  expect(reached.length).toBeLessThan(12);
  expect(devicesToReach(people, 'another call', 'ann 0').size).toBe(0);
});
