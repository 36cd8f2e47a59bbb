import { type ControlOperation, encodeControlMessage, type OperationOf } from '../../chat/control-message.ts';
import { CONTROL_CHANNEL } from '../../chat/logo-image.ts';
import { type Meeting, maySpeak } from '../../chat/meeting.ts';
import type { ChatInvite, ChatMessage } from '../../chat/message.ts';
import { isSignedBy } from '../../chat/signed-statements.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { AgentOwnerAttestation } from '../../room/wire/agent-owner.ts';
import { isOwnedBy } from '../agent-self.ts';
import type { RoomSession } from '../room-session.ts';
import { type Approval, type ApprovalRequest, createApprovals, type IgnoredAnswer } from './approvals.ts';
import { QUIET_PATIENCE_SECONDS } from './quiet-line.ts';
import { LATEST_SECONDS, readControl, readEach } from './read-control.ts';

/** Requests of others in the room to a program. */
export type TalkEvents = {
  /** A member asks which agents the program offers, or wants one to come or to leave. */
  readonly request?: ((request: AgentRequest, said: ChatMessage) => void) | undefined;
  /** A member invites the program to another room. */
  readonly invited?: ((invite: ChatInvite, said: ChatMessage) => void) | undefined;
  readonly approvalIgnored?: ((answer: IgnoredAnswer) => void) | undefined;
};

export type AgentRequest = OperationOf<'catalogue?'> | OperationOf<'invite'> | OperationOf<'dismiss'>;

export type AgentTalkNeeds = {
  readonly session: Pick<RoomSession, 'roomId' | 'participant' | 'chat' | 'channel' | 'isRemoved'>;
  readonly clock: Clock;
  /** Null in a room without a keeper. */
  readonly authority: string | null;
  /** The signed statement of the person for whom the program acts. */
  readonly owner?: AgentOwnerAttestation | undefined;
  /** The room is quiet, so that every message takes minutes. */
  readonly isQuiet: boolean;
  /** The people who may decide for the room's keeper. */
  admins(): readonly string[];
  /** None of these functions may throw. */
  readonly on: TalkEvents;
};

/** How a program communicates with the others in a room, whether or not it keeps that room. */
export type AgentTalk = {
  /** Sends an operation to all programs in the room. Sends nothing once the talk has closed. */
  sendControl(operation: ControlOperation): Promise<void>;
  /** Asks the room's admins, and the person for whom the program acts. */
  requestApproval(request: ApprovalRequest): Promise<Approval>;
  isAsking(id: string): boolean;
  /**
   * False while the room has a meeting in which this participant is not a speaker: then their words on a call are not meant for
   * the program.
   */
  mayHear(participant: string): boolean;
  /** Starts to receive the others' messages. For a session that has joined. */
  listen(): void;
  close(): void;
};

export function createAgentTalk(needs: AgentTalkNeeds): AgentTalk {
  const { session, clock, authority, owner, isQuiet, admins, on } = needs;
  const { roomId, participant: self } = session;
  const startedAt = nowSeconds(clock);
  const approvals = createApprovals({
    clock,
    say: sendControl,
    mayApprove,
    patienceSeconds: isQuiet ? QUIET_PATIENCE_SECONDS : undefined,
    onIgnored: on.approvalIgnored,
  });
  let meeting: Meeting | null = null;
  let isClosed = false;
  const endings: (() => void)[] = [];

  async function sendControl(operation: ControlOperation): Promise<void> {
    if (!isClosed) await session.channel(CONTROL_CHANNEL).send(encodeControlMessage(operation));
  }

  function mayApprove(participant: string): boolean {
    if (session.isRemoved(participant)) return false;
    return admins().includes(participant) || isOwnedBy(participant, owner, self, nowSeconds(clock));
  }

  function hear(operation: ControlOperation, said: ChatMessage): void {
    if (operation.op === 'meeting') {
      const isNewer = operation.version > (meeting?.version ?? -1);
      if (authority !== null && isNewer && isSignedBy(authority, operation, roomId)) meeting = operation;
    } else if (said.participant === self || said.sentAt < startedAt - LATEST_SECONDS) return;
    else if (operation.op === 'approval') approvals.take(operation, said);
    else if (operation.op === 'catalogue?' || operation.op === 'invite' || operation.op === 'dismiss') {
      on.request?.(operation, said);
    }
  }

  function hearChat(said: ChatMessage): void {
    if (said.invite?.to === self && said.participant !== self) on.invited?.(said.invite, said);
  }

  return {
    sendControl,
    requestApproval: approvals.ask,
    isAsking: approvals.isOpen,
    mayHear: (participant) => !meeting || maySpeak(meeting, participant),
    listen() {
      const begin = () => {
        endings.push(readControl(session.channel(CONTROL_CHANNEL), hear), readEach(session.chat, hearChat));
      };
      // existing messages are reported later, when the caller that started the program has the result
      endings.push(clock.later(begin, 0));
    },
    close() {
      isClosed = true;
      for (const end of endings) end();
      approvals.close();
    },
  };
}
