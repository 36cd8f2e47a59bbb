import { showShortcuts } from '../appearance/page-keys.ts';
import { openCommandPalette } from '../board/palette.tsx';
import type { OwnAccount, PersonBoards } from '../boards/person-boards.ts';

/** Searches the cards of all boards, and what can be done from their list. */
export function searchBoards(boards: PersonBoards): void {
  const { document, others, account } = boards;
  others.refresh();
  openCommandPalette(document, {
    cards: others.cards,
    boards: others.boards,
    onChange: others.onChange,
    actions: () => [
      { id: 'create', title: 'Create a board', run: () => boards.go('#/new') },
      { id: 'devices', title: 'Your devices', run: () => void showDevices(boards) },
      ...(account ? [{ id: 'account', title: 'Account', run: () => void showAccount(boards, account) }] : []),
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
  const { openAccount } = await import('../sign-in/account-sheet.tsx');
  return openAccount(boards, account);
}
