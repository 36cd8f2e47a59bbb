import { WebSocket } from 'ws';
import { openAssignmentLog } from '../lib/assignments/assignment-log.ts';
import type { AssignmentOperation } from '../lib/assignments/step.ts';
import type { Assignment } from '../lib/assignments/transitions.ts';
import type { ControlOperation } from '../lib/chat/control-message.ts';
import { ASSIGNMENTS_CHANNEL } from '../lib/chat/message.ts';
import { nowSeconds, type Seconds, systemClock } from '../lib/flow/clock.ts';
import type { EventSigner } from '../lib/nostr/event.ts';
import { RelayPool } from '../lib/nostr/relay-pool.ts';
import { generateDeviceKeys, localIdentity } from '../lib/room/credentials/local-identity.ts';
import { joinRoomAgent } from '../lib/session/agent/join-room.ts';
import type { AgentSelf } from '../lib/session/agent-self.ts';
import type { RoomSession } from '../lib/session/room-session.ts';
import { createKeptRecords } from './kept-records.ts';
import { certificate } from './tls.ts';

const SUMMARY = {
  id: 'summary',
  label: 'Write a summary',
  description: 'Asks one question, and returns one page.',
  inputs: [{ id: 'reader', label: 'For whom?', required: false }],
};
const OFFERED = {
  id: 'helper',
  name: 'Helper',
  description: 'Does as it is told, without a model.',
  actions: [SUMMARY],
};

/** With relays on this computer. */
export const connectHere = (relays: readonly string[]) =>
  new RelayPool(relays, {
    clock: systemClock,
    random: Math.random,
    openSocket: (url) => new WebSocket(url, { ca: certificate().cert }) as unknown as globalThis.WebSocket,
  });

/** A program that comes into a room by its link and offers one agent, which people can call in and send away. */
export async function startAgent(link: string, agent?: AgentSelf) {
  /** Null while nobody has called it in. */
  let since: Seconds | null = null;
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const room = await joinRoomAgent({
    link,
    identity,
    openTransport: connectHere,
    clock: systemClock,
    random: Math.random,
    name: OFFERED.name,
    agent,
    on: {
      request(request) {
        if (request.op !== 'catalogue?') {
          if (request.host !== host || request.agent !== OFFERED.id) return;
          const isComing = request.op === 'invite';
          since = isComing ? nowSeconds(systemClock) : null;
          say({ op: isComing ? 'invited' : 'dismissed', host, agent: OFFERED.id, name: OFFERED.name });
        }
        sayCatalogue();
      },
    },
  });
  const { session, leave } = room;
  const { participant: host } = session;

  const say = (operation: ControlOperation) =>
    void room.sendControl(operation).catch((error) => console.warn('agent:', error));

  function sayCatalogue(): void {
    const { id, name } = OFFERED;
    const running = since === null ? [] : [{ id, name, since, participant: host }];
    say({ op: 'catalogue', host, name, agents: [OFFERED], running });
  }

  sayCatalogue();
  doTasks(session, identity);
  return { participant: host, session, close: leave };
}

/** Takes each task that it is given, reports, asks, and returns something once it has an answer. */
function doTasks(session: RoomSession, signer: EventSigner): void {
  const { participant, device } = session;
  const log = openAssignmentLog({
    channel: session.dataChannel(ASSIGNMENTS_CHANNEL),
    records: createKeptRecords(),
    participant,
    device,
    signer,
  });
  let isBusy = false;

  async function goOn(): Promise<void> {
    const { assignments, isReady } = log.snapshot();
    if (isBusy || !isReady) return;
    for (const assignment of assignments.filter(({ owner }) => owner === participant)) {
      const operation = nextStep(assignment);
      if (!operation) continue;
      isBusy = true;
      // the same step is never taken twice
      const request = `agent-${assignment.head}`;
      const step = { operation, assignment: assignment.id, head: assignment.head, request };
      await log.submit?.(step).catch((error) => console.warn('agent:', error));
      isBusy = false;
      return goOn();
    }
  }
  log.onChange(() => void goOn());
}

function nextStep({ status, executor, progress, answer, objective }: Assignment): AssignmentOperation | null {
  if (status === 'offered') return { op: 'claim', executor: 'agent-without-a-model', next: 'Read everything' };
  if (!executor) return null;
  if (status === 'stopping') return { op: 'release', executor, evidence: 'Nothing is running any more' };
  if (status !== 'running') return null;
  if (!progress) return { op: 'progress', executor, text: 'Half of it is read', next: 'The other half' };
  if (!answer) return { op: 'block', executor, question: 'How long may it be?' };
  return { op: 'result', executor, summary: `Done: ${objective}`.slice(0, 2000), evidence: `As you said: ${answer}` };
}
