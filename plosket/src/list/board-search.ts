import { showShortcuts } from '../appearance/page-keys.ts';
import { openCommandPalette, type PaletteItem } from '../board/palette.tsx';
import type { OwnAccount, PersonBoards } from '../boards/person-boards.ts';

/** What is beside the boards, as the search on each screen finds it. */
export const placesBesideBoards = (boards: PersonBoards): readonly PaletteItem[] => {
  const { account, host } = boards;
  const openAccount = account ? () => void showAccount(boards, account) : host.openAccount;
  return [
    { id: 'create', title: 'Create a board', run: () => boards.go('#/new') },
    { id: 'devices', title: 'Your devices', run: () => void showDevices(boards) },
    ...(openAccount ? [{ id: 'account', title: 'Account', run: openAccount }] : []),
  ];
};

/** Searches the cards of all boards, and what can be done from their list. */
export function searchBoards(boards: PersonBoards): void {
  const { document, others } = boards;
  others.refresh();
  openCommandPalette(document, {
    cards: others.cards,
    boards: others.boards,
    onChange: others.onChange,
    actions: () => [
      ...placesBesideBoards(boards),
      { id: 'shortcuts', title: 'Keyboard shortcuts', run: () => showShortcuts(document) },
    ],
    life: boards,
  });
}

export async function showDevices(boards: PersonBoards): Promise<void> {
  const { openDeviceApprovals } = await import('../account/devices-dialog.tsx');
  openDeviceApprovals(boards);
}

export async function showAccount(boards: PersonBoards, account: OwnAccount) {
  const { openAccount } = await import('../account/account-sheet.tsx');
  return openAccount(boards, account);
}
