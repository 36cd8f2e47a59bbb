import { expect, onTestFinished, test, vi } from 'vitest';
import { writeWaitingFile } from '../waiting-files/waiting-file.ts';
import { deleteWaitingFilesOf } from '../waiting-files/waiting-rows.ts';
import { createFilesDevice, type FilesDevice, film, photo } from './files-fixture.ts';
import { sealAttachment } from './seal.ts';

type Program = Awaited<ReturnType<FilesDevice['start']>>;

const down = { refuse: () => 503 };

/** Takes uploads drop by drop, until it is let go. */
function createSlowServer() {
  let go = () => {};
  const held = new Promise<undefined>((resolve) => {
    go = () => resolve(undefined);
  });
  return { go, refuse: (method: string) => (method === 'PUT' ? held : undefined) };
}

const untilNothingWaits = (device: FilesDevice) => expect.poll(device.waiting).toEqual([]);

test('a file comes to its card, and back from there', async () => {
  const ann = await createFilesDevice({}, {});
  const { files, card, rows } = await ann.start();
  expect(await files.attach(ann.cardId, [photo()])).toEqual([]);
  await untilNothingWaits(ann);
  await expect
    .poll(rows)
    .toMatchObject([{ name: 'tea.png', type: 'image/png', size: 7, isOnCard: true, state: { kind: 'saved' } }]);
  expect(card().activity.at(-1)?.text).toBe('attached tea.png');
  const [file] = card().attachments;
  for (const { blobs } of ann.servers) expect([...blobs.keys()]).toEqual([file?.hash]);
  expect(await (await files.read(card(), file?.id ?? ''))?.text()).toBe('tea.png');

  expect(await files.remove(card(), file?.id ?? '')).toBe('taken-off');
  expect(rows()).toEqual([]);
});

test('a file that was sent or opened here opens again when its servers have dropped it, and is back there', async () => {
  const ann = await createFilesDevice({}, {});
  const { files, card, completions } = await ann.start();
  const read = async () => (await files.read(card(), card().attachments[0]?.id ?? ''))?.text();
  const servers = () => ann.servers.map(({ blobs }) => blobs.size);
  const dropAll = () => ann.servers.forEach(({ blobs }) => void blobs.clear());
  await files.attach(ann.cardId, [photo()]);
  await expect.poll(() => completions.at(-1)).toBe('attached');
  dropAll();
  await expect.poll(read).toBe('tea.png');
  await expect.poll(servers).toEqual([1, 1]);

  await ann.keptFiles.forget();
  expect(await read()).toBe('tea.png');
  dropAll();
  await expect.poll(read).toBe('tea.png');
});

test('a file that stands on the board twice stays here when a member takes one of them off', async () => {
  const ann = await createFilesDevice({});
  const { files, card, rows } = await ann.start();
  const sealed = await sealAttachment(photo());
  for (const id of ['one', 'other']) await files.share({ id, cardId: ann.cardId, ...sealed });
  await untilNothingWaits(ann);
  await expect.poll(rows).toHaveLength(2);
  ann.servers[0]?.blobs.clear();
  await files.remove(card(), 'one');
  expect(await (await files.read(card(), 'other'))?.text()).toBe('tea.png');
});

test('a server that calls each file gone gets a file back once, however often a member opens it', async () => {
  const ann = await createFilesDevice({
    refuse: (method, path) => (method === 'HEAD' && path !== '/upload' ? 404 : undefined),
  });
  const { files, card, completions } = await ann.start();
  await files.attach(ann.cardId, [photo()]);
  await expect.poll(() => completions.at(-1)).toBe('attached');
  const uploads = () => ann.servers[0]?.uploads.length;
  for (let opened = 0; opened < 4; opened++) {
    expect(await files.read(card(), card().attachments[0]?.id ?? '')).not.toBeNull();
    await expect.poll(uploads).toBe(2);
  }
  await files.attach(ann.cardId, [photo('later.png')]);
  await expect.poll(uploads).toBe(3);
});

test('a file whose name begins with a dot keeps that name', async () => {
  const ann = await createFilesDevice({});
  const { files, card, rows } = await ann.start();
  await files.attach(ann.cardId, [photo('.gitignore')]);
  await expect.poll(rows).toMatchObject([{ name: '.gitignore', isOnCard: true, state: { kind: 'saved' } }]);
  expect(await (await files.read(card(), rows()[0]?.id ?? ''))?.text()).toBe('.gitignore');
});

test('a server that stores plain bytes alone gets a file as such, and once', async () => {
  const ann = await createFilesDevice({ onlyType: 'application/octet-stream' });
  const { files, rows } = await ann.start();
  await files.attach(ann.cardId, [photo()]);
  await untilNothingWaits(ann);
  await expect.poll(rows).toMatchObject([{ isOnCard: true, state: { kind: 'saved' } }]);
  expect(ann.servers[0]?.uploads).toHaveLength(1);
});

test('a file that came with an import is shared once', async () => {
  const ann = await createFilesDevice({});
  const { files, card, rows } = await ann.start();
  const imported = { id: 'imported', cardId: ann.cardId, ...(await sealAttachment(photo())) };
  await files.share(imported);
  await untilNothingWaits(ann);
  await expect.poll(rows).toMatchObject([{ id: 'imported', isOnCard: true }]);
  await files.remove(card(), 'imported');
  await expect(files.share(imported)).rejects.toThrow('it will not be recreated');
});

test.each([
  ['small', photo()],
  ['large', film(10)],
])('whenever the program ends, a %s file is on its card once afterwards, or was never there', async (_size, file) => {
  const ends = { isWhole: false, wasKept: false };
  for (let steps = 1; !ends.isWhole; steps++) {
    const ann = await createFilesDevice({}, {});
    const first = await ann.start(steps);
    void first.files.attach(ann.cardId, [file]).catch(() => {});
    await expect.poll(() => first.isKilled() || first.completions.includes('attached')).toBe(true);
    ends.isWhole = !first.isKilled();
    // the disk ends what it was at
    ends.wasKept ||= (await ann.waiting()).some(({ file }) => file);
    const again = await ann.start();
    await untilNothingWaits(ann);
    const names = again.card().attachments.map(({ name }) => name);
    expect(names, `after ${steps} steps`).toEqual(ends.wasKept ? [file.name] : []);
  }
  expect(ends.wasKept).toBe(true);
});

test('the others see a file as soon as one server has it, and that one is sent it only once', async () => {
  const ann = await createFilesDevice({}, createSlowServer());
  const [quick, slow] = ann.servers;
  const { files, card, rows, kill } = await ann.start();
  await files.attach(ann.cardId, [photo()]);
  await expect.poll(() => card().attachments).toMatchObject([{ servers: [quick?.url] }]);
  await expect.poll(rows).toMatchObject([{ state: { kind: 'uploading' } }]);
  // nor does the next one wait for the slow server
  await files.attach(ann.cardId, [photo('cake.png')]);
  await expect.poll(() => card().attachments).toHaveLength(2);
  await expect.poll(() => slow?.uploads).toHaveLength(2);
  kill();

  const again = await ann.start();
  await expect.poll(() => slow?.uploads).toHaveLength(3);
  expect(quick?.uploads).toHaveLength(2);
  expect(again.card().attachments).toHaveLength(2);
});

/** Hears of each envelope, or piece of one, that is about to be stored. */
function watchEnvelopes(hear: (count: number) => void): void {
  const { put } = IDBObjectStore.prototype;
  let count = 0;
  const watch = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, row, key) {
    if ((row as { envelope?: unknown }).envelope) hear(++count);
    return put.call(this, row, key);
  });
  onTestFinished(watch.mockRestore);
}

test('a writer waits for one piece at most while a large file is stored', async () => {
  const ann = await createFilesDevice({});
  const { files, session, card } = await ann.start();
  let [stored, storedBefore] = [0, 0];
  watchEnvelopes((count) => {
    stored = count;
    if (count > 1) return;
    void session.dispatch({ type: 'addColumn', name: 'Done' }).then(() => {
      storedBefore = stored;
    });
  });
  await files.attach(ann.cardId, [film(10)]);
  expect(storedBefore).toBe(1);
  expect(stored).toBeGreaterThan(1);
  await expect.poll(() => card().attachments).toHaveLength(1);
});

test('a file is on its way while the disk still takes it, and comes to no card when the disk is full', async () => {
  const ann = await createFilesDevice(createSlowServer());
  const { files, session, card } = await ann.start();
  const { turn } = session;
  const storing = vi.fn(async () => {
    await expect.poll(() => ann.servers[0]?.uploads).toHaveLength(1);
    throw new DOMException('The disk is full.', 'QuotaExceededError');
  });
  vi.spyOn(session, 'turn').mockImplementation(async (stores, step, how) => {
    // only a new file needs a board that has not ended
    if (how?.mayHaveEnded === false) await storing();
    return turn(stores, step, how);
  });
  vi.spyOn(console, 'warn').mockReturnValueOnce();
  expect(await files.attach(ann.cardId, [photo()])).toMatchObject([{ kind: 'no-room' }]);
  expect(storing).toHaveBeenCalledOnce();
  await expect.poll(() => files.activity()).toEqual({ encrypting: 0, uploading: false, downloading: 0 });
  expect([card().attachments, await ann.waiting()]).toEqual([[], []]);
});

test('nothing is left of a large file for which the disk has no room', async () => {
  const ann = await createFilesDevice({});
  const { files } = await ann.start();
  watchEnvelopes((count) => {
    if (count > 2) throw new DOMException('The disk is full.', 'QuotaExceededError');
  });
  vi.spyOn(console, 'warn').mockReturnValueOnce();
  expect(await files.attach(ann.cardId, [film(10)])).toMatchObject([{ kind: 'no-room' }]);
  expect(await ann.waiting()).toEqual([]);
});

test('small files that follow each other reach the others in one edit', async () => {
  const ann = await createFilesDevice({});
  const { files, card, sent } = await ann.start();
  await files.attach(ann.cardId, [photo('1.png'), photo('2.png'), photo('3.png')]);
  await expect.poll(() => card().attachments).toHaveLength(3);
  await expect.poll(sent).toEqual([3]);
});

test('a file is written to the disk once, whatever becomes of it, and one from before goes on as well', async () => {
  const ann = await createFilesDevice({}, down);
  const [quick, away] = ann.servers;
  const { session, person, files, card } = await ann.start();
  const owner = { person, boardId: session.boardId };
  const sealed = await sealAttachment(photo('cake.png'));
  const earlier = writeWaitingFile(owner, { id: 'earlier', cardId: ann.cardId, createdAt: 1, ...sealed });
  await session.turn(['device'], ({ rows }) =>
    rows.device.put({ ...earlier, saved: [quick?.url ?? ''], failures: [] }),
  );
  let written = 0;
  watchEnvelopes((count) => {
    written = count;
  });
  await files.attach(ann.cardId, [photo()]);
  await expect
    .poll(() =>
      card()
        .attachments.map(({ name }) => name)
        .sort(),
    )
    .toEqual(['cake.png', 'tea.png']);
  expect(quick?.uploads).toHaveLength(1);
  for (let tries = 0; tries < 3; tries++) {
    await expect
      .poll(() => {
        // while one upload is under way, no other one begins
        files.wake();
        return away?.uploads.length;
      })
      .toBeGreaterThan(tries);
  }
  expect(written).toBe(1);
});

test('a file that one server refuses goes to the board’s next one by itself', async () => {
  const ann = await createFilesDevice({}, { largestBlob: 10 });
  const [kind, small] = ann.servers;
  const { rows, files } = await ann.start();
  await files.attach(ann.cardId, [photo()]);
  const failure = { server: small?.url, reason: 'too-large' };
  await expect.poll(rows).toMatchObject([{ state: { kind: 'partial', saved: 1, of: 2, failure } }]);
  expect(small?.uploads).toEqual([]);

  const other = await ann.startServer({});
  await ann.moveTo([kind?.url ?? '', other.url]);
  await ann.clock.pass(30_000);
  await untilNothingWaits(ann);
  expect(other.blobs.size).toBe(1);
  await expect.poll(rows).toMatchObject([{ state: { kind: 'saved' } }]);
});

test('a member can attach twenty files while a server is away for a week', async () => {
  const ann = await createFilesDevice(down, {});
  const { files, card } = await ann.start();
  for (let count = 1; count <= 20; count++) {
    expect(await files.attach(ann.cardId, [photo(`${count}.png`)])).toEqual([]);
    await expect.poll(() => card().attachments).toHaveLength(count);
  }
  expect((await ann.waiting()).length).toBeLessThanOrEqual(16);
  await ann.clock.sleep(7 * 24 * 60 * 60 * 1000);
  await untilNothingWaits(ann);
});

test('without a server, sixteen files wait and no more', async () => {
  const ann = await createFilesDevice(down);
  const { files, rows, setOnline } = await ann.start();
  setOnline(false);
  const seventeen = Array.from({ length: 17 }, (_, index) => photo(`${index}.png`));
  const problems = await files.attach(ann.cardId, [photo('none.png', ''), ...seventeen, photo('late.png')]);
  expect(problems).toMatchObject([{ kind: 'empty' }, { kind: 'queue-full' }]);
  expect(rows()).toHaveLength(16);
  await expect.poll(() => rows()[0]?.state).toEqual({ kind: 'queued', reason: 'offline' });
  setOnline(true);
  files.wake();
  await expect.poll(() => rows()[0]?.state.kind).toBe('failed');
});

/** Ends the board for the person, as a removal does. */
async function endBoard({ session, person }: Program): Promise<void> {
  const ended = { kind: 'removed', epoch: 1, rekeyId: '', rekeyCreatedAt: 1, at: 1, unsentChanges: 0 } as const;
  await session.turn(['boards', 'device'], async ({ rows }) => {
    const board = await rows.get('boards');
    if (board) await rows.put('boards', { ...board, ended: { ...ended, acknowledged: false } });
    await deleteWaitingFilesOf(rows.device, { person, boardId: session.boardId });
  });
}

test.each<[string, (program: Program, cardId: string) => Promise<unknown>]>([
  ['its card was deleted', ({ session }, id) => session.dispatch({ type: 'deleteRecord', id })],
  ['it was taken off', ({ files, card, rows }) => files.remove(card(), rows()[0]?.id ?? '')],
  ['the board has ended', endBoard],
])('a file that is on its way comes to no card when %s', async (_what, happens) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const slow = createSlowServer();
  const ann = await createFilesDevice(slow);
  const program = await ann.start();
  await program.files.attach(ann.cardId, [photo()]);
  await expect.poll(() => ann.servers[0]?.uploads).toHaveLength(1);
  await happens(program, ann.cardId);
  slow.go();
  await untilNothingWaits(ann);
  await expect.poll(() => program.files.activity().uploading).toBe(false);
  expect(program.session.snapshot().records.flatMap(({ attachments }) => attachments)).toEqual([]);
});
