import { beyond } from '../../people/inbox/kept-copies.ts';
import { projectKey } from '../records/definition.ts';
import type { Project } from './fold.ts';
import { viewProject } from './project-view.ts';

/** Anybody in the world can name the account a member. Its own projects, and those that it has joined, have places of their own. */
const MOST_INVITATIONS = 128;
/** Of those who took the account out and whom it knows, the revision stays: an older invitation would come back. */
const MOST_WITHDRAWN = 128;

type Known = { readonly account: string; isKnown(pubkey: string): boolean };

/** The keys of those that have no place any more. */
export function projectsToForget(projects: Iterable<Project>, { account, isKnown }: Known): readonly string[] {
  const others = [...projects]
    .filter(({ owner, follows }) => owner !== account && !follows.heads.some(isJoining))
    .map((project) => {
      const { withdrawn } = viewProject(project, account);
      const isOfKnown = isKnown(project.owner);
      const [first] = [...project.updates.heads, ...project.logos];
      return {
        id: projectKey(project),
        of: project.owner,
        at: first?.event.created_at ?? 0,
        stays: withdrawn && isOfKnown,
        goesFirst: withdrawn || !isOfKnown,
      };
    });
  const withdrawn = others.filter(({ stays }) => stays);
  const invitations = others.filter(({ stays }) => !stays);
  return [...beyond(MOST_WITHDRAWN, withdrawn), ...beyond(MOST_INVITATIONS, invitations)].map(({ id }) => id);
}

const isJoining = ({ update }: Project['follows']['heads'][number]) => update.op === 'follow' && update.joined;
