import { type ProjectDefinition, type ProjectReference, projectAuthority } from '../records/definition.ts';
import type { ProjectUpdate } from '../records/update.ts';
import type { Head, History } from './fold.ts';
import { memberOf } from './project-view.ts';

type Snapshot = Extract<ProjectUpdate, { readonly op: 'snapshot' }>;

const definitionsOf = (heads: readonly Head[]): readonly ProjectDefinition[] =>
  heads.flatMap(({ update }) => (update.op === 'snapshot' ? [update.definition] : []));

/** What the person wants, with the revisions in which everybody was added and the authority last changed. */
export function nextDefinition(
  reference: ProjectReference,
  wanted: ProjectDefinition,
  heads: readonly Head[],
  revision: number,
): ProjectDefinition {
  const before = definitionsOf(heads);
  const members = wanted.members.map((member) => {
    const epochs = before.map((definition) => {
      const same = memberOf(definition, member.pubkey);
      return same?.kind === member.kind ? same.epoch : revision;
    });
    const [epoch = revision] = epochs;
    return { ...member, epoch: epochs.every((each) => each === epoch) ? epoch : revision };
  });
  const [first, ...others] = before;
  if (first) {
    const authority = projectAuthority(reference, first);
    const same = { ...wanted, members, authorityRevision: first.authorityRevision };
    const all = [same, ...others].map((each) => projectAuthority(reference, each));
    if (all.every((each) => each === authority)) return same;
  }
  return { ...wanted, members, authorityRevision: revision };
}

/**
 * Whom this device had added in a change that another one did not know when it made the next. Nobody else can tell them that they
 * are not in the project.
 */
export function passedOver(before: History, next: History, { parents, definition }: Snapshot): readonly string[] {
  const unknown = before.heads.filter(
    (head) => !next.heads.includes(head) && !parents.includes(head.event.id) && before.own.some(isHeardAs(head)),
  );
  return removedMembers(definition, unknown);
}

const isHeardAs =
  ({ event }: Head) =>
  ({ id, isHeard }: History['own'][number]) =>
    isHeard && id === event.id;

/** Who was in the project and is no more. */
export function removedMembers(definition: ProjectDefinition, heads: readonly Head[]): readonly string[] {
  const before = definitionsOf(heads).flatMap(({ members }) => members.map(({ pubkey }) => pubkey));
  return [...new Set(before)].filter((pubkey) => !memberOf(definition, pubkey));
}
