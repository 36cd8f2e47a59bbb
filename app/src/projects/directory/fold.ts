import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { ProjectReference } from '../records/definition.ts';
import type { ProjectLogoUpdate } from '../records/logo.ts';
import type { ProjectUpdate } from '../records/update.ts';
import { LONGEST_WAIT_SECONDS } from './early-arrivals.ts';

/** An update that nothing has replaced. Devices that change a project at once make several. */
export type Head = {
  readonly event: NostrEvent;
  readonly update: ProjectUpdate;
  /** The wrap by which this account has it. */
  readonly copy: string;
};

/** All heads have the same revision. */
export type History = {
  readonly heads: readonly Head[];
  /** The changes that were made here since the last one from elsewhere, the oldest first. */
  readonly own: readonly OwnChange[];
};

type OwnChange = {
  readonly id: string;
  readonly revision: number;
  readonly signedAt: Seconds;
  readonly isHeard: boolean;
};

export type ProjectLogo = {
  readonly event: NostrEvent;
  readonly logo: ProjectLogoUpdate;
  readonly copy: string;
};

/** What this account knows of one project. */
export type Project = ProjectReference & {
  /** The changes that its owner has made. */
  readonly updates: History;
  /** The answers of this account whether it takes part. */
  readonly follows: History;
  /** The logos, also those that came before the definition to which they belong. */
  readonly logos: readonly ProjectLogo[];
};

const MOST_HEADS = 8;
const MOST_OWN = 64;
const NO_HISTORY: History = { heads: [], own: [] };

export const newProject = ({ owner, project }: ProjectReference): Project => ({
  owner,
  project,
  updates: NO_HISTORY,
  follows: NO_HISTORY,
  logos: [],
});

export const revisionOf = ({ heads }: History): number => heads[0]?.update.revision ?? 0;

/** Whether a clock has dated a change so far ahead that no device takes it in. */
export const isFarAhead = (signedAt: Seconds, now: Seconds): boolean => signedAt > now + LONGEST_WAIT_SECONDS;

/**
 * Changes that were made here and that nobody can have taken in. They give way to what another device of the account has changed since the
 * revision before them:
 *
 *     here, without a network:  3 → 4 → 5      elsewhere:  3 → 4'      in the end:  4'
 */
export function unheardChanges({ own }: History, now: Seconds): readonly OwnChange[] {
  const first = own.findIndex(({ isHeard, signedAt }) => !isHeard || isFarAhead(signedAt, now));
  return first < 0 ? [] : own.slice(first);
}

/** Takes in what came from elsewhere. Gives the same history when it changes nothing. */
export function foldUpdate(history: History, head: Head, now: Seconds): History {
  const { heads, own } = history;
  const { revision } = head.update;
  const { id } = head.event;
  const current = revisionOf(history);
  if ([...heads.map(({ event }) => event), ...own].some((known) => known.id === id)) return history;
  const [unheard] = unheardChanges(history, now);
  if (revision > current || (unheard && revision >= unheard.revision)) return { heads: [head], own: [] };
  return revision < current || heads.length >= MOST_HEADS ? history : { heads: [...heads, head], own };
}

/** Puts a change in place that was made here. */
export function addOwnUpdate({ own }: History, head: Head): History {
  const { event, update } = head;
  const change = { id: event.id, revision: update.revision, signedAt: event.created_at, isHeard: false };
  return { heads: [head], own: [...own, change].slice(-MOST_OWN) };
}

/**
 * Notes that a relay may have this change, and with it all before it. Those that are dated later were signed before the clock
 * was set back.
 */
export function markHeard(history: History, id: string): History {
  const last = history.own.findIndex((change) => change.id === id);
  const heard = history.own[last];
  if (!heard) return history;
  const before = history.own.slice(0, last + 1).filter(({ signedAt }) => signedAt <= heard.signedAt);
  return {
    ...history,
    own: [...before.map((change) => ({ ...change, isHeard: true })), ...history.own.slice(last + 1)],
  };
}

/** Keeps only the latest logos for the authority that holds now, and those that may be for the next one. */
export function foldLogos(logos: readonly ProjectLogo[], authority: string | null, since: Seconds) {
  const present = logos.filter(({ logo }) => logo.authority === authority);
  const version = Math.max(...present.map(({ logo }) => logo.version));
  const latest = present.filter(({ logo }) => logo.version === version);
  const coming = logos.filter(({ event, logo }) => logo.authority !== authority && event.created_at >= since);
  // the newest ones: a sender of many pushes out their own
  return [...latest.slice(0, MOST_HEADS), ...coming.slice(-MOST_HEADS)];
}
