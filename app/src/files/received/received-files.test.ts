import { expect, test, vi } from 'vitest';
import type { ReceivedFile, ReceivedFileState, SentFile } from './received-file.ts';
import { createReceivedFiles } from './received-files.ts';

const sent = (name: string): SentFile => ({
  sender: 'Ann',
  attachment: { url: `https://files.example/${name}`, sha256: name, key: '', name },
});

test('a file whose download has begun goes on while its message is out of sight', () => {
  const states = new Map<string | undefined, ReceivedFileState>();
  const [changed, close] = [vi.fn<() => void>(), vi.fn()];
  const create = vi.fn(({ attachment }: SentFile, onChange: () => void) => {
    changed.mockImplementation(onChange);
    const state = () => states.get(attachment.name) ?? { at: 'closed', problem: null };
    return Object.defineProperty({ close }, 'state', { get: state }) as unknown as ReceivedFile;
  });
  const files = createReceivedFiles(create);
  const [film, note] = [files.receive(sent('film'), () => {}), files.receive(sent('note'), () => {})];
  states.set('film', { at: 'opening', done: 0.5, canStop: true });
  film.leave();
  note.leave();
  expect(close).not.toHaveBeenCalled();

  const heard = vi.fn();
  expect(files.receive(sent('film'), heard).file).toBe(film.file);
  expect(files.receive(sent('note'), heard).file).not.toBe(note.file);
  expect(create).toHaveBeenCalledTimes(3);
  changed();
  expect(heard).toHaveBeenCalledOnce();
  files.close();
  expect(close).toHaveBeenCalledTimes(2);
});
