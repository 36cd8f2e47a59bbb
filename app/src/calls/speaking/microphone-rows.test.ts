/*
 * Checks the rows for one person in each situation, from speaking to merely listening, with fixed
 * levels in place of real sound.
 */
import { expect, test } from 'vitest';
import type { Participant } from '../../../../lib/session/people-view.ts';
import { microphoneRows } from './microphone-rows.ts';

const CALL = { id: 'call', since: 0, devices: [] };
const person = (participant: string, mic: 'on' | 'muted' | null, call: Participant['call'] = CALL) =>
  ({
    participant,
    name: participant,
    call,
    mic: null,
    tracks: mic ? [{ role: 'mic', trackId: '1', device: participant, ...(mic === 'muted' && { muted: true }) }] : [],
  }) as unknown as Participant;

test('each microphone on the call says what comes from it, or why nothing does', () => {
  const people = [
    person('Ann', 'on'),
    person('Ben', 'muted'),
    person('Cem', null),
    person('Dee', 'on'),
    person('Eli', 'on'),
    person('Gil', null),
    person('Hal', 'on'),
  ];
  // Eli is missing here, so nothing is measured and he waits. Dee's 0.001 is measured but lies
  // under the 0.005 that counts as heard. Ben has a level, yet being muted outweighs it.
  const levels: Readonly<Record<string, number>> = { Ann: 0.25, Ben: 0.25, Dee: 0.001, Hal: 0.25 };
  const soundOf = (participant: string) => {
    const level = levels[participant];
    return level === undefined ? null : { level, waveform: [-0.1, 0.5] };
  };
  const listeners = ['Gil', 'Hal'];
  const rows = microphoneRows(
    [...people, person('Fay', 'on', null)],
    (name) => name,
    'call',
    soundOf,
    (name) => !listeners.includes(name),
  );
  // Ann's bar is the root of 0.25 doubled, so 100; Dee's comes to 6. In the trace, -0.1 is
  // magnified to -0.4 and lands at 16.4, while 0.5 is cut to 1 and lands at 1.0. Fay is on no call
  // and gets no row.
  expect(rows.map(({ label, state, level, trace }) => [label, state, level, trace])).toEqual([
    ['You', 'Speaking', 100, 'M0.0,16.4L128.0,1.0'],
    ['Ben', 'Muted', 0, 'M0 12H128'],
    ['Cem', 'Off', 0, 'M0 12H128'],
    ['Dee', 'Quiet', 6, 'M0 12H128'],
    ['Eli', 'Waiting', 0, 'M0 12H128'],
    ['Gil', 'Listen only', 0, 'M0 12H128'],
    ['Hal', 'Listen only', 0, 'M0 12H128'],
  ]);
});
