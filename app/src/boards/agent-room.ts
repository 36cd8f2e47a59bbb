import type { AssignmentLog } from '../../../lib/assignments/assignment-log.ts';
import { type AgentRoom, createAgentRoom } from '../../../lib/board/agents/agent-room.ts';
import type { OpenRoom } from '../open/open-room.ts';

/** What a board sees of the chat to which it belongs: who is there, what agents offer, and the room's tasks. */
export const boardChatBridge = ({ session, access, page, title, signal }: OpenRoom, log: AssignmentLog): AgentRoom =>
  createAgentRoom({
    session,
    log,
    clock: page.clock,
    isQuiet: access?.policy?.quiet === true,
    label: title,
    endsAt: access?.endsAt ?? null,
    destructs: access?.destruct === true,
    signal,
  });
