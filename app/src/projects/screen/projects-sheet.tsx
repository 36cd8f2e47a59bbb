import type { VNode } from 'preact';
import { messageOf } from '../../../../lib/message-of.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton, type MenuItem } from '../../../../lib/ui/menu.tsx';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { SignedInPerson } from '../../account/while-signed-in.ts';
import { levelItems } from '../../notifications/notifications-menu.ts';
import type { PersonNotifications } from '../../notifications/room-notifications.ts';
import type { Page } from '../../open/page.ts';
import type { KnownPeople } from '../../people/known-people.ts';
import { openLogoEditor } from '../../pictures/logo-editor.tsx';
import type { SavedRoom } from '../../records/saved-room.ts';
import { roomTitle } from '../../records/saved-rooms.ts';
import type { ProjectDirectory } from '../directory/project-directory.ts';
import type { ProjectView } from '../directory/project-view.ts';
import { mayBeShared } from '../project-rooms.ts';
import type { PersonToAdd, RoomToAdd } from './project-draft.ts';
import { ProjectForm } from './project-form.tsx';
import { labelMembers, projectLine, projectsStatus } from './project-words.ts';
import { ReviewProject } from './review-project.tsx';
import { whenReady } from './when-ready.ts';

export type ProjectsNeeds = {
  readonly known: Pick<KnownPeople, 'nameOf' | 'inRooms'>;
  readonly notifications: Pick<PersonNotifications, 'inProject'>;
  /** Their own rooms. */
  rooms(): readonly SavedRoom[];
  /** Those in the room on screen. */
  people(): readonly PersonToAdd[];
  openRoom(room: { readonly link: string; readonly title: string }): void;
  readonly directory: ProjectDirectory;
  /** Begins a new one at once. */
  readonly isNew: boolean;
  /** To put into one of them. */
  readonly offered: RoomToAdd | null;
};

const CONFLICTING =
  'Different changes were signed at the same revision. The owner must reconcile them before this project can be used.';
const NOT_SHARED = 'This room cannot be shared through a project. Choose a persistent room with an invitation.';

/** All projects of the account, and the invitations to others. */
export function openProjects(person: SignedInPerson, page: Page, needs: ProjectsNeeds): void {
  const { directory, known, offered, isNew } = needs;
  const { document } = page.window;
  const account = person.pubkey;
  const namesIn = ({ definition }: ProjectView) => labelMembers(definition?.members ?? [], known);
  const openOver = (view: (sheet: Sheet) => VNode) =>
    openSheet(document, { id: 'projectDialog', label: 'projectTitle', life: person, closedBy: 'closerequest', view });

  const edit = (project: ProjectView | null, room: RoomToAdd | null = null) =>
    openOver((sheet) => (
      <ProjectForm
        sheet={sheet}
        account={account}
        ownName={person.name()}
        project={project}
        offered={room}
        people={needs.people()}
        rooms={needs.rooms().map((each) => ({ roomId: each.roomId, link: each.link, title: roomTitle(each) }))}
        namesAmong={(members) => labelMembers(members, known)}
        save={(definition, request) =>
          whenReady(directory, page.clock, () =>
            project
              ? directory.update(project, project.heads, definition, request)
              : directory.create(definition, request),
          )
        }
      />
    ));

  const review = (project: ProjectView) =>
    openOver((sheet) => (
      <ReviewProject
        sheet={sheet}
        account={account}
        project={project}
        nameOf={namesIn(project)}
        join={(request) =>
          whenReady(directory, page.clock, () => directory.follow(project, true, project.heads, request))
        }
      />
    ));

  function editLogo(project: ProjectView): void {
    const request = crypto.randomUUID();
    openLogoEditor(document, {
      kind: 'projectLogo',
      name: project.definition?.name ?? '',
      image: project.logo,
      life: person,
      save: (image) =>
        whenReady(directory, page.clock, () =>
          directory.updateLogo(project, project.heads, project.logoHeads, image, request),
        ),
    });
  }

  function hide(project: ProjectView): void {
    const change = () => directory.follow(project, false, project.heads, crypto.randomUUID());
    whenReady(directory, page.clock, change).catch((error) => {
      page.showStatus({ kind: 'problem', text: messageOf(error) || 'Project choice could not be saved' });
    });
  }

  const notificationsOf = ({ key, project }: ProjectView): MenuItem => ({
    id: `project-notifications-${project}`,
    label: 'Notifications',
    icon: 'bell',
    sections: () => [levelItems(needs.notifications.inProject(key))],
  });

  function menuOf(project: ProjectView): readonly MenuItem[] {
    if (project.owner !== account)
      return [{ label: 'Hide from my projects', icon: 'eyeOff', run: () => hide(project) }];
    const editItem: MenuItem = {
      label: project.conflicted ? 'Resolve project' : 'Edit project',
      icon: 'edit',
      run: () => edit(project),
    };
    if (!project.definition || project.definition.archived) return [editItem];
    const label = project.logoConflicted ? 'Resolve project logo' : 'Change project logo';
    return [editItem, { label, icon: 'picture', run: () => editLogo(project) }];
  }

  openSheet(document, {
    id: 'projects',
    label: 'projectsTitle',
    life: person,
    view(sheet) {
      sheet.onClose(directory.onChange(sheet.redraw));
      const openRoom = (link: string, title: string) => {
        sheet.close({ returnFocus: false });
        needs.openRoom({ link, title });
      };
      return () => {
        const snapshot = directory.snapshot();
        const projects = snapshot.projects.filter(({ withdrawn }) => !withdrawn);
        const isInvitation = ({ joined, definition }: ProjectView) => !joined && definition && !definition.archived;
        const status = projectsStatus(snapshot);
        return (
          <SheetPage
            id="projectsTitle"
            title="Projects"
            close={sheet.close}
            buttons={
              <button id="projectNew" type="button" onClick={() => edit(null, offered)}>
                New project…
              </button>
            }
          >
            {offered && <p class="hint">{offerText(offered)}</p>}
            {projects.filter(isInvitation).map((project) => (
              <section key={project.key} class="invited-project">
                <ProjectHead project={project} line={projectLine(project, account, namesIn(project))} />
                <button class="primary" type="button" onClick={() => review(project)}>
                  Review and join
                </button>
              </section>
            ))}
            <ul class="projects">
              {projects
                .filter((project) => !isInvitation(project))
                .map((project) => (
                  <li key={project.key}>
                    <ProjectHead project={project} line={projectLine(project, account, namesIn(project))}>
                      <MenuButton
                        id={`project-${project.project}`}
                        class="row-end icon-button"
                        label={`More for ${titleOf(project)}`}
                        sections={() => [project.joined ? [notificationsOf(project)] : [], menuOf(project)]}
                      >
                        <Icon name="more" />
                      </MenuButton>
                    </ProjectHead>
                    {project.conflicted && <p class="hint">{CONFLICTING}</p>}
                    <div class="project-rooms">
                      {project.joined &&
                        !project.definition?.archived &&
                        project.definition?.rooms.map(({ room, name, link }) => (
                          <button key={room} type="button" onClick={() => openRoom(link, name)}>
                            {name}
                          </button>
                        ))}
                      {offered && mayBeShared(offered.link) && project.owner === account && project.definition && (
                        <button class="primary" type="button" onClick={() => edit(project, offered)}>
                          {project.definition.rooms.some(({ room }) => room === offered.roomId)
                            ? 'Review room in project'
                            : 'Add room to project'}
                        </button>
                      )}
                    </div>
                  </li>
                ))}
            </ul>
            {projects.length === 0 && snapshot.isReady && (
              <p class="hint">A project brings people, agents and rooms together.</p>
            )}
            {status && (
              <p class="hint" role="status">
                {status}
              </p>
            )}
            {(!snapshot.isReady || snapshot.pendingSends > 0) && (
              <button type="button" onClick={directory.retry}>
                Retry project sync
              </button>
            )}
          </SheetPage>
        );
      };
    },
  });
  if (isNew) edit(null);
}

const titleOf = ({ definition }: ProjectView) => definition?.name ?? 'Project has conflicting edits';

const offerText = ({ link, title }: RoomToAdd) =>
  mayBeShared(link)
    ? `Add ${title} to a project below, or create a new project. Its invitation will be shared with the project’s members.`
    : NOT_SHARED;

type ProjectHeadProps = { readonly project: ProjectView; readonly line: string; readonly children?: VNode };

const ProjectHead = ({ project, line, children }: ProjectHeadProps) => (
  <div class="row project">
    <RoomAvatar roomId={project.project} title={titleOf(project)} logo={project.logo} />
    <span class="row-title" dir="auto">
      {titleOf(project)}
    </span>
    <span class="row-line">{line}</span>
    {children}
  </div>
);
