import { spawn } from 'node:child_process';
import type { Off } from '../shell.ts';

/**
 * Asks the system not to fall asleep (`idle`), or to wait a few seconds before it does (`delay`), until the result is
 * called or this process ends. Without systemd nothing happens.
 */
export function inhibit(what: 'idle' | 'delay', why: string): Off {
  const kind = what === 'idle' ? ['--what=idle', '--mode=block'] : ['--what=sleep', '--mode=delay'];
  // `cat` ends with its input, which ends with this process
  const args = [...kind, '--who=Quendle', `--why=${why}`, 'cat'];
  const child = spawn('systemd-inhibit', args, { stdio: ['pipe', 'ignore', 'ignore'] });
  child.on('error', () => {});
  child.stdin.on('error', () => {});
  return () => void child.stdin.end();
}
