import { readdirSync, readFileSync } from 'node:fs';

/**
 * The memory of a process and all that it started, in megabytes; or of those of them whose command line says `only`.
 * Memory that several share counts once.
 */
export function memoryOf(root: number, only = ''): number {
  const parents = new Map<number, number>();
  for (const name of readdirSync('/proc')) {
    const stat = /^\d+$/.test(name) && read(`/proc/${name}/stat`);
    // the name in brackets may hold anything; the parent is the second field after it
    if (stat) parents.set(Number(name), Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[1]));
  }
  const family = [root];
  for (const member of family) for (const [pid, parent] of parents) if (parent === member) family.push(pid);
  const counted = only ? family.filter((pid) => read(`/proc/${pid}/cmdline`).includes(only)) : family;
  const kilobytes = counted.map((pid) => Number(/^Pss:\s+(\d+)/m.exec(read(`/proc/${pid}/smaps_rollup`))?.[1] ?? 0));
  return kilobytes.reduce((sum, each) => sum + each, 0) / 1024;
}

/** Processes come and go while they are counted. */
function read(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
