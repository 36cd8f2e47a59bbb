/*
 * Joins a room context, a kept recording and a call recording, with only the recorder itself
 * mocked, to check that nothing survives a room forgotten while it closes.
 */
import { expect, test, vi } from 'vitest';
import type { OpenRoom } from '../../open/open-room.ts';
import { createRoomContext } from '../../open/room-context.ts';
import { createKeptRecording } from './kept-recording.ts';
import { type CallRecordingNeeds, createCallRecording } from './record-call.ts';

const copy = { add() {}, remove: vi.fn() };
// The factory may refer to `copy` although mocks are hoisted, since it is read only when a
// recording starts.
vi.mock('./start-recording.ts', () => ({
  startRecording: async () => ({ copy, stop: async () => new File(['words'], 'call.webm') }),
}));

test('a recording that still runs as its room is forgotten goes with the room', async () => {
  const context = createRoomContext('link', 'Choir');
  const page = { window: { document: new EventTarget() }, showStatus() {} };
  const room = Object.assign(context, { session: { roomId: 'choir' }, page }) as unknown as OpenRoom;
  const kept = createKeptRecording();
  const recording = createCallRecording(room, { kept, notices: { refusal: null } } as unknown as CallRecordingNeeds);
  // leaving the call takes time, and comes first
  room.onClose(async () => {});
  recording.toggle();
  await expect.poll(() => recording.running).not.toBeNull();

  const closed = room.close();
  // `forgetRoom` gives up only what is already being finished, so the recording has to be stopped
  // before the closing is done.
  kept.forgetRoom('choir');
  await closed;
  await expect.poll(() => [kept.isFinishing, copy.remove.mock.calls.length]).toEqual([false, 1]);
  expect(kept.current).toBeNull();
});
