import { createListeners } from '../../../lib/flow/listeners.ts';
import { NEEDS_NOSTR } from '../account/network/account-network.ts';
import type { Person } from '../account/person.ts';
import { sealingSigner } from '../account/sealing-signer.ts';
import { type SignedInPerson, whileSignedIn } from '../account/while-signed-in.ts';
import type { Page } from '../open/page.ts';
import type { PageInbox } from '../people/inbox/connect-inbox.ts';
import { type InboxSigner, inboxSigner } from '../people/inbox/inbox-signer.ts';
import type { KnownPeople } from '../people/known-people.ts';
import { signerFailure } from '../people/write/signer-step.ts';
import type { ProjectInList } from '../rooms/list/project-filter.ts';
import type { ProjectDirectory } from './directory/project-directory.ts';
import { createProjectRelays } from './project-relays.ts';
import { type RoomOfProject, roomsOfProjects } from './project-rooms.ts';
import { createProjectPublisher } from './publish-copy.ts';
import type { RoomToAdd } from './screen/project-draft.ts';
import type { ProjectsNeeds } from './screen/projects-sheet.tsx';

/** The projects of whoever acts here. */
export interface SharedProjects {
  /** Of those in which the person takes part. */
  readonly rooms: readonly RoomOfProject[];
  /** For the list of rooms. */
  readonly inList: readonly ProjectInList[];
  /** Those that have this room. */
  of(roomId: string): readonly ProjectInList[];
  /** Not answered yet. */
  readonly invitations: number;
  onChange(listener: () => void): () => void;
  /** Shows them, and offers to put this room into one. */
  open(room?: RoomToAdd): void;
  /** Begins a new one. */
  begin(): void;
}

type SharedProjectsNeeds = Pick<ProjectsNeeds, 'known' | 'rooms' | 'people' | 'notifications' | 'openRoom'> & {
  readonly inbox: PageInbox;
  readonly known: KnownPeople;
};

const NO_NIP44 =
  'Your signer does not support encrypted shared projects. Connect a Nostr signer with NIP-44 support to use them.';
const SIGNED_OUT = 'Sign in with your Nostr account to share projects across people and devices.';

export function createSharedProjects(person: Person, page: Page, needs: SharedProjectsNeeds): SharedProjects {
  const changed = createListeners('shared projects');
  let rooms: readonly RoomOfProject[] = [];
  let inList: readonly ProjectInList[] = [];
  let invitations = 0;
  let shown = '';

  const here = whileSignedIn(person, (account) => ({ account, directory: follow(account) }));

  async function follow(signedIn: SignedInPerson): Promise<ProjectDirectory | null> {
    const directory = await connectDirectory(signedIn, page, needs);
    if (!directory) return null;
    const update = () => {
      const { projects } = directory.snapshot();
      rooms = roomsOfProjects(projects, signedIn.pubkey);
      inList = [...new Set(rooms.map(({ project }) => project))].map((project) => ({
        key: project.key,
        owner: project.owner,
        name: project.definition?.name ?? '',
        isOwn: project.owner === signedIn.pubkey,
        rooms: new Set(rooms.flatMap((each) => (each.project === project ? [each.room] : []))),
      }));
      invitations = projects.filter(({ joined, definition }) => !joined && definition && !definition.archived).length;
      // whoever hears of it reads all rooms anew
      const marks = rooms.map(({ room, project }) => [room, ...project.heads, ...project.logoHeads]);
      const next = JSON.stringify([invitations, marks]);
      if (next !== shown) changed.tell();
      shown = next;
    };
    signedIn.onClose(directory.onChange(update));
    signedIn.onClose(needs.known.inRooms.onChange(update));
    signedIn.onClose(() => {
      rooms = [];
      inList = [];
      invitations = 0;
      shown = '';
      changed.tell();
    });
    return directory;
  }

  async function show(isNew: boolean, offered: RoomToAdd | null = null): Promise<void> {
    const { current } = here;
    const problem = !page.network.nostr ? NEEDS_NOSTR : current ? whyNot(current.account) : SIGNED_OUT;
    if (!current || problem) {
      page.showStatus({ kind: 'problem', text: problem ?? SIGNED_OUT });
      return;
    }
    const { account } = current;
    const [{ openProjects }, directory] = await Promise.all([import('./screen/projects-sheet.tsx'), current.directory]);
    if (directory && account.current()) openProjects(account, page, { ...needs, directory, isNew, offered });
  }

  return {
    get rooms() {
      return rooms;
    },
    get inList() {
      return inList;
    },
    of: (roomId) => inList.filter((project) => project.rooms.has(roomId)),
    get invitations() {
      return invitations;
    },
    onChange: changed.add,
    open: (room) => void show(false, room),
    begin: () => void show(true),
  };
}

function whyNot({ account }: SignedInPerson): string | null {
  const { current } = account;
  return current && current.method !== 'bunker' && !current.signer.nip44 ? NO_NIP44 : null;
}

/** Null when the person has gone before the code was there. The list of rooms does not wait for it. */
async function connectDirectory(
  person: SignedInPerson,
  page: Page,
  { inbox, known }: Pick<SharedProjectsNeeds, 'inbox' | 'known'>,
): Promise<ProjectDirectory | null> {
  const { createProjectDirectory } = await import('./directory/project-directory.ts');
  if (!person.current()) return null;
  const { pubkey, account } = person;
  const { clock, random, network } = page;
  let signer: { readonly of: typeof account.current; readonly opens: InboxSigner | null } = { of: null, opens: null };

  function currentSigner(): InboxSigner | null {
    const { current } = account;
    if (signer.of !== current) {
      const needs = {
        current: () => account.current,
        nowMs: clock.nowMs,
        openSocket: (url: string) => new WebSocket(url),
      };
      signer = { of: current, opens: current?.pubkey === pubkey ? inboxSigner(current, needs) : null };
    }
    return signer.opens;
  }

  const sealing = sealingSigner(pubkey, { clock, account, reconnect: person.reconnect });
  const directory = createProjectDirectory({
    clock,
    random,
    lock: page.lock,
    // beside the rooms, which also stay when a persona is removed
    records: page.largeRecords.of('projects', pubkey),
    identity: {
      pubkey,
      signEvent: (event) =>
        sealing.signEvent(event, person.current).catch((error) => {
          throw new Error(signerFailure(error, { verb: 'sign', copy: 'this project' }));
        }),
    },
    relays: createProjectRelays(page, inbox),
    signer: currentSigner,
    isKnown: (other) => known.isContact(other) || inbox.current?.isKnown(other) === true,
    isBlocked: known.inRooms.has,
    publish: createProjectPublisher(pubkey, page.relays, inbox),
    gaveWay: (text) => page.showStatus({ kind: 'problem', text }),
  });
  const allow = () => directory.allow(network.nostr);
  person.onClose(directory.close);
  person.onClose(network.listen(allow));
  person.onClose(account.onChange(directory.signerChanged));
  // everybody is a stranger until then
  void (known.current?.opened ?? Promise.resolve()).then(allow);
  return directory;
}
