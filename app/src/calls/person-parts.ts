import { nowSeconds } from '../../../lib/flow/clock.ts';
import { part } from '../../../lib/flow/parts.ts';
import { whenIdle } from '../../../lib/flow/when-idle.ts';
import type { Person } from '../account/person.ts';
import { formatFileSize } from '../files/file-size.ts';
import { projectKeys } from '../notifications/host.ts';
import { shouldNotify } from '../notifications/notification-levels.ts';
import { chime, deliverNotices, mayNotify } from '../notifications/page-parts.ts';
import { personNotifications } from '../notifications/person-parts.ts';
import { pageAround } from '../open/person-parts.ts';
import { isRoomOver, loadSavedRoom } from '../records/saved-room.ts';
import { callOfWindow } from './page-parts.ts';
import { createKeptRecording, type KeptRecording } from './recording/kept-recording.ts';
import { createRecordingDisk } from './recording/recording-on-disk.ts';
import { broughtBackText } from './recording/recording-words.ts';
import { createIncomingCalls } from './ring/incoming-calls.ts';

export const recordingDisk = part('recordings on the disk', (person: Person) => {
  const { largeRecords, lockIfFree } = pageAround.of(person);
  return createRecordingDisk({ records: person.records, largeRecords, lockIfFree });
});

export const lastRecording = part('last recording', (person: Person) => {
  const recording = createKeptRecording();
  person.onClose(person.account.beforeEnd(() => (recording.isUnsaved ? 'Save or discard your recording' : null)));
  person.onClose(whenIdle(() => void bringBackRecording(person, recording)));
  return recording;
});

/** Offers what was recorded before the program ended without a word. */
async function bringBackRecording(person: Person, recording: KeptRecording): Promise<void> {
  const { clock, showStatus } = pageAround.of(person);
  try {
    const left = await recordingDisk.of(person).findLeft();
    if (!left || !person.current()) return;
    const room = loadSavedRoom(person.records, left.roomId);
    // a room that has destroyed itself takes the recording along
    if (room?.destruct && isRoomOver(room, nowSeconds(clock))) return;
    const { finishFile } = await import('./recording/finish-file.ts');
    const file = await recording.finish(left.roomId, left.read().then(finishFile), left.copy);
    if (file) showStatus({ kind: 'done', text: broughtBackText(formatFileSize(file.size)) });
  } catch (error) {
    console.warn('A recording could not be read from the disk:', error);
  }
}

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
