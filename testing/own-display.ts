import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { afterAll, beforeAll, vi } from 'vitest';
import { PATIENCE_MS } from './patience.ts';
import { SCREEN, xdotool } from './screen.ts';

/**
 * All tests run on one display, side by side. Those that move the pointer or press keys, which go to the window that opened
 * last, and those that let windows lie over everything, get one of their own for their file.
 */
export function useOwnDisplay(): void {
  if (process.platform !== 'linux') return;
  const started: ChildProcess[] = [];
  const before = process.env.DISPLAY;

  beforeAll(async () => {
    const screen = ['-screen', '0', `${SCREEN.width}x${SCREEN.height}x24`, '-nolisten', 'tcp'];
    // The server chooses a free number and writes it to descriptor 3. Without -noreset it begins anew when its last client leaves,
    // and the question below may be that client: a window manager that connects in this moment would be put out.
    const display = spawn('Xvfb', ['-displayfd', '3', '-noreset', ...screen], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    started.push(display);
    const [number] = await once(display.stdio[3] as Readable, 'data');
    process.env.DISPLAY = `:${String(number).trim()}`;
    started.push(spawn('openbox', ['--sm-disable'], { stdio: 'ignore' }));
    await vi.waitFor(() => xdotool('get_num_desktops'), PATIENCE_MS); // which the window manager tells
  });

  afterAll(async () => {
    if (before === undefined) delete process.env.DISPLAY;
    else process.env.DISPLAY = before;
    for (const each of started.reverse()) {
      each.kill();
      if (each.exitCode === null && each.signalCode === null) await once(each, 'exit');
    }
  });
}
