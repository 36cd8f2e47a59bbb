import { isRecord } from '../../../../lib/check.ts';
import { type NostrEvent, readEvent } from '../../../../lib/nostr/event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../../lib/storage/large-records.ts';
import type { ReadSpan } from '../../people/inbox/kept-copies.ts';
import { projectKey } from '../records/definition.ts';
import { parseProjectLogo } from '../records/logo.ts';
import { parseProjectUpdate } from '../records/update.ts';
import type { Head, History, Project, ProjectLogo } from './fold.ts';

/**
 * A copy that this account has signed, sealed for one person. It goes out again as it is, so that its reader opens it only once.
 */
export type ProjectCopy = {
  /** The key of the project. */
  readonly key: string;
  /** The change or logo that it tells. */
  readonly of: string;
  readonly recipient: string;
  readonly wrap: NostrEvent;
  /** It tells them that they were taken out. */
  readonly isWithdrawal: boolean;
  readonly isSent: boolean;
};

/** What became of a change, by the name that its caller gave it. */
export type ProjectReceipt = { readonly key: string; readonly head: string; readonly intent: string };

const MOST_REQUESTS = 4096;
/** The most ids in each of 256 places, by how ids begin. What is forgotten is opened once more when a relay gives it. */
const MOST_OPENED = 256;

/**
 * What this device keeps of an account's projects. They lie there opened, so that the signer is asked for each wrap only once,
 * and their dates are not checked again: the clock may have been ahead when they were signed.
 */
export function createKeptProjects(records: LargeRecords) {
  const projects = new Map<string, Project>();
  const copies = new Map<string, ProjectCopy>();
  const requests = new Map<string, ProjectReceipt>();
  /** The dates of wraps that need not be opened, by the beginning of their ids. */
  const opened = new Map<string, Map<string, number>>();
  const spans = new Map<string, ReadSpan>();
  /** What has to be written, by its name. */
  const unsaved = new Map<string, () => unknown>();
  let saving: Promise<void> | null = null;

  const placeOf = (id: string) => id.slice(0, 2);

  async function writeAll(): Promise<void> {
    while (unsaved.size > 0) {
      const latest = [...unsaved];
      unsaved.clear();
      const texts = latest.map(([name, read]) => [name, JSON.stringify(read()) ?? null] as const);
      try {
        await records.write(new Map(texts));
      } catch (error) {
        for (const [name, read] of latest) if (!unsaved.has(name)) unsaved.set(name, read);
        throw error;
      }
    }
  }

  function take(name: string, value: unknown): void {
    const [kind, id = ''] = name.split('/');
    if (kind === 'project') {
      const project = readProject(value);
      if (project) projects.set(id, project);
      else console.warn('A project could not be read from this device');
    }
    // its own writing, which the store has sealed
    if (kind === 'copy' && isRecord(value)) copies.set(id, value as ProjectCopy);
    if (kind === 'request' && isRecord(value)) requests.set(id, value as ProjectReceipt);
    if (kind === 'opened' && Array.isArray(value)) opened.set(id, new Map(value));
    if (kind === 'spans' && Array.isArray(value)) for (const [url, span] of value) spans.set(url, span);
  }

  return {
    projects: projects as ReadonlyMap<string, Project>,
    copies: copies as ReadonlyMap<string, ProjectCopy>,
    requests: requests as ReadonlyMap<string, ProjectReceipt>,

    /** Another window may have gone on with it. */
    async load(): Promise<void> {
      const all = await records.all();
      if (unsaved.size === 0) for (const each of [projects, copies, requests, opened, spans]) each.clear();
      for (const [name, text] of all) if (!unsaved.has(name)) take(name, parseJson(text));
    },
    /** Rejects when the disk does not take it. Then it is tried again with the next change. */
    async save(): Promise<void> {
      do {
        saving ??= writeAll().finally(() => {
          saving = null;
        });
        await saving;
        // what came as the last write ended was not in it
      } while (unsaved.size > 0);
    },

    put(project: Project): void {
      const key = projectKey(project);
      projects.set(key, project);
      unsaved.set(`project/${key}`, () => projects.get(key) && writeProject(projects.get(key) as Project));
    },
    remove(key: string): void {
      projects.delete(key);
      unsaved.set(`project/${key}`, () => undefined);
    },
    putCopy(copy: ProjectCopy): void {
      const { id } = copy.wrap;
      copies.set(id, copy);
      unsaved.set(`copy/${id}`, () => copies.get(id));
    },
    removeCopy(id: string): void {
      copies.delete(id);
      unsaved.set(`copy/${id}`, () => undefined);
    },
    putRequest(id: string, receipt: ProjectReceipt): void {
      requests.set(id, receipt);
      unsaved.set(`request/${id}`, () => requests.get(id));
      for (const [oldest] of requests) {
        if (requests.size <= MOST_REQUESTS) break;
        requests.delete(oldest);
        unsaved.set(`request/${oldest}`, () => undefined);
      }
    },
    removeRequest(id: string): void {
      requests.delete(id);
      unsaved.set(`request/${id}`, () => undefined);
    },
    hasOpened: (id: string) => opened.get(placeOf(id))?.has(id) ?? false,
    markOpened({ id, created_at }: Pick<NostrEvent, 'id' | 'created_at'>): void {
      const place = placeOf(id);
      const there = new Map(opened.get(place)).set(id, created_at);
      const kept = [...there].sort(([, a], [, b]) => b - a).slice(0, MOST_OPENED);
      opened.set(place, new Map(kept));
      unsaved.set(`opened/${place}`, () => [...(opened.get(place) ?? [])]);
    },
    spanOf: (url: string) => spans.get(url) ?? null,
    setSpan(url: string, span: ReadSpan): void {
      spans.set(url, span);
      unsaved.set('spans', () => [...spans]);
    },
  };
}

export type KeptProjects = ReturnType<typeof createKeptProjects>;

/** What the events say is read from them. */
const writeHistory = ({ heads, own }: History) => ({
  heads: heads.map(({ event, copy }) => ({ event, copy })),
  own,
});

const writeProject = ({ owner, project, updates, follows, logos }: Project) => ({
  owner,
  project,
  updates: writeHistory(updates),
  follows: writeHistory(follows),
  logos: logos.map(({ event, copy }) => ({ event, copy })),
});

type Written = ReturnType<typeof writeProject>;

/** Null for what a version has written that took more for a project than this one does. */
function readProject(value: unknown): Project | null {
  if (!isRecord(value)) return null;
  const { owner, project, updates, follows, logos } = value as Written;
  try {
    return {
      owner,
      project,
      updates: readHistory(updates),
      follows: readHistory(follows),
      logos: logos.map(
        ({ event, copy }): ProjectLogo => ({ event, copy, logo: sound(parseProjectLogo(event.content)) }),
      ),
    };
  } catch {
    return null;
  }
}

const readHistory = ({ heads, own }: Written['updates']): History => ({
  heads: heads.map(({ event, copy }): Head => {
    const { content, pubkey } = sound(readEvent(event));
    return { event, copy, update: sound(parseProjectUpdate(content, pubkey)) };
  }),
  own,
});

function sound<T>(value: T | null): T {
  if (value === null) throw new Error('not what it was');
  return value;
}
