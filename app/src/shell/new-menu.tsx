import { render } from 'preact';
import { Icon } from '../../../lib/ui/icons.tsx';
import { MenuButton } from '../../../lib/ui/menu.tsx';
import { shortCount } from '../../../lib/ui/short-count.ts';

export type NewMenuActions = {
  newRoom(): void;
  openLink(): void;
  /** Null where nobody keeps codes. */
  readonly joinCode: (() => void) | null;
  /** Tells how many invitations to projects wait. */
  readonly projectsLabel: string;
  readonly invitations: number;
  openProjects(): void;
  newProject(): void;
  /** That begins a room. */
  readonly key: string | undefined;
};

/** What can be begun from the list of rooms. */
export function drawNewMenu(
  element: HTMLElement,
  { newRoom, openLink, joinCode, key, projectsLabel, invitations, openProjects, newProject }: NewMenuActions,
): void {
  const items = () => [
    { id: 'newMenuRoom', label: 'New room', shortcut: key, run: newRoom },
    { id: 'newMenuLink', label: 'Open an invite link…', run: openLink },
    ...(joinCode ? [{ id: 'newMenuCode', label: 'Join with a code…', run: joinCode }] : []),
    { id: 'newMenuProject', label: 'New project…', run: newProject },
    { id: 'newMenuProjects', label: projectsLabel, run: openProjects },
  ];
  render(
    <MenuButton
      id="newMenu"
      class="icon-button"
      label="New room or invite link"
      description={invitations > 0 ? projectsLabel : undefined}
      sections={() => [items()]}
    >
      <Icon name="plus" />
      {invitations > 0 && <span class="badge">{shortCount(invitations)}</span>}
    </MenuButton>,
    element,
  );
}
