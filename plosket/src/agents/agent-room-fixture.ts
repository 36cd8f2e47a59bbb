/*
 * Provides an agent room held in memory, with one agent whose moves the caller directs. Steps from
 * the person and from the agent both pass through `add`, which signs them and then files them as
 * known or, once the relays are lost, as unsent. Every such change tells the listeners, and
 * readers fetch the new state through `log.snapshot()`, `people()` or `actionsOf()`. Signing uses
 * the real system clock.
 */
import { assignmentId, signAssignmentEvent } from '../../../lib/assignments/assignment-event.ts';
import { executor, ROOM, ben as robin } from '../../../lib/assignments/assignment-fixture.ts';
import type { NewStep } from '../../../lib/assignments/assignment-log.ts';
import { createKnownAssignments } from '../../../lib/assignments/known-assignments.ts';
import type { UnsentStep } from '../../../lib/assignments/settle-send.ts';
import type { AssignmentOperation } from '../../../lib/assignments/step.ts';
import type { AgentRoom } from '../../../lib/board/agents/agent-room.ts';
import { nowSeconds, systemClock } from '../../../lib/flow/clock.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { EventSigner } from '../../../lib/nostr/event.ts';
import type { Participant } from '../../../lib/session/people-view.ts';

const SUMMARY = { id: 'summary', label: 'Write a summary', description: 'Returns one page.', inputs: [] };

const participant = (pubkey: string, name: string, device: string, agent = false): Participant => ({
  participant: pubkey,
  name,
  devices: [device],
  agent,
  requestReceipts: false,
  tracks: [],
  call: null,
  mic: null,
  monitor: null,
});

/** A room with one agent, Robin, who answers at once. */
export function createAgentRoom(signer: () => EventSigner) {
  const device = 'd'.repeat(64);
  const known = createKnownAssignments(ROOM, () => false);
  const changes = createListeners('agent room');
  const people = [participant(robin.pubkey, 'Robin', robin.device, true)];
  const unsent: UnsentStep[] = [];
  // Both flags go one way: nothing here sets them back to false.
  let isOffering = false;
  let isAway = false;

  async function add(by: EventSigner, { operation, request, assignment, head }: NewStep, from: string) {
    // A first step names no assignment, so its id is derived from the signer's key and the
    // request. Later steps bring the id along.
    const id = assignment ?? assignmentId(by.pubkey, request);
    // Steps form a chain through `previous`: null for the first, the head given by the caller for
    // those after it.
    const step = { v: 1, assignment: id, request, previous: head ?? null, device: from, operation } as const;
    const event = await signAssignmentEvent(by, ROOM, step, nowSeconds(systemClock));
    // The signed step is kept and the listeners are told before the throw, so a failed submit
    // leaves a rejected promise and also an entry under `unsent`.
    if (isAway) {
      unsent.push({ event, step, envelope: null });
      changes.tell();
      throw new Error('No relay could be reached');
    }
    known.add([{ event, step, isLate: false }]);
    changes.tell();
    return known.assignment(id);
  }

  const room: AgentRoom = {
    roomId: ROOM,
    device,
    label: 'Garden',
    endsAt: null,
    destructs: false,
    // A copy, so a list handed out earlier does not grow when somebody comes.
    people: () => [...people],
    // The agent offers nothing until `askForActions` has been called, and nobody else ever does.
    actionsOf: (person) => (isOffering && person === robin.pubkey ? [SUMMARY] : []),
    async askForActions() {
      isOffering = true;
      changes.tell();
    },
    askAgainSeconds: 240,
    onChange: changes.add,
    log: {
      roomId: ROOM,
      participant: '',
      snapshot: () => ({ isReady: true, assignments: known.all(), incomplete: [], unsent, error: null }),
      onChange: changes.add,
      // Asks for the signer on each submit, so the caller may have another person sign later
      // steps.
      submit: (step) => add(signer(), step, device),
    },
    // Runs the work at once and ignores what it is said to hold.
    submitReviewed: (_holds, run) => run(),
    signal: new AbortController().signal,
    close: async () => {},
  };
  return {
    room,
    losesRelays() {
      isAway = true;
    },
    // The newcomer is no agent, and their pubkey serves as their device id too.
    comes(pubkey: string, name: string) {
      people.push(participant(pubkey, name, pubkey));
      changes.tell();
    },
    /** What Robin does with the one task that there is. */
    async does(operation: AssignmentOperation) {
      // Takes the first known assignment. Its head goes into the new step as `previous`, so the
      // step continues the chain.
      const [assignment] = known.all();
      if (!assignment) throw new Error('Robin has nothing to do');
      const { id, head } = assignment;
      await add(robin, { operation, assignment: id, head, request: crypto.randomUUID() }, robin.device);
    },
    executor,
  };
}
