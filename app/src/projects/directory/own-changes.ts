import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { createTurns } from '../../../../lib/flow/turns.ts';
import { LOGO_LABEL, PROJECT_LABEL } from '../../../../lib/gift-wrap/layers.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import {
  deriveProjectId,
  type ProjectDefinition,
  type ProjectReference,
  projectAuthority,
  projectKey,
} from '../records/definition.ts';
import { changeIntent, intentDigest } from '../records/digests.ts';
import { signProjectLogo } from '../records/logo.ts';
import type { ProjectIdentity } from '../records/signed-record.ts';
import { type ProjectUpdate, signProjectUpdate } from '../records/update.ts';
import type { ProjectLabel } from '../records/wrap.ts';
import { nextDefinition, removedMembers } from './changes.ts';
import { addOwnUpdate, isFarAhead, newProject, type Project, revisionOf, unheardChanges } from './fold.ts';
import type { KeptProjects, ProjectCopy, ProjectReceipt } from './kept-projects.ts';
import { agreedUpdate, currentLogos, definitionFor, idsOf, memberOf } from './project-view.ts';

/**
 * Each names the heads that the person has seen, and is refused when others hold by now. `request` is the caller's own name for the
 * change: asked for once more, the same gives the same receipt and signs nothing. All reject with the sentence for the person.
 */
export type OwnChanges = {
  create(definition: ProjectDefinition, request: string): Promise<ProjectReceipt>;
  update(
    reference: ProjectReference,
    heads: readonly string[],
    definition: ProjectDefinition,
    request: string,
  ): Promise<ProjectReceipt>;
  /** Whether the account takes part. */
  follow(
    reference: ProjectReference,
    joined: boolean,
    heads: readonly string[],
    request: string,
  ): Promise<ProjectReceipt>;
  /** Null takes the logo away. */
  updateLogo(
    reference: ProjectReference,
    heads: readonly string[],
    logoHeads: readonly string[],
    image: StillImage | null,
    request: string,
  ): Promise<ProjectReceipt>;
};

type OwnChangesNeeds = {
  readonly clock: Clock;
  readonly identity: ProjectIdentity;
  readonly kept: KeptProjects;
  put(project: Project): void;
  /** Throws why projects cannot be changed now. */
  requireReady(): void;
  isClosed(): boolean;
  seal(event: NostrEvent, recipient: string, label: ProjectLabel): NostrEvent;
  /** It is on the disk, and may leave. */
  done(): void;
};

const MOST_UNSENT = 1024;
export const PROJECT_CHANGED = 'Project changed; review its current people and rooms before saving';
const INVITATION_CHANGED = 'The project invitation changed; review it again';
const LOGO_CHANGED = 'Project or logo changed; review it before sharing';
const OTHER_CHANGE = 'This request ID was used for a different project change';
const OTHER_LOGO = 'This request ID was used for a different project logo';

type NewCopy = Pick<ProjectCopy, 'recipient' | 'wrap' | 'of' | 'isWithdrawal'>;

export function createOwnChanges(needs: OwnChangesNeeds) {
  const { clock, identity, kept, put, requireReady, isClosed, seal, done } = needs;
  const account = identity.pubkey;
  const now = () => nowSeconds(clock);
  const inTurn = createTurns();

  const sign = (update: ProjectUpdate) => signProjectUpdate(identity, update, now());

  const projectOf = (reference: ProjectReference) => kept.projects.get(projectKey(reference)) ?? newProject(reference);

  /** Also after the signer has answered: somebody may have changed it meanwhile. */
  function requireSame(signed: Parameters<typeof idsOf>[0], expected: readonly string[], refusal: string): void {
    if (idsOf(signed).join() !== [...expected].sort().join()) throw new Error(refusal);
  }

  function receiptOf(request: string, intent: string, refusal: string): ProjectReceipt | null {
    const receipt = kept.requests.get(request) ?? null;
    if (receipt && receipt.intent !== intent) throw new Error(refusal);
    return receipt;
  }

  function requirePlaces(more: number): void {
    const unsent = [...kept.copies.values()].filter(({ isSent }) => !isSent);
    if (unsent.length + more > MOST_UNSENT) throw new Error('Project journal limit reached');
  }

  const copiesFor = (
    event: NostrEvent,
    recipients: readonly string[],
    label: ProjectLabel = PROJECT_LABEL,
  ): readonly NewCopy[] =>
    recipients.map((recipient) => ({
      recipient,
      wrap: seal(event, recipient, label),
      of: event.id,
      isWithdrawal: false,
    }));

  const ownCopy = (copies: readonly NewCopy[], event: NostrEvent) =>
    copies.find(({ recipient, of }) => recipient === account && of === event.id)?.wrap.id ?? '';

  /** Nothing leaves before it is on the disk. What the disk does not take has not happened. */
  async function commit(
    project: Project,
    copies: readonly NewCopy[],
    request: string,
    receipt: ProjectReceipt,
  ): Promise<ProjectReceipt> {
    const { key } = receipt;
    const before = kept.projects.get(key);
    const copiesBefore = [...kept.copies.values()].filter((copy) => copy.key === key);
    put(project);
    for (const copy of copies) {
      for (const older of copiesBefore) {
        if (older.isWithdrawal && older.recipient === copy.recipient) kept.removeCopy(older.wrap.id);
      }
      const { recipient, wrap, of, isWithdrawal } = copy;
      kept.putCopy({ key, of, recipient, wrap, isWithdrawal, isSent: false });
      if (recipient === account) kept.markOpened(wrap);
    }
    kept.putRequest(request, receipt);
    try {
      await kept.save();
    } catch (error) {
      if (before) kept.put(before);
      else kept.remove(key);
      for (const { wrap } of copies) kept.removeCopy(wrap.id);
      for (const copy of copiesBefore) kept.putCopy(copy);
      kept.removeRequest(request);
      throw error;
    }
    done();
    return receipt;
  }

  async function change(
    reference: ProjectReference,
    expected: readonly string[],
    wanted: ProjectDefinition,
    request: string,
    alsoRemoved: readonly string[] = [],
  ): Promise<ProjectReceipt> {
    requireReady();
    if (reference.owner !== account) throw new Error('Only the project owner can change its shared directory');
    const key = projectKey(reference);
    const intent = changeIntent(reference, 'snapshot', wanted, expected);
    const known = receiptOf(request, intent, OTHER_CHANGE);
    if (known) return known;
    const project = projectOf(reference);
    const { heads } = project.updates;
    requireSame(heads, expected, PROJECT_CHANGED);
    const revision = revisionOf(project.updates) + 1;
    const definition = nextDefinition(reference, wanted, heads, revision);
    const authority = projectAuthority(reference, definition);
    const removed = [...new Set([...removedMembers(definition, heads), ...alsoRemoved])];
    const members = definition.members.map(({ pubkey }) => pubkey);
    requirePlaces(members.length + removed.length);

    const common = { project: reference.project, revision, request, parents: [...expected].sort() };
    const update: ProjectUpdate = { v: 1, op: 'snapshot', ...common, definition };
    const event = await sign(update);
    const copies = [...copiesFor(event, members)];
    for (const recipient of removed) {
      const withdrawal = await sign({ v: 1, op: 'withdraw', ...common, recipient });
      copies.push({
        recipient,
        wrap: seal(withdrawal, recipient, PROJECT_LABEL),
        of: event.id,
        isWithdrawal: true,
      });
    }
    const logo = await logoFor(project, authority, request);
    if (logo) copies.push(...copiesFor(logo.event, members, LOGO_LABEL));

    if (isClosed()) throw new Error('Projects closed while signing');
    const current = projectOf(reference);
    requireSame(current.updates.heads, expected, PROJECT_CHANGED);
    const next: Project = {
      ...current,
      updates: addOwnUpdate(current.updates, { event, update, copy: ownCopy(copies, event) }),
      logos: logo ? [...current.logos, { ...logo, copy: ownCopy(copies, logo.event) }] : current.logos,
    };
    return commit(next, copies, request, { key, head: event.id, intent });
  }

  /** A logo holds for one authority, so the same picture is signed for the next one. */
  async function logoFor(project: Project, authority: string, request: string) {
    const [shown, ...others] = currentLogos(project, account);
    if (!shown?.logo.image || others.length > 0 || shown.logo.authority === authority) return null;
    const refreshed = intentDigest({ refresh: request, authority });
    const logo = { ...shown.logo, authority, version: 1, request: refreshed };
    return { logo, event: await signProjectLogo(identity, logo, now()) };
  }

  async function follow(
    reference: ProjectReference,
    joined: boolean,
    expected: readonly string[],
    request: string,
  ): Promise<ProjectReceipt> {
    requireReady();
    const { owner, project: id } = reference;
    const intent = changeIntent(reference, 'follow', joined, expected);
    const known = receiptOf(request, intent, OTHER_CHANGE);
    if (known) return known;
    const project = projectOf(reference);
    requireSame(project.updates.heads, expected, INVITATION_CHANGED);
    const definition = definitionFor(project, account);
    const member = definition && memberOf(definition, account);
    const [invitation] = idsOf(project.updates.heads);
    if (!member || !invitation) throw new Error(INVITATION_CHANGED);
    requirePlaces(1);
    const update: ProjectUpdate = {
      v: 1,
      op: 'follow',
      owner,
      project: id,
      joined,
      membership: member.epoch,
      invitation,
      revision: revisionOf(project.follows) + 1,
      parents: idsOf(project.follows.heads),
      request,
    };
    const event = await sign(update);
    if (isClosed()) throw new Error('Projects closed while signing');
    const current = projectOf(reference);
    requireSame(current.follows.heads, update.parents, INVITATION_CHANGED);
    const copies = copiesFor(event, [account]);
    const follows = addOwnUpdate(current.follows, { event, update, copy: ownCopy(copies, event) });
    return commit({ ...current, follows }, copies, request, { key: projectKey(reference), head: event.id, intent });
  }

  async function changeLogo(
    reference: ProjectReference,
    expected: readonly string[],
    logoHeads: readonly string[],
    image: StillImage | null,
    request: string,
  ): Promise<ProjectReceipt> {
    requireReady();
    if (reference.owner !== account) throw new Error('Only the project owner can change its logo');
    const key = projectKey(reference);
    const project = projectOf(reference);
    const definition = definitionFor(project, account);
    if (!definition) throw new Error('Review the current project before changing its logo');
    const authority = projectAuthority(reference, definition);
    const seen = { heads: [...expected].sort(), logoHeads: [...logoHeads].sort() };
    const intent = intentDigest({ key, authority, ...seen, image });
    const known = receiptOf(request, intent, OTHER_LOGO);
    if (known) return known;
    const requireSeen = (current: Project) => {
      requireSame(current.updates.heads, expected, LOGO_CHANGED);
      requireSame(currentLogos(current, account), logoHeads, LOGO_CHANGED);
    };
    requireSeen(project);
    requirePlaces(definition.members.length);
    const version = Math.max(0, ...currentLogos(project, account).map(({ logo }) => logo.version)) + 1;
    const logo = { v: 1, op: 'logo', project: reference.project, authority, version, request, image } as const;
    const event = await signProjectLogo(identity, logo, now());
    if (isClosed()) throw new Error('Projects closed while signing the logo');
    const current = projectOf(reference);
    requireSeen(current);
    const members = definition.members.map(({ pubkey }) => pubkey);
    const copies = copiesFor(event, members, LOGO_LABEL);
    const logos = [...current.logos, { event, logo, copy: ownCopy(copies, event) }];
    return commit({ ...current, logos }, copies, request, { key, head: event.id, intent });
  }

  /** Tells people that they are out of the project as it stands now. */
  async function withdraw(reference: ProjectReference, recipients: readonly string[]): Promise<void> {
    const [head] = projectOf(reference).updates.heads;
    if (!head) return;
    const { project, revision, parents } = head.update;
    for (const recipient of recipients) {
      const common = { project, revision, request: crypto.randomUUID(), parents };
      const event = await sign({ v: 1, op: 'withdraw', ...common, recipient });
      if (isClosed()) return;
      const wrap = seal(event, recipient, PROJECT_LABEL);
      const key = projectKey(reference);
      kept.putCopy({ key, of: head.event.id, recipient, wrap, isWithdrawal: true, isSent: false });
    }
    await kept.save();
  }

  /** Signs anew what nobody else takes in, because the clock was ahead when it was signed. */
  async function renew(): Promise<void> {
    const isAhead = ({ event }: { readonly event: NostrEvent }) => isFarAhead(event.created_at, now());
    for (const project of [...kept.projects.values()]) {
      const { updates, follows } = project;
      const definition = definitionFor(project, account);
      if (definition && project.owner === account && updates.heads.some(isAhead)) {
        const unheard = unheardChanges(updates, now());
        const removed = [...kept.copies.values()].filter(
          ({ of, isWithdrawal }) => isWithdrawal && unheard.some(({ id }) => id === of),
        );
        const recipients = removed.map(({ recipient }) => recipient);
        await change(project, idsOf(updates.heads), definition, crypto.randomUUID(), recipients);
      }
      const decision = agreedUpdate(follows.heads);
      if (definition && decision?.op === 'follow' && follows.heads.some(isAhead)) {
        await follow(project, decision.joined, idsOf(projectOf(project).updates.heads), crypto.randomUUID());
      }
      const logos = currentLogos(projectOf(project), account);
      const [shown] = logos;
      if (shown && project.owner === account && logos.some(isAhead)) {
        const heads = idsOf(projectOf(project).updates.heads);
        await changeLogo(project, heads, idsOf(logos), shown.logo.image, crypto.randomUUID());
      }
    }
  }

  return {
    create: (definition: ProjectDefinition, request: string) =>
      inTurn(async () =>
        change({ owner: account, project: deriveProjectId(account, request) }, [], definition, request),
      ),
    update: (...asked: Parameters<OwnChanges['update']>) =>
      inTurn(() => {
        // without heads it would be made, not changed
        if (asked[1].length === 0) throw new Error(PROJECT_CHANGED);
        return change(...asked);
      }),
    follow: (...asked: Parameters<OwnChanges['follow']>) => inTurn(() => follow(...asked)),
    updateLogo: (...asked: Parameters<OwnChanges['updateLogo']>) => inTurn(() => changeLogo(...asked)),
    withdraw: (...asked: Parameters<typeof withdraw>) => inTurn(() => withdraw(...asked)),
    renew: () => inTurn(renew),
  };
}
