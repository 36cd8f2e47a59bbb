import type { Clock } from '../../flow/clock.ts';
import type { AgentTalk } from '../agent/agent-talk.ts';

export type AskAboutNeeds = {
  readonly clock: Clock;
  readonly talk: Pick<AgentTalk, 'requestApproval' | 'isAsking'>;
  /** Whether there is an admin who could decide. */
  canAsk(): boolean;
  letIn(participant: string): void;
};

const LET_IN = 'let in';
/** A device that was not admitted continues to ask, so admins are not asked again for this long after a no. */
const QUIET_MS = 10 * 60 * 1000;

/** Asks the room's admins about people who have its first key, after a removal: they could be the removed member. */
export function createAskAbout({ clock, talk, canAsk, letIn }: AskAboutNeeds): (participant: string) => Promise<void> {
  /** After a no, until this time of the steady clock. */
  const quietUntil = new Map<string, number>();

  return async (participant) => {
    const id = `let-in-${participant.slice(0, 16)}`;
    const isQuiet = clock.steadyMs() < (quietUntil.get(participant) ?? 0);
    if (!canAsk() || isQuiet || talk.isAsking(id)) return;
    const text = `Somebody new (${participant.slice(0, 8)}…) wants to join. Let them in?`;
    const { verdict, expired } = await talk.requestApproval({ id, text, options: [LET_IN, 'decline'] });
    if (verdict === LET_IN) letIn(participant);
    else if (!expired) quietUntil.set(participant, clock.steadyMs() + QUIET_MS);
  };
}
