import { nowSeconds } from '../../../lib/flow/clock.ts';
import { part } from '../../../lib/flow/parts.ts';
import type { Person } from '../account/person.ts';
import { projectKeys } from '../notifications/host.ts';
import { shouldNotify } from '../notifications/notification-levels.ts';
import { chime, deliverNotices, mayNotify } from '../notifications/page-parts.ts';
import { personNotifications } from '../notifications/person-parts.ts';
import { pageAround } from '../open/person-parts.ts';
import { callOfWindow } from './page-parts.ts';
import { createKeptRecording } from './recording/kept-recording.ts';
import { createIncomingCalls } from './ring/incoming-calls.ts';

export const lastRecording = part('last recording', (person: Person) => {
  const recording = createKeptRecording();
  person.onClose(person.account.beforeEnd(() => (recording.isUnsaved ? 'Save or discard your recording' : null)));
  return recording;
});

export const incomingCalls = part('incoming calls', (person: Person) => {
  const page = pageAround.of(person);
  const { clock, lockIfFree } = page;
  const mayNow = mayNotify.of(page);
  const projectsOf = projectKeys.of(person);
  return createIncomingCalls({
    clock,
    person,
    deliver: deliverNotices.of(page),
    windowCall: callOfWindow.of(page),
    sound: chime.of(page),
    isHeard: (roomId) =>
      mayNow() && shouldNotify(person.records, roomId, person.pubkey, nowSeconds(clock), projectsOf(roomId)),
    onHeard: personNotifications.of(person).onChange,
    lockIfFree,
    channel: new BroadcastChannel('quendle.ring'),
  });
});
