/*
 * Feeds made-up participants to devicesToReach and checks the keys of the map it returns, which
 * keep the order in which devices were chosen. Ann's first device is the one that asks, so it is
 * never among them. The crowds are sized to fill or pass the limits of 8 devices of a person and
 * 64 in all.
 */
import { expect, test } from 'vitest';
import type { Participant } from '../../session/people-view.ts';
import { devicesToReach } from './call-devices.ts';

const onCall = (participant: string, count: number, changes: Partial<Participant> = {}) => {
  const devices = Array.from({ length: count }, (_, index) => ({ device: `${participant} ${index}`, callProfile: 2 }));
  return { participant, agent: false, call: { id: 'call', since: 0, devices }, ...changes } as unknown as Participant;
};

test('a device connects with the people on its call, and not with a thousand devices of one of them', () => {
  const people = [onCall('ann', 2), onCall('eve', 1000), onCall('program', 1, { agent: true }), onCall('ben', 1)];
  const reached = [...devicesToReach(people, 'call', 'ann 0').keys()];
  expect(reached.filter((device) => !device.startsWith('eve'))).toEqual(['ann 1', 'ben 0']);
  // Eve counts for 8 of her 1000 devices, so with one of Ann and one of Ben there are 10.
  expect(reached.length).toBeLessThan(12);
  expect(devicesToReach(people, 'another call', 'ann 0').size).toBe(0);
});

test('programs hear the people who allow it, on the call or not, and take no place of a person', () => {
  const listener = { participant: 'program', agent: true, call: null, devices: ['ear'] } as unknown as Participant;
  const order = { agentsHear: () => true, isSpeaker: () => false, writers: () => [] };
  const reach = (people: readonly Participant[], callId?: string) => [
    ...devicesToReach(people, callId, 'ann 0', order).keys(),
  ];
  expect(reach([listener, onCall('ben', 1)], 'call')).toEqual(['ben 0', 'ear']);
  // Without a call id agents are left out too, although this order lets them hear.
  expect(reach([listener])).toEqual([]);
  const crowd = Array.from({ length: 64 }, (_, index) => onCall(`person${index}`, 1));
  // The 64 people fill every place, and agents are appended after them before the cut.
  expect(reach([listener, ...crowd], 'call')).not.toContain('ear');
});

test('a member who puts many fake people on a call keeps no one from being heard there', () => {
  const crowd = (count: number, name = 'eve') =>
    Array.from({ length: count }, (_, index) => onCall(`${name}${index}`, 8));
  const reach = (people: readonly Participant[], speakers: readonly string[], writers: readonly string[]) => {
    const order = {
      agentsHear: () => false,
      isSpeaker: (participant: string) => speakers.includes(participant),
      writers: () => writers,
    };
    const reached = devicesToReach(people, 'call', 'ann 0', order);
    expect(reached.size).toBe(64);
    return [...reached.keys()].filter((device) => !device.startsWith('eve'));
  };
  // a member who leaves and returns is the last in the room
  expect(reach([...crowd(60), onCall('ben', 1, { mic: 'ben 0' })], [], [])).toEqual(['ben 0']);
  // These are 102 first devices for 64 places, so Cid and Dan need to write or speak to get in.
  const late = [...crowd(100), onCall('cid', 3, { mic: 'cid 2' }), onCall('dan', 2)];
  expect(reach(late, [], ['cid', 'eve7', 'eve8'])).toEqual(['cid 2']);
  // Both of Dan's devices come in round -1. Cid's microphone device follows in round 0, right
  // behind the first one of eve7.
  expect(reach(late, ['dan'], ['eve7', 'cid'])).toEqual(['dan 0', 'dan 1', 'cid 2']);
});
