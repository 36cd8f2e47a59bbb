import { messageOf } from '../../../lib/message-of.ts';
import type { BoardOnScreen, BoardPart } from '../boards/board-on-screen.ts';

/** What a card gets of the chat to which its board belongs: it is talked about there, and handed to agents. */
export function chatPart(board: BoardOnScreen): BoardPart {
  const { boards, boardId, here } = board;
  const { agentRoom = null, discuss } = boards.host;

  async function openAgents(cardId: string): Promise<void> {
    const { openAgentCardDialog } = await import('./card-dialog.tsx');
    const { session } = here;
    if (session && board.current()) openAgentCardDialog({ board, session, cardId, agentRoom });
  }
  async function openActivity(cardId: string): Promise<void> {
    const { openQ7vCardDialog } = await import('./q7v/activity-sheet.tsx');
    if (here.session && board.current()) openQ7vCardDialog(board, here.session, cardId);
  }
  const failed = (error: unknown) => boards.announce(messageOf(error));
  function discussCard(cardId: string): void {
    const card = board.view?.records.find(({ id }) => id === cardId);
    if (card) discuss?.(boardId, card);
  }

  return {
    ...(discuss && { discuss: discussCard }),
    // only a browser may reach other programs on this computer, and asks the person first
    cardItems: (cardId) =>
      boards.account && here.session
        ? [{ label: 'Q7V activity…', run: () => void openActivity(cardId).catch(failed) }]
        : [],
    agents: {
      label: agentRoom ? 'Assign to agent' : 'Ask an agent',
      open: (cardId) => void openAgents(cardId).catch(failed),
    },
  };
}
