/*
 * Drives `createAttachFlow` through what a writer can do with the files of one message: add,
 * remove, send, retry, change server, leave the room. `writeMessage` builds the flow around a fake
 * upload that stays open until a test calls its `end`, and around a `world` that tests change
 * midway. Results are read from the draft's tray. A test ends an upload, lets `settle` run the
 * pending promise steps, and only then looks at what followed.
 */
import { expect, test } from 'vitest';
import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { nextServer } from '../../../../lib/files/blossom-address.ts';
import { FileServerError } from '../../../../lib/files/file-server-error.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { HoldReason } from '../group-storage/group-storage-error.ts';
import type { FileDestination } from '../storage-plan.ts';
import { createAttachFlow, type UploadFile } from './attach-files.ts';
import { EMPTY_TRAY, readyAttachments, withAttachments } from './file-tray.ts';
import { fileNotice, fileStateText } from './tray-model.ts';

const SERVER = { kind: 'server', origin: 'https://files.example', via: 'typed' } as const;
/**
 * The same origin as `SERVER`, but only offered: `add` starts no upload for this kind, while for
 * `SERVER` it starts one at once.
 */
const OFFERED = { kind: 'default', origin: 'https://files.example' } as const;

const text = (name: string, content = 'words') => new File([content], name, { type: 'text/plain' });
/** Its size alone counts here. */
const sized = (name: string, size: number) => Object.defineProperty(text(name), 'size', { value: size });
/**
 * The hash is the file's name, so a test can put a name into `world.lost` or find it in `dropped`.
 */
const refTo = (name: string): AttachmentRef => ({
  url: `https://files.example/${name}`,
  sha256: name,
  key: 'k',
  name,
  size: 65_608,
});

/** A message box and a server that answers when the test says so. */
function writeMessage({ destination = SERVER }: { destination?: FileDestination } = {}) {
  const draft = {
    files: EMPTY_TRAY,
    keepFiles(files: typeof EMPTY_TRAY) {
      draft.files = files;
    },
  };
  const room = new AbortController();
  const uploads: {
    readonly name: string;
    readonly origin: string | false;
    readonly signal: AbortSignal;
    end(error?: unknown, waits?: HoldReason): void;
  }[] = [];
  const upload: UploadFile = ({ name }, place, { signal, onProgress }) =>
    new Promise((resolve, reject) => {
      // Reporting progress before anything is awaited puts the file into the state `uploading` at
      // once, so tests can read it right after `finish` or `retry`.
      onProgress({ step: 'Encrypting', done: 0 });
      uploads.push({
        name,
        origin: 'origin' in place && place.origin,
        signal,
        end: (error, waits) => (error ? reject(error) : resolve({ attachment: refTo(name), ...(waits && { waits }) })),
      });
    });
  // The flow asks for these values through functions each time, so a change here counts from its
  // next step on.
  const world = { destination, online: true, lost: new Set<string>(), servers: ['https://files.example'] };
  const dropped: string[] = [];
  const flow = createAttachFlow({
    draft,
    upload,
    clock: createFakeClock(),
    signal: room.signal,
    waiting: { isLost: (sha256) => world.lost.has(sha256), drop: (hashes) => void dropped.push(...hashes) },
    destination: () => world.destination,
    chooseDefault(origin) {
      world.destination = { kind: 'server', origin, via: 'default' };
    },
    nextServer: (origin) => nextServer(origin, world.servers),
    chooseNamed(origin) {
      world.destination = { kind: 'server', origin, via: 'typed' };
    },
    isOnline: () => world.online,
    lostServer: false,
    askForExisting: async () => refTo('old.txt'),
    chooseServer: async () => {
      world.destination = { ...SERVER, origin: 'https://other.example' };
    },
  });
  return {
    draft,
    room,
    uploads,
    world,
    flow,
    dropped,
    states: () => draft.files.files.map(({ name, state }) => `${name} ${state}`),
    problem: () => draft.files.problem,
  };
}

/**
 * A timer fires only after the queued promise callbacks have run, including the one that clears
 * the flow's finished job. Before that, another `finish` would just return the old job.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve));

test('to a server that the person never chose, files go with the message and not before', async () => {
  const { flow, uploads, world, states, draft } = writeMessage({ destination: OFFERED });
  flow.add([text('a.txt'), text('b.txt')]);
  await settle();
  expect(uploads).toHaveLength(0);

  const sent = flow.finish();
  // Sending turns the offered server into the chosen one before the first upload starts.
  expect(world.destination).toMatchObject({ kind: 'server', via: 'default' });
  expect(states()).toEqual(['a.txt uploading', 'b.txt chosen']);
  uploads[0]?.end();
  await settle();
  // This upload exists only now: files go one after the other, so `b.txt` had to wait for `a.txt`
  // to end.
  uploads[1]?.end();
  expect(await sent).toBe(true);
  expect(readyAttachments(draft.files).map(({ name }) => name)).toEqual(['a.txt', 'b.txt']);
});

test('a message waits as long as one of its files cannot go, and the tray says why', async () => {
  const { flow, uploads, world, states, problem, draft } = writeMessage();
  flow.add([text('empty.txt', ''), sized('film.mp4', 300_000_000)]);
  const reasons = draft.files.files.map((file) => (file.state === 'refused' ? file.reason : null));
  // Sizes count in steps of 1024: 300,000,000 / 1,048,576 gives 286.1.
  expect(reasons).toEqual(['empty.txt is empty.', 'film.mp4 is 286.1 MB. A file can be up to 256 MB.']);
  // Refused files are never uploaded, but they are not `ready` either, and that holds the message
  // back.
  expect(await flow.finish()).toBe(false);
  for (const { source } of draft.files.files) flow.remove(source);

  flow.add([text('a.txt')]);
  uploads[0]?.end(new FileServerError('The server answered 507.', { status: 507 }));
  await settle();
  expect(states()).toEqual(['a.txt chosen']);
  expect(problem()).toMatchObject({ text: expect.stringContaining('didn’t take a.txt'), retry: true });
  world.online = false;
  expect(await flow.finish()).toBe(false);
  expect(problem()?.text).toMatch(/^You’re offline/);

  // One file is there already, so four more would make five. None of them is taken, not even the
  // three that would fit.
  flow.add(['b', 'c', 'd', 'e'].map((name) => text(name)));
  expect(states()).toEqual(['a.txt chosen']);
  expect(problem()?.text).toBe('A message can carry up to 4 files.');
  // those of an unsent message that came back
  draft.files = withAttachments(draft.files, ['1', '2', '3', '4'].map(refTo));
  // One and four make five again. `finish` counts before it uploads, so the number of uploads
  // stays at one.
  expect(await flow.finish()).toBe(false);
  expect(uploads).toHaveLength(1);
});

test('a file that one server is too small for can go to another', async () => {
  const { flow, states, draft } = writeMessage({ destination: { ...OFFERED, maxBytes: 1_048_576 } });
  // fits by itself, and not in its envelope
  flow.add([sized('film.mp4', 1_048_000)]);
  const [film] = draft.files.files;
  // The file is 576 bytes below the limit of 1,048,576 and is refused all the same.
  expect(film?.state === 'refused' && film.reason).toBe('files.example takes files up to 1 MB. film.mp4 is 1023 KB.');
  await flow.chooseServer();
  // Choosing a server only judges the files again. The upload still waits for the person to send.
  expect(states()).toEqual(['film.mp4 chosen']);
});

test('a file that one server refuses goes to the next one as soon as the person presses its name', async () => {
  const { flow, uploads, world, problem, states } = writeMessage({ destination: OFFERED });
  world.servers.push('https://second.example', 'https://third.example');
  const [first, second, third] = world.servers;
  const refuse = async () => {
    uploads.at(-1)?.end(new FileServerError('Refused', { status: 415 }));
    await settle();
    return problem()?.nextServer;
  };
  flow.add([text('a.txt')]);
  const sent = flow.finish();
  expect(await refuse()).toBe(second);
  // The next server is merely offered. Without a press on its name nothing goes there, hence one
  // upload.
  expect([await sent, uploads.length]).toEqual([false, 1]);

  void flow.sendTo(second as string);
  expect(world.destination).toEqual({ kind: 'server', origin: second, via: 'typed' });
  expect(await refuse()).toBe(third);
  void flow.sendTo(third as string);
  expect(await refuse()).toBe(first);
  // A plain retry stays with the third server, the current choice, although the first is on offer.
  flow.retry();
  uploads.at(-1)?.end();
  await settle();
  expect(uploads.map(({ origin }) => origin)).toEqual([first, second, third, third]);
  expect(states()).toEqual(['a.txt ready']);

  world.destination = { ...SERVER, origin: 'https://own.example' };
  flow.add([text('b.txt')]);
  // The field is left out when there is no next server, so it is undefined and not null.
  expect(await refuse()).toBeUndefined();
});

test('a writer who stops an upload or leaves the room keeps the other files, and nothing comes back late', async () => {
  const { flow, uploads, room, states, problem, draft } = writeMessage();
  flow.add([text('a.txt'), text('b.txt')]);
  // Adding has already started the job, and `finish` joins it instead of uploading `a.txt` twice.
  const sent = flow.finish();
  flow.remove(draft.files.files[0]?.source as File);
  expect(uploads[0]?.signal.aborted).toBe(true);
  expect(await sent).toBe(false);
  expect(problem()).toEqual({ text: 'Stopped. Files already added stay in this message.', retry: true });
  // The upload was given up when its file was removed. Its late success must neither bring `a.txt`
  // back nor start `b.txt`.
  uploads[0]?.end();
  await settle();
  expect(states()).toEqual(['b.txt chosen']);

  flow.retry();
  await settle();
  room.abort();
  // at once, since the next thing on screen may be somebody else's draft
  expect(states()).toEqual(['b.txt chosen']);
  uploads[1]?.end();
  await settle();
  expect(states()).toEqual(['b.txt chosen']);
});

test('a text too long for a message goes as one file, which follows what is written', async () => {
  const { flow, draft } = writeMessage({ destination: OFFERED });
  const contents = () => Promise.all(draft.files.files.map(({ source }) => (source as File).text()));
  for (const each of ['first', 'first', 'second']) expect(flow.addText(each)).toBe(true);
  // Each new text takes the place of the one before, so three calls leave one file.
  expect(await contents()).toEqual(['second']);
  flow.add(['a', 'b', 'c'].map((name) => text(name)));
  // With four files the tray is full, but the text replaces its own file and needs no further
  // place.
  expect(flow.addText('third')).toBe(true);
  flow.remove(draft.files.files.at(-1)?.source as File);
  flow.add([text('d')]);
  // The file removed above was the text's. Now a, b, c and d fill all four places, and there is no
  // older text to replace.
  expect(flow.addText('fourth')).toBe(false);
});

test('a file that the group’s storage does not take yet can go with its message, as long as this device has it', async () => {
  const { flow, uploads, world, states, dropped, problem, draft } = writeMessage({
    destination: { kind: 'group', nodes: ['https://node.example'] },
  });
  flow.add([text('a.txt')]);
  uploads[0]?.end(undefined, 'unreachable');
  await settle();
  expect(draft.files.files.map(fileStateText)).toEqual(['Waiting']);
  expect(fileNotice(draft.files, flow)?.title).toMatch(/^Waiting for the group’s storage\. The message will go/);
  // A waiting file counts as `ready`, so the message can go without another upload.
  expect(await flow.finish()).toBe(true);

  // it went with another persona, and is still on the disk from which it was chosen
  world.lost.add('a.txt');
  // The tray still holds the chosen `File`, so a lost copy goes back to `chosen` and is uploaded
  // again.
  const again = flow.finish();
  expect(states()).toEqual(['a.txt uploading']);
  uploads[1]?.end(undefined, 'no-grant');
  await settle();
  expect(await again).toBe(true);
  flow.remove(draft.files.files[0]?.source as File);
  // The store is told to forget the file, since a removed one would otherwise go on waiting there.
  expect(dropped).toEqual(['a.txt']);

  draft.files = withAttachments(draft.files, [refTo('old.txt')], () => 'unreachable');
  world.lost.add('old.txt');
  // This one came back as a mere reference with no `File` behind it, so there is nothing to upload
  // again.
  expect(await flow.finish()).toBe(false);
  expect(problem()?.text).toMatch(/^old.txt is no longer waiting on this device/);
});
