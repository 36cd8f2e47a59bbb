import type { PersonBoards } from './person-boards.ts';

/** Takes a board off this device, with all that was being written there. The list of boards says so. */
export async function removeFromDevice(boards: PersonBoards, boardId: string, name: string): Promise<void> {
  const { open, drafts } = boards;
  await open.remove(boardId);
  for (const draft of drafts.all()) if (draft.boardId === boardId) drafts.forget(draft);
  boards.removed = `${name} was removed from this device.`;
  boards.announce(boards.removed);
  boards.go('#/');
}
