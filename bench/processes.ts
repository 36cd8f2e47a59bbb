import { readdirSync, readFileSync } from 'node:fs';

/**
 * The memory of a process and all that it started, in megabytes; or of those of them whose command line says `only`.
 * Memory that several share counts once.
 */
export function memoryOf(root: number, only = ''): number {
  const family = familyOf(root);
  const counted = only ? family.filter((pid) => read(`/proc/${pid}/cmdline`).includes(only)) : family;
  const kilobytes = counted.map((pid) => Number(/^Pss:\s+(\d+)/m.exec(read(`/proc/${pid}/smaps_rollup`))?.[1] ?? 0));
  return kilobytes.reduce((sum, each) => sum + each, 0) / 1024;
}

/** How long a process and all that it started have kept the processor busy until now, in seconds. */
export function processorTimeOf(root: number): number {
  const ticks = familyOf(root).map((pid) => {
    const [user, system] = statOf(pid).slice(11, 13).map(Number);
    return (user ?? 0) + (system ?? 0);
  });
  return ticks.reduce((sum, each) => sum + each, 0) / TICKS_A_SECOND;
}

/** How often a process and all that it started have gone to sleep until now, which is how often something woke them. */
export function wakesOf(root: number): number {
  const threads = familyOf(root).flatMap((pid) =>
    list(`/proc/${pid}/task`).map((id) => `/proc/${pid}/task/${id}/status`),
  );
  return threads.reduce(
    (sum, file) => sum + Number(/^voluntary_ctxt_switches:\s+(\d+)/m.exec(read(file))?.[1] ?? 0),
    0,
  );
}

/** On every Linux that people use. */
const TICKS_A_SECOND = 100;

function familyOf(root: number): readonly number[] {
  const pids = readdirSync('/proc').filter((name) => /^\d+$/.test(name));
  const parents = pids.map((pid) => [Number(pid), Number(statOf(Number(pid))[1])] as const);
  const family = [root];
  for (const member of family) for (const [pid, parent] of parents) if (parent === member) family.push(pid);
  return family;
}

/** What is known of a process, from its state on: the name before that stands in brackets and may hold anything. */
function statOf(pid: number): readonly string[] {
  const stat = read(`/proc/${pid}/stat`);
  return stat.slice(stat.lastIndexOf(')') + 2).split(' ');
}

/** Processes come and go while they are counted. */
function list(folder: string): readonly string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function read(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
