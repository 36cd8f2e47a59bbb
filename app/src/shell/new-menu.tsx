import { render } from 'preact';
import { Icon } from '../../../lib/ui/icons.tsx';
import { MenuButton } from '../../../lib/ui/menu.tsx';

export type NewMenuActions = {
  newRoom(): void;
  openLink(): void;
  /** That begins a room. */
  readonly key: string | undefined;
};

/** What can be begun from the list of rooms. */
export function drawNewMenu(element: HTMLElement, { newRoom, openLink, key }: NewMenuActions): void {
  const items = [
    { id: 'newMenuRoom', label: 'New room', shortcut: key, run: newRoom },
    { id: 'newMenuLink', label: 'Open an invite link…', run: openLink },
  ];
  render(
    <MenuButton id="newMenu" class="icon-button" label="New room or invite link" sections={() => [items]}>
      <Icon name="plus" />
    </MenuButton>,
    element,
  );
}
