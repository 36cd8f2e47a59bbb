// Which processes of this checkout run, told by small files that outlive a killed process without misleading anybody.
import { existsSync, linkSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** Notes in a file that this process is the one. */
export function noteProcess(file) {
  writeFileSync(file, `${process.pid} ${startOf(process.pid)}`, { mode: 0o600 });
}

/** Whether the process noted in the file still runs. */
export function isRunning(file) {
  return isAlive(readIfThere(file) ?? '');
}

/** Notes that this process serves the built files and may use the local services. Only for the holder of the lock. */
export function noteProgram(local) {
  mkdirSync(join(local, 'programs'), { recursive: true, mode: 0o700 });
  for (const note of programNotes(local).filter((each) => !isRunning(each))) rmSync(note);
  noteProcess(join(local, 'programs', `${process.pid}`));
}

/** Whether any noted program still runs. Sure only for the holder of the lock: another process may be noting one. */
export function programsRun(local) {
  return programNotes(local).some(isRunning);
}

/** Runs the work while no other process runs one under the same lock. The lock of a killed process does not count. */
export async function withLock(local, work) {
  const lock = join(local, 'lock');
  const own = join(local, `lock-${process.pid}`);
  noteProcess(own);
  try {
    while (!take(own, lock)) {
      const holder = readIfThere(lock);
      if (holder === null) continue; // given back just now
      if (isAlive(holder)) await wait(50);
      else breakLock(lock, holder);
    }
    try {
      return await work();
    } finally {
      rmSync(lock, { force: true });
    }
  } finally {
    rmSync(own, { force: true });
  }
}

/** A link appears at once with its content, and only one process can make it. */
function take(own, lock) {
  try {
    linkSync(own, lock);
    return true;
  } catch (error) {
    if (error.code === 'EEXIST') return false;
    throw error;
  }
}

/** Another process may have done the same by now, and hold the lock: then it gets it back. */
function breakLock(lock, deadHolder) {
  const taken = `${lock}-broken-${process.pid}`;
  try {
    renameSync(lock, taken);
  } catch (error) {
    if (error.code === 'ENOENT') return;
    throw error;
  }
  if (readFileSync(taken, 'utf8') !== deadHolder) take(taken, lock);
  else rmSync(`${lock}-${deadHolder.split(' ')[0]}`, { force: true });
  rmSync(taken);
}

function programNotes(local) {
  const folder = join(local, 'programs');
  return existsSync(folder) ? readdirSync(folder).map((name) => join(folder, name)) : [];
}

function readIfThere(file) {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if (error.code === 'ENOENT') return null;
    throw error;
  }
}

function isAlive(note) {
  const [pid, start] = note.split(' ');
  return start !== undefined && startOf(Number(pid)) === start;
}

/** Tells a running process from a later one with the same id. Null when there is none. */
function startOf(pid) {
  if (process.platform === 'linux') return startOnLinux(pid);
  try {
    process.kill(pid, 0);
  } catch (error) {
    if (error.code !== 'EPERM') return null;
  }
  return 'running';
}

function startOnLinux(pid) {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // after the name, which may hold anything: the state, and 19 fields later the time of the start
    const fields = status.slice(status.lastIndexOf(')') + 2).split(' ');
    return fields[0] === 'Z' || fields[0] === 'X' ? null : fields[19];
  } catch {
    return null;
  }
}
