/*
 * Turns what is known about a device into words: one status for the whole, and a row for each
 * thing checked. `deviceStatus` takes the facts in a fixed order and stops at the first that
 * decides, while `deviceRows` gives each its own state. Both just read the facts, so they can be
 * called again whenever an answer arrives.
 */
import type { Status } from '../shell/status-line.ts';

/** What is known so far about the device that the page runs on. */
export type DeviceFacts = {
  /** Null in a browser. */
  readonly desktop: { readonly platform: string; readonly answers: Answer } | null;
  /**
   * `lastStart` is null when no earlier start is known, and the row then says 'First start here'.
   */
  readonly storage: { readonly keeps: boolean; readonly lastStart: number | null };
  /** Null when the list of servers cannot be read. */
  readonly servers: readonly Server[] | null;
  /** False when the system itself says that it has no network. */
  readonly online: boolean;
  /** Null while answers are awaited. */
  readonly checkedAt: number | null;
};

/** Undefined while it is awaited. */
export type Answer = boolean | undefined;

export type ServerAddress = { readonly kind: 'relay' | 'files'; readonly address: string };
export type Server = ServerAddress & { readonly answers: Answer };

export type DeviceRow = {
  /**
   * Tells the rows apart when they are drawn again.
   */
  readonly key: string;
  /**
   * 'absent' is no problem: it stands for the desktop program when the page runs in a browser.
   */
  readonly state: 'waiting' | 'good' | 'problem' | 'absent';
  readonly subject: string;
  readonly detail: string;
  readonly answer: string;
};

const PLATFORMS: ReadonlyMap<string, string> = new Map([
  ['linux', 'Linux'],
  ['darwin', 'macOS'],
  ['win32', 'Windows'],
]);

const SERVER_KINDS = { relay: 'Relay', files: 'File server' } as const;

/** The first thing that speaks against using this device, or that all is well. */
export function deviceStatus({ desktop, storage, servers, online, checkedAt }: DeviceFacts): Status {
  // These first three problems are certain as soon as they are seen, so they come before the wait
  // for `checkedAt`.
  if (!storage.keeps) return problem('Quendle cannot keep anything on this device.');
  // An undefined answer is still awaited and must not count as a failure, hence the comparison
  // with false.
  if (desktop?.answers === false)
    return problem('The desktop program does not answer. Close Quendle and start it again.');
  if (!servers) return problem('The list of servers cannot be read.');
  if (checkedAt === null) return { kind: 'progress', text: 'Checking this device…' };
  const reached = servers.filter((server) => server.answers).length;
  // Being offline is not looked at before this, since servers on this computer can answer without
  // a network. An empty list passes too, as 0 of 0.
  if (reached === servers.length) return { kind: 'done', text: 'Everything is in order.' };
  // With 1 of 2 reached the count is told, even when the system says that it is offline.
  if (reached) return problem(`${reached} of ${servers.length} servers can be reached.`);
  if (!online) return problem('This computer is offline.');
  return problem('No server can be reached.');
}

const problem = (text: string): Status => ({ kind: 'problem', text });

export function deviceRows(facts: DeviceFacts, showTime: (time: number) => string): readonly DeviceRow[] {
  // A list that cannot be read gives no server rows. The status is what tells of it.
  return [desktopRow(facts.desktop), storageRow(facts.storage, showTime), ...(facts.servers ?? []).map(serverRow)];
}

function desktopRow(desktop: DeviceFacts['desktop']): DeviceRow {
  const row = { key: 'desktop', subject: 'Desktop program' };
  if (!desktop) return { ...row, state: 'absent', detail: 'This page runs in a browser', answer: 'Not in use' };
  // A platform that is not in the map is shown as the system names it.
  const detail = PLATFORMS.get(desktop.platform) ?? desktop.platform;
  return { ...row, detail, ...judge(desktop.answers, 'Answers', 'Does not answer') };
}

function storageRow({ keeps, lastStart }: DeviceFacts['storage'], showTime: (time: number) => string): DeviceRow {
  const detail = lastStart === null ? 'First start here' : `Last start ${showTime(lastStart)}`;
  return { key: 'storage', subject: 'Storage', detail: keeps ? detail : '', ...judge(keeps, 'Works', 'Does not work') };
}

function serverRow({ kind, address, answers }: Server): DeviceRow {
  const { host, hostname, port } = new URL(address);
  // `port` is empty when it is the default of the scheme, which is 443 for https and wss.
  const detail = hostname === '127.0.0.1' ? `This computer, port ${port || 443}` : host;
  return { key: address, subject: SERVER_KINDS[kind], detail, ...judge(answers, 'Reached', 'Not reached') };
}

function judge(answers: Answer, yes: string, no: string): Pick<DeviceRow, 'state' | 'answer'> {
  // This has to come first: undefined is falsy and would be told as a problem below.
  if (answers === undefined) return { state: 'waiting', answer: 'Checking…' };
  return answers ? { state: 'good', answer: yes } : { state: 'problem', answer: no };
}
