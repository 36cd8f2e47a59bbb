import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { resolve } from 'node:path';

/** A D-Bus daemon of the test's own, for programs of the system that it plays itself. */
export async function startMessageBus() {
  const config = resolve(import.meta.dirname, 'message-bus.conf');
  const daemon = spawn('dbus-daemon', [`--config-file=${config}`, '--nofork', '--nopidfile', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [address] = await once(daemon.stdout, 'data');
  return {
    address: String(address).trim(),
    async close() {
      daemon.kill();
      await once(daemon, 'exit');
    },
  };
}
