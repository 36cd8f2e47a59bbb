import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { type ProjectDefinition, type ProjectReference, projectAuthority, projectKey } from '../records/definition.ts';
import type { ProjectUpdate } from '../records/update.ts';
import { type Head, type Project, type ProjectLogo, revisionOf } from './fold.ts';

/** A project as it stands for one account. */
export type ProjectView = ProjectReference & {
  readonly key: string;
  /** The newest steps of its history. A member who changes the project says that they have seen these. */
  readonly heads: readonly string[];
  readonly revision: number;
  /** Null while its devices contradict each other, and for members who were taken out. */
  readonly definition: ProjectDefinition | null;
  /** The account takes part. Owners always do. */
  readonly joined: boolean;
  readonly withdrawn: boolean;
  readonly conflicted: boolean;
  readonly logoHeads: readonly string[];
  readonly logoConflicted: boolean;
  /** Null for none. */
  readonly logo: StillImage | null;
};

export function viewProject(project: Project, account: string): ProjectView {
  const { owner, updates } = project;
  const update = agreedUpdate(updates.heads);
  const definition = definitionFor(project, account);
  const logos = currentLogos(project, account);
  const [logo] = logos;
  const logoConflicted = logos.some((other) => other.logo.image?.sha256 !== logo?.logo.image?.sha256);
  return {
    owner,
    project: project.project,
    key: projectKey(project),
    heads: idsOf(updates.heads),
    revision: revisionOf(updates),
    definition,
    joined: definition !== null && (owner === account || hasJoined(project, definition, account)),
    withdrawn: update?.op === 'withdraw',
    conflicted: updates.heads.length > 0 && !update,
    logoHeads: idsOf(logos),
    logoConflicted,
    logo: (!logoConflicted && !definition?.archived && logo?.logo.image) || null,
  };
}

export const idsOf = (signed: readonly Pick<Head, 'event'>[]): readonly string[] =>
  signed.map(({ event }) => event.id).sort();

/** What all heads say. Null when they contradict each other: two devices may do the same at once. */
export function agreedUpdate(heads: readonly Head[]): ProjectUpdate | null {
  const [first, ...others] = heads;
  return first && others.every((other) => meaningOf(other) === meaningOf(first)) ? first.update : null;
}

function meaningOf({ update }: Head): string {
  if (update.op === 'snapshot') return JSON.stringify(update.definition);
  return update.op === 'follow' ? JSON.stringify([update.joined, update.membership]) : update.op;
}

export function definitionFor({ updates }: Project, account: string): ProjectDefinition | null {
  const update = agreedUpdate(updates.heads);
  return update?.op === 'snapshot' && memberOf(update.definition, account) ? update.definition : null;
}

export const memberOf = ({ members }: ProjectDefinition, pubkey: string) =>
  members.find((member) => member.pubkey === pubkey);

/** A member who was added anew, or as an agent, has to join again. */
function hasJoined({ follows }: Project, definition: ProjectDefinition, account: string): boolean {
  const decision = agreedUpdate(follows.heads);
  return decision?.op === 'follow' && decision.joined && decision.membership === memberOf(definition, account)?.epoch;
}

export function authorityOf(project: Project, account: string): string | null {
  const definition = definitionFor(project, account);
  return definition && projectAuthority(project, definition);
}

export function currentLogos(project: Project, account: string): readonly ProjectLogo[] {
  const authority = project.logos.length > 0 ? authorityOf(project, account) : null;
  return project.logos.filter(({ logo }) => logo.authority === authority);
}
