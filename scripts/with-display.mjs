// Runs a command on a display of its own, so that the windows of tests open in nobody's way:
// node scripts/with-display.mjs <command> [arguments]. Systems that have no such displays use the real one.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { constants } from 'node:os';

const [command, ...args] = process.argv.slice(2);
const started = [];

if (process.platform === 'linux') {
  // the server chooses a free number and writes it to descriptor 3, and goes on when nobody is connected for a moment
  const screen = ['-screen', '0', '1600x1000x24', '-nolisten', 'tcp', '-noreset'];
  const display = start('Xvfb', ['-displayfd', '3', ...screen], ['ignore', 'ignore', 'inherit', 'pipe']);
  const [number] = await once(display.stdio[3], 'data');
  process.env.DISPLAY = `:${String(number).trim()}`;
  delete process.env.WAYLAND_DISPLAY;
  // nor do notices reach the person's desktop: a test that wants a message bus starts one
  process.env.DBUS_SESSION_BUS_ADDRESS = 'unix:path=/dev/null';
  start('openbox', ['--sm-disable'], 'ignore');
}

const work = spawn(command, args, { stdio: 'inherit', shell: process.platform === 'win32' });
work.once('error', (error) => end(1, error.message));
work.once('exit', (code, signal) => end(code ?? 128 + constants.signals[signal]));
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => work.kill(signal));

function start(name, options, stdio) {
  const child = spawn(name, options, { stdio });
  child.once('error', (error) => end(1, `${name} does not start: ${error.message}`));
  started.push(child);
  return child;
}

async function end(code, problem) {
  if (problem) console.error(problem);
  // waited for, so that they tidy up and leave no dead processes behind
  const running = started.filter((child) => child.pid && child.exitCode === null && child.signalCode === null);
  await Promise.all(running.reverse().map((child) => child.kill() && once(child, 'exit')));
  process.exit(code);
}
