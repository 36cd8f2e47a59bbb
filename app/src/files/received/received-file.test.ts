import { resolveObjectURL } from 'node:buffer';
import { expect, test, vi } from 'vitest';
import type { QuendleDesktop } from '../../../../lib/desktop-bridge.ts';
import { sealEnvelope } from '../../../../lib/files/envelope.ts';
import { blobSha256Hex } from '../../../../lib/files/envelope-blob.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createDesktopViewer } from './desktop-viewer.ts';
import { createReceivedFile } from './received-file.ts';
import type { DecodePicture } from './shown-picture.ts';

const MEBIBYTE = 1_048_576;
const PNG = new Uint8Array([...Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), ...new Array(2 * MEBIBYTE).fill(7)]);

type Given = { readonly bytes: Uint8Array; readonly name: string; readonly type: string };

/** A file in a message, the server that has it, and the desktop program's viewer. `ofGroup` gives it instead of a server. */
function receive(
  file: Given,
  answer?: () => Response | undefined,
  host = 'files.example',
  ofGroup?: (envelope: Blob) => Promise<Blob>,
) {
  const { envelope, sha256, key, name, type } = sealEnvelope(file.bytes, file);
  const bridge = {
    beginAttachment: vi.fn<QuendleDesktop['beginAttachment']>(async () => 'viewer'),
    writeAttachment: vi.fn<QuendleDesktop['writeAttachment']>(async () => true),
    closeAttachment: vi.fn(async () => {}),
  };
  const confirm = vi.fn(async () => false);
  const save = vi.fn<(file: Blob, name: string) => void>();
  const keep = vi.fn(async () => {});
  const decodePicture = vi.fn<DecodePicture>(async () => null);
  const clock = createFakeClock();
  const body = new Uint8Array(envelope);
  const copies = new Map<string, Blob>();
  const received = createReceivedFile(
    {
      confirm,
      save,
      copy() {},
      ownServer: () => ({ origin: 'https://own.example', host: 'own.example', keep }),
      viewer: createDesktopViewer(bridge),
      decodePicture,
      clock,
      fetchFromGroup: () => ofGroup?.(new Blob([body])) ?? null,
      kept: {
        get: async (hash) => copies.get(hash) ?? null,
        keep: async (hash, envelope) => void copies.set(hash, envelope),
      },
      giveBack: async () => {},
      fetch: async () => answer?.() ?? new Response(body),
    },
    { attachment: { url: `https://${host}/${sha256}`, sha256, key, name, type }, sender: 'Ann' },
    () => {},
  );
  return { received, bridge, decodePicture, clock, confirm, save, keep, sha256, copies };
}

test('a picture that can stand in its message opens no window before it is pressed', async () => {
  const { received, bridge, decodePicture } = receive({ bytes: PNG, name: 'cat.png', type: 'image/png' });
  const picture = { address: URL.createObjectURL(new Blob()), size: [30, 20] } as const;
  decodePicture.mockResolvedValueOnce(picture);
  await received.open();
  expect(received.state).toMatchObject({ at: 'open', picture });
  expect(bridge.beginAttachment).not.toHaveBeenCalled();
  await received.view();
  expect(bridge.beginAttachment).toHaveBeenCalledOnce();
  received.close();
  expect(resolveObjectURL(picture.address)).toBeUndefined();
});

test('a second press does not stop the file that the first one has just opened', async () => {
  const { received, clock } = receive(
    { bytes: PNG, name: 'cat.png', type: 'image/png' },
    () => new Promise(() => {}) as never,
  );
  void received.open();
  expect(received.state).toMatchObject({ canStop: false });
  received.stop();
  await clock.pass(300);
  expect(received.state).toMatchObject({ at: 'opening', canStop: true });
  received.stop();
  expect(received.state).toEqual({ at: 'closed', problem: null });
});

test('a picture goes to the viewer piece by piece, and leaves it with its message', async () => {
  const { received, bridge } = receive({ bytes: PNG, name: 'cat.png', type: 'image/png' });
  await received.open();
  const about = { name: 'cat.png', kind: 'image', type: 'image/png', size: PNG.length };
  expect(bridge.beginAttachment).toHaveBeenCalledExactlyOnceWith(about);
  const pieces = bridge.writeAttachment.mock.calls.map(([, piece, finish]) => [piece.length, finish]);
  expect(pieces).toEqual([
    [MEBIBYTE, false],
    [MEBIBYTE, false],
    [8, false],
    [0, true],
  ]);
  received.close();
  expect(bridge.closeAttachment).toHaveBeenCalledWith('viewer');
});

test('a viewer that fails says so, and the file can still be saved', async () => {
  const { received, bridge, save } = receive({ bytes: PNG, name: 'cat.png', type: 'image/png' });
  bridge.writeAttachment.mockResolvedValueOnce(false);
  await received.open();
  expect(received.state).toMatchObject({ problem: 'The secure viewer could not receive the attachment.' });
  await received.save();
  expect(save.mock.calls[0]?.[0].size).toBe(PNG.length);
});

test('a copy for the person’s own server stays encrypted', async () => {
  const { received, keep, sha256 } = receive({ bytes: PNG, name: 'cat.png', type: 'image/png' });
  await received.open();
  keep.mockRejectedValueOnce(new Error('It is full.'));
  await received.keep();
  expect(received.state).toMatchObject({ kept: { status: 'error', detail: 'It is full.' } });
  await received.keep();
  expect(received.state).toMatchObject({ kept: { status: 'saved' } });
  const [envelope, hash] = keep.mock.lastCall as unknown as [Blob, string];
  expect([await blobSha256Hex(envelope), hash]).toEqual([sha256, sha256]);
});

test('a program is saved after a question only, and one in disguise never', async () => {
  const script = receive({ bytes: Buffer.from('#!/bin/sh\n'), name: 'run.sh', type: 'application/x-sh' });
  await script.received.open();
  await script.received.save();
  expect(script.confirm).toHaveBeenCalledOnce();
  expect(script.save).not.toHaveBeenCalled();
  script.confirm.mockResolvedValueOnce(true);
  await script.received.save();
  expect(script.save).toHaveBeenCalledOnce();

  const disguised = receive({ bytes: Buffer.from('MZ and more'), name: 'report.pdf', type: 'application/pdf' });
  await disguised.received.open();
  await disguised.received.save();
  expect(disguised.received.state).toMatchObject({ file: { decision: { tier: 'block' } } });
  expect([disguised.confirm, disguised.save].some(({ mock }) => mock.calls.length > 0)).toBe(false);
});

test.each([
  ['is gone', () => new Response(null, { status: 404 }), 'files.example no longer has this file.'],
  ['is another', () => new Response('something else'), /sent another file than the one in this message/],
  [
    'cannot be reached',
    () => Promise.reject(new TypeError('Failed to fetch')) as never,
    /^Couldn’t reach files\.example/,
  ],
])('a file that %s can be tried again', async (_, answer, sentence) => {
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  const { received } = receive({ bytes: Buffer.from('hello'), name: 'a.txt', type: 'text/plain' }, answer);
  await received.open();
  expect(received.state).toEqual({ at: 'closed', problem: expect.stringMatching(sentence) });
});

test('a file opens again when its server has dropped it, and when only the copy on this device is damaged', async () => {
  let isGone = false;
  const answer = () => (isGone ? new Response(null, { status: 404 }) : undefined);
  const note = { bytes: Buffer.from('hello'), name: 'a.txt', type: 'text/plain' };
  const { received, sha256, copies } = receive(note, answer);
  const opens = async () => {
    await received.open();
    expect(received.state).toMatchObject({ at: 'open', text: { text: 'hello' } });
    received.close();
  };
  await opens();
  isGone = true;
  await opens();
  isGone = false;
  copies.set(sha256, new Blob(['damaged']));
  await opens();
});

test('a file that lies on a computer of the group opens again while that is off', async () => {
  let isOn = true;
  const note = { bytes: Buffer.from('hello'), name: 'a.txt', type: 'text/plain' };
  const { received } = receive(note, undefined, 'node.example', async (envelope) => {
    if (!isOn) throw new Error('None of the group’s computers can be reached.');
    return envelope;
  });
  for (isOn of [true, false]) {
    await received.open();
    expect(received.state).toMatchObject({ at: 'open', text: { text: 'hello' } });
    received.close();
  }
});

test('a file says at once when its server has closed', () => {
  const { received } = receive(
    { bytes: PNG, name: 'cat.png', type: 'image/png' },
    undefined,
    'files-zero.quendle.invalid',
  );
  expect(received.state).toMatchObject({ problem: 'This file is no longer on files-zero.quendle.invalid.' });
});
