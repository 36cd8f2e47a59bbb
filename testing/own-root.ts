import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';

/** Changes go to memory. `$0` is a folder that both sides see, and the place for the rest. */
const ENTER = `
  set -e
  shared=$0
  top=$shared/own-root
  mkdir "$top"
  mount --make-rprivate /
  mount -t tmpfs own-root "$top"
  mkdir "$top/upper" "$top/work" "$top/root"
  mount -t overlay own-root -o "lowerdir=/,upperdir=$top/upper,workdir=$top/work" "$top/root"
  mount -t proc proc "$top/root/proc"
  mount --rbind /dev "$top/root/dev"
  mkdir -p "$top/root$shared"
  mount --bind "$shared" "$top/root$shared"
  exec chroot "$top/root" bash
`;

/** Only root can have one, and not everywhere. */
export const canHaveOwnRoot = () => spawnSync('unshare', ['--mount', 'true']).status === 0;

/** The whole system as it is, for a test that changes it: all of that vanishes at its end. */
export async function startOwnRoot(shared: string) {
  const shell = spawn('unshare', ['--mount', '--pid', '--fork', '--kill-child', 'bash', '-c', ENTER, shared], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  const lines = createInterface(shell.stdout)[Symbol.asyncIterator]();
  return {
    /** Gives what the commands say, or throws it when they fail. */
    async run(commands: string): Promise<string> {
      shell.stdin.write(`(\n${commands}\n) 2>&1 < /dev/null; code=$?; echo; echo "ended with $code"\n`);
      const said: string[] = [];
      for (;;) {
        const { value, done } = await lines.next();
        const code = /^ended with (\d+)$/.exec(value)?.[1];
        if (code === '0') return said.join('\n').trim();
        if (code || done) throw new Error(`${commands} ${said.join('\n')}`);
        said.push(value);
      }
    },
    async end(): Promise<void> {
      shell.kill('SIGKILL');
      await once(shell, 'exit');
    },
  };
}
