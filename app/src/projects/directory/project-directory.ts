import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { PROJECT_LABEL } from '../../../../lib/gift-wrap/layers.ts';
import { messageOf } from '../../../../lib/message-of.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import type { LargeRecords } from '../../../../lib/storage/large-records.ts';
import { SIGNER_AWAY } from '../../account/sealing-signer.ts';
import type { InboxSigner } from '../../people/inbox/inbox-signer.ts';
import type { MessageRelays } from '../../people/inbox/message-relays.ts';
import { createCopyOpener } from '../../people/inbox/open-copies.ts';
import { proveSigner } from '../../people/inbox/prove-signer.ts';
import type { InboxReadingNeeds } from '../../people/inbox/read-inbox.ts';
import { projectKey } from '../records/definition.ts';
import type { ProjectIdentity } from '../records/signed-record.ts';
import { isProjectWrap, readUnwrapped, type Unwrapped, wrapForProject } from '../records/wrap.ts';
import { passedOver } from './changes.ts';
import { createProjectDelivery } from './deliver.ts';
import { createEarlyArrivals } from './early-arrivals.ts';
import {
  foldLogos,
  foldUpdate,
  type History,
  isFarAhead,
  markHeard,
  newProject,
  type Project,
  unheardChanges,
} from './fold.ts';
import { createKeptProjects, type ProjectCopy } from './kept-projects.ts';
import { createOwnChanges, type OwnChanges, PROJECT_CHANGED } from './own-changes.ts';
import { authorityOf, currentLogos, definitionFor, memberOf, type ProjectView, viewProject } from './project-view.ts';
import { createProjectReading } from './read-projects.ts';
import { projectsToForget } from './who-gives-way.ts';

export type ProjectDirectoryNeeds = Pick<InboxReadingNeeds, 'lock'> & {
  readonly clock: Clock;
  readonly random: () => number;
  readonly records: LargeRecords;
  readonly identity: ProjectIdentity;
  /** All on which the account reads: its general ones, and those for private messages. */
  readonly relays: MessageRelays;
  /** The account's signer: the same object as long as it is the same signer. Null while it is away. */
  signer(): InboxSigner | null;
  /** Others are strangers: what they send gives way first. */
  isKnown(pubkey: string): boolean;
  isBlocked(pubkey: string): boolean;
  /** Brings it to where its recipient reads. Gives whether it is there. `isWanted`: it may still leave. */
  publish(copy: ProjectCopy, isWanted: () => boolean): Promise<boolean>;
  /** A change that was made here, and that no relay had yet, does not hold: the same project was changed elsewhere. */
  gaveWay(text: string): void;
};

export type ProjectsSnapshot = {
  readonly projects: readonly ProjectView[];
  /** What others have changed is known, so that projects can be changed here. */
  readonly isReady: boolean;
  readonly pendingSends: number;
  readonly error: string | null;
};

/** The shared projects of one account. It lives as long as the account acts here. */
export interface ProjectDirectory extends OwnChanges {
  snapshot(): ProjectsSnapshot;
  onChange(listener: () => void): () => void;
  /** Sends what did not leave, and reads anew. */
  retry(): void;
  /** Whether public relays may be used. */
  allow(isAllowed: boolean): void;
  /** Another signer may be there now. */
  signerChanged(): void;
  close(): Promise<void>;
}

const ELSEWHERE = 'Shared projects are open in another tab. Use that tab or close it, then retry.';
const NOT_SAVED = 'Projects could not be saved';

/** So often it is looked whether relays still have what was sent. */
const LOOK_AGAIN_MS = 86_400_000;

export function createProjectDirectory(needs: ProjectDirectoryNeeds): ProjectDirectory {
  const { clock, random, identity, isKnown, isBlocked, gaveWay } = needs;
  const account = identity.pubkey;
  const kept = createKeptProjects(needs.records);
  const changed = createListeners('projects');
  const early = createEarlyArrivals(clock);
  const now = () => nowSeconds(clock);
  let error: string | null = null;
  let isLoaded = false;
  let isAllowed = false;
  let isClosed = false;
  let lookedAt: number | null = null;
  let hasRenewed = false;
  let lastSigner: InboxSigner | null = null;

  function presentSigner(): InboxSigner {
    const signer = needs.signer();
    if (!signer) throw new Error('The signer is away.');
    return signer;
  }
  const isKeyHere = () => needs.signer()?.isHere === true;

  const opener = createCopyOpener<Unwrapped>({
    clock,
    open: async ({ pubkey, content }) => readUnwrapped(await presentSigner().decrypt(pubkey, content), account),
    prove: async () => proveSigner(presentSigner(), account),
    judge: (failure) => needs.signer()?.judge(failure) ?? 'trouble',
    take,
    onChange: settle,
  });

  const reading = createProjectReading({
    account,
    clock,
    lock: (_name, work) => needs.lock(`quendle.shared-projects.v1.${account}`, work),
    relays: needs.relays,
    spanOf: kept.spanOf,
    isNew: (wrap) =>
      isProjectWrap(wrap, account) &&
      // no wrap is dated ahead: this clock is behind, and what is in the wrap would seem to be from a time that never comes
      !isFarAhead(wrap.created_at, now()) &&
      !kept.hasOpened(wrap.id) &&
      !opener.has(wrap.id) &&
      !early.has(wrap.id),
    take: opener.add,
    isKeyHere,
    // another signer may take hours
    opened: async () => (isKeyHere() ? opener.settled() : undefined),
    async prepare(signal) {
      await load();
      if (signal.aborted) return;
      signerChanged();
      signal.addEventListener('abort', opener.stop);
    },
    onChange: settle,
  });

  const isReady = () => isLoaded && !isClosed && error === null && reading.isThrough && opener.untried === 0;
  /** Relays that ask who reads there go on asking while the signer is away. */
  const problem = () => error ?? (isLoaded && !isReady() && !needs.signer() ? SIGNER_AWAY : null);

  const delivery = createProjectDelivery({
    account,
    kept,
    isInTouch: () => isReady() && reading.isInTouch,
    publish: needs.publish,
    leaves,
    sent: (copy) => kept.putCopy({ ...copy, isSent: true }),
    onChange: () => save(),
  });

  async function load(): Promise<void> {
    try {
      await kept.load();
      error = null;
      isLoaded = true;
    } catch (failure) {
      error = messageOf(failure) || NOT_SAVED;
      throw failure;
    } finally {
      changed.tell();
    }
  }

  function save(): void {
    kept.save().then(
      () => {
        error = null;
        changed.tell();
      },
      (failure) => {
        console.warn('Projects could not be kept:', failure);
        error = messageOf(failure) || NOT_SAVED;
        changed.tell();
      },
    );
  }

  function settle(): void {
    if (isClosed || !isLoaded) return;
    for (const key of projectsToForget(kept.projects.values(), { account, isKnown })) kept.remove(key);
    if (opener.isEmpty) for (const { url, span } of reading.spans()) kept.setSpan(url, span);
    save();
    delivery.goOn();
    void lookAfterOwn().catch((failure) => console.warn('Projects could not be sent again:', failure));
  }

  function take(wrap: NostrEvent, opened: Unwrapped): void {
    if (opened.kind !== 'nothing') {
      const arrive = () => {
        take(wrap, opened);
        settle();
      };
      if (early.holdBack(wrap, opened.event.created_at, arrive)) return;
    }
    kept.markOpened(wrap);
    if (opened.kind === 'nothing' || isFarAhead(opened.event.created_at, now())) return;
    const { event } = opened;
    const copy = wrap.id;
    if (opened.kind === 'logo') {
      const { logo } = opened;
      const project = projectOf({ owner: event.pubkey, project: logo.project });
      if (project.logos.some((other) => other.event.id === event.id)) return;
      put({ ...project, logos: [...project.logos, { event, logo, copy }] });
      return;
    }
    const { update } = opened;
    const isFollow = update.op === 'follow';
    const project = projectOf({ owner: isFollow ? update.owner : event.pubkey, project: update.project });
    const before = isFollow ? project.follows : project.updates;
    const next = foldUpdate(before, { event, update, copy }, now());
    if (next === before) return;
    const concerned = next.own.length === 0 ? giveWay(before, isFollow) : [];
    put(isFollow ? { ...project, follows: next } : { ...project, updates: next });
    if (event.pubkey !== account || update.op !== 'snapshot') return;
    const left = new Set([...passedOver(before, next, update), ...concerned]);
    for (const { pubkey } of update.definition.members) left.delete(pubkey);
    if (left.size === 0) return;
    own
      .withdraw(project, [...left])
      .then(delivery.send, (failure) => console.warn('Somebody was not told that they are out of a project:', failure));
  }

  /**
   * Withdraws changes that were made here, before further devices hear of them. Gives the people for whom they were: a change that
   * takes a member out or back in replaces what they were to hear before, so they may still have an earlier state.
   */
  function giveWay(history: History, isFollow: boolean): readonly string[] {
    const unheard = unheardChanges(history, now());
    if (unheard.length === 0) return [];
    const withdrawn = [...kept.copies.values()].filter(({ of }) => unheard.some(({ id }) => id === of));
    for (const { wrap } of withdrawn) kept.removeCopy(wrap.id);
    if (!isFollow) gaveWay(PROJECT_CHANGED);
    return withdrawn.map(({ recipient }) => recipient);
  }

  const projectOf = (reference: Parameters<typeof newProject>[0]): Project =>
    kept.projects.get(projectKey(reference)) ?? newProject(reference);

  function put(project: Project): void {
    const [head] = project.updates.heads;
    const logos = foldLogos(project.logos, authorityOf(project, account), head?.event.created_at ?? 0);
    const next = { ...project, logos };
    kept.put(next);
    for (const copy of copiesOf(next)) if (!isStillMeant(copy, next)) kept.removeCopy(copy.wrap.id);
  }

  const copiesOf = (project: Project): readonly ProjectCopy[] => {
    const key = projectKey(project);
    return [...kept.copies.values()].filter((copy) => copy.key === key);
  };

  function isStillMeant({ of, recipient, isWithdrawal }: ProjectCopy, project: Project): boolean {
    const definition = definitionFor(project, account);
    const isMember = definition !== null && memberOf(definition, recipient) !== undefined;
    if (isWithdrawal) return !isMember;
    // by this one it shows whether relays still have what went out with it
    if (recipient === account && copiesOf(project).some((copy) => copy.isWithdrawal && copy.of === of)) return true;
    if ([...project.updates.heads, ...project.follows.heads].some(({ event }) => event.id === of)) return true;
    return isMember && currentLogos(project, account).some(({ event }) => event.id === of);
  }

  function leaves({ key, of }: ProjectCopy): void {
    const project = kept.projects.get(key);
    if (!project) return;
    const { updates, follows } = project;
    kept.put({ ...project, updates: markHeard(updates, of), follows: markHeard(follows, of) });
  }

  const own = createOwnChanges({
    clock,
    identity,
    kept,
    put,
    requireReady() {
      if (!isReady()) throw new Error(problem() ?? 'Wait for project history to finish loading');
    },
    isClosed: () => isClosed,
    seal: (event, recipient, label) => wrapForProject(event, recipient, label, { now: now(), random }),
    done() {
      changed.tell();
      delivery.send();
    },
  });

  /** Once it is known what other devices have done. */
  async function lookAfterOwn(): Promise<void> {
    if (!isReady() || !reading.isInTouch) return;
    if (!hasRenewed) {
      hasRenewed = true;
      await own.renew();
    }
    if (lookedAt !== null && clock.steadyMs() < lookedAt + LOOK_AGAIN_MS) return;
    lookedAt = clock.steadyMs();
    await sendLostAgain();
  }

  /** What relays don't give this account any more they have lost for others as well, who may have been away. */
  async function sendLostAgain(): Promise<void> {
    const signedHere = [...kept.copies.values()].filter(({ recipient, isSent }) => recipient === account && isSent);
    const signedElsewhere = [...kept.projects.values()].flatMap((project) => {
      const { owner, updates, follows } = project;
      const heads = [...(owner === account ? updates.heads : []), ...follows.heads];
      return heads.filter(({ copy }) => !kept.copies.has(copy)).map((head) => ({ project, head }));
    });
    const ids = [...signedHere.map(({ wrap }) => wrap.id), ...signedElsewhere.map(({ head }) => head.copy)];
    const there = ids.length > 0 ? await reading.whichAreThere(ids) : null;
    if (!there || isClosed) return;
    const lost = new Set(signedHere.flatMap(({ wrap, of }) => (there.has(wrap.id) ? [] : [of])));
    for (const copy of [...kept.copies.values()]) if (lost.has(copy.of)) kept.putCopy({ ...copy, isSent: false });
    const others = signedElsewhere.filter(({ head }) => !there.has(head.copy));
    for (const { project, head } of others) sealAnew(project, head);
    if (lost.size + others.length > 0) delivery.send();
  }

  function sealAnew(project: Project, { event, update }: Project['updates']['heads'][number]): void {
    const readers = update.op === 'snapshot' ? update.definition.members.map(({ pubkey }) => pubkey) : [account];
    const key = projectKey(project);
    for (const recipient of readers) {
      const wrap = wrapForProject(event, recipient, PROJECT_LABEL, { now: now(), random });
      kept.putCopy({ key, of: event.id, recipient, wrap, isWithdrawal: false, isSent: false });
      if (recipient === account) kept.markOpened(wrap);
    }
  }

  function signerChanged(): void {
    const signer = needs.signer();
    if (signer) opener.start();
    else opener.stop();
    if (signer && signer !== lastSigner) reading.again();
    lastSigner = signer;
  }

  return {
    create: own.create,
    update: own.update,
    follow: own.follow,
    updateLogo: own.updateLogo,
    snapshot() {
      const views = [...kept.projects.values()]
        .filter(({ owner, updates }) => updates.heads.length > 0 && !isBlocked(owner))
        .map((project) => viewProject(project, account));
      return {
        projects: views.sort((a, b) => (a.definition?.name ?? a.key).localeCompare(b.definition?.name ?? b.key)),
        isReady: isReady(),
        pendingSends: delivery.pending,
        error: reading.isElsewhere ? ELSEWHERE : problem(),
      };
    },
    onChange: changed.add,
    retry() {
      signerChanged();
      reading.next();
      delivery.send();
    },
    allow(next) {
      if (next === isAllowed || isClosed) return;
      isAllowed = next;
      if (next) reading.start();
      else reading.stop();
      changed.tell();
    },
    signerChanged,
    async close() {
      isClosed = true;
      reading.stop();
      opener.stop();
      delivery.close();
      early.close();
      changed.clear();
      if (isLoaded) await kept.save().catch((failure) => console.warn('Projects could not be kept:', failure));
    },
  };
}
