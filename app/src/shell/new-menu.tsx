import { render } from 'preact';
import { Icon } from '../../../lib/ui/icons.tsx';
import { MenuButton } from '../../../lib/ui/menu.tsx';

export type NewMenuActions = {
  newRoom(): void;
  openLink(): void;
  /** Null where nobody keeps codes. */
  readonly joinCode: (() => void) | null;
  /** Tells how many invitations wait. */
  projectsLabel(): string;
  openProjects(): void;
  newProject(): void;
  /** That begins a room. */
  readonly key: string | undefined;
};

/** What can be begun from the list of rooms. */
export function drawNewMenu(
  element: HTMLElement,
  { newRoom, openLink, joinCode, key, ...projects }: NewMenuActions,
): void {
  const items = () => [
    { id: 'newMenuRoom', label: 'New room', shortcut: key, run: newRoom },
    { id: 'newMenuLink', label: 'Open an invite link…', run: openLink },
    ...(joinCode ? [{ id: 'newMenuCode', label: 'Join with a code…', run: joinCode }] : []),
    { id: 'newMenuProject', label: 'New project…', run: projects.newProject },
    { id: 'newMenuProjects', label: projects.projectsLabel(), run: projects.openProjects },
  ];
  render(
    <MenuButton id="newMenu" class="icon-button" label="New room or invite link" sections={() => [items()]}>
      <Icon name="plus" />
    </MenuButton>,
    element,
  );
}
