import { render } from 'preact';
import type { OwnAssignmentLog } from '../../../lib/assignments/assignment-log.ts';
import type { AgentAction } from '../../../lib/chat/agent-actions.ts';
import { ASSIGNMENTS_CHANNEL } from '../../../lib/chat/message.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { BlockList } from '../../../lib/session/session-options.ts';
import { signerOf } from '../account/who-goes-in.ts';
import { labelsInRoom } from '../conversation/log/person-label.ts';
import type { MessageSource } from '../conversation/send/message-actions.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { roomCollection } from '../records/room-collections.ts';
import type { AgentHosts } from '../room/control/agent-hosts.ts';
import { takeGivenUpNotes } from './given-up-notes.ts';
import { keptDrafts } from './kept-drafts.ts';
import type { TaskPerson } from './offers.ts';
import type { TaskPanel } from './panel.tsx';
import { type RoomLine, roomLines } from './room-lines.ts';

/** The tasks that members and agents of a room give each other. */
export type RoomTasks = {
  /** Null until the log is open, and while another window has it. */
  readonly log: OwnAssignmentLog | null;
  /** Rejects with the sentence to show. */
  open(): Promise<OwnAssignmentLog>;
  /** Shows all tasks, those that need the person (`due`), or one by its id. */
  show(which?: string): void;
  newTask(): void;
  offerMessage(source: MessageSource, summarise: boolean): void;
  offerCard(card: { readonly title: string; readonly description: string }): void;
  offerTo(owner: string, action: string): void;
};

export type RoomTasksNeeds = {
  /** The line above the conversation that says how many tasks need the person. */
  readonly element: HTMLElement;
  readonly hosts: Pick<AgentHosts, 'catalogues' | 'onChange'>;
  readonly blocked: BlockList;
};

const ELSEWHERE = 'Assignments are open in another tab for this room. Use that tab or close it first.';
const NOT_HERE = 'This room goes over a relay of your own, which carries no tasks.';

export function followRoomTasks(room: OpenRoom, { element, hosts, blocked }: RoomTasksNeeds): RoomTasks {
  const { session, page, person, say, transport } = room;
  const { roomId, participant, device } = session;
  const changes = createListeners('tasks');
  const drafts = keptDrafts(person, roomId);
  let opening: Promise<OwnAssignmentLog> | null = null;
  let log: OwnAssignmentLog | null = null;
  let panel: TaskPanel | null = null;

  async function openLog(): Promise<OwnAssignmentLog> {
    if (transport.ownRelay) throw new Error(NOT_HERE);
    const { openAssignmentLog } = await import('../../../lib/assignments/assignment-log.ts');
    return new Promise((resolve, reject) => {
      const holding = page.lockIfFree(`quendle.tasks.${participant}.${roomId}`, async () => {
        const needs = { account: person.account, store: person.records, clock: page.clock };
        const opened = openAssignmentLog({
          channel: session.dataChannel(ASSIGNMENTS_CHANNEL),
          // `createRoomForgetting` removes these records with the room
          records: roomCollection(page.largeRecords, 'tasks', roomId, participant),
          participant,
          device,
          signer: signerOf(needs, roomId, participant),
          blocked,
          isQuiet: room.access?.policy?.quiet === true,
        });
        log = opened;
        opened.onChange(() => {
          takeGivenUpNotes(opened, drafts);
          changes.tell();
        });
        resolve(opened);
        changes.tell();
        await new Promise<void>((closed) => room.onClose(closed));
        return true;
      });
      holding.then((held) => held === null && reject(new Error(ELSEWHERE)), reject);
    });
  }

  function open(): Promise<OwnAssignmentLog> {
    opening ??= openLog().catch((error) => {
      opening = null;
      throw error;
    });
    return opening;
  }

  function people(): readonly TaskPerson[] {
    const label = labelsInRoom(session);
    return session.participants().map(({ participant: pubkey, agent, devices }) => ({
      pubkey,
      label: label(pubkey),
      agent,
      actions: actionsOf(pubkey),
      ownerDevice: agent ? devices.toSorted()[0] : undefined,
    }));
  }

  const actionsOf = (pubkey: string): readonly AgentAction[] =>
    hosts.catalogues().flatMap(({ agents, running }) => {
      const own = new Set(running.flatMap((each) => (each.participant === pubkey ? each.id : [])));
      return agents.flatMap(({ id, actions }) => (own.has(id) && actions) || []);
    });

  async function withPanel(run: (panel: TaskPanel) => void): Promise<void> {
    try {
      const [opened, { createTaskPanel }] = await Promise.all([open(), import('./panel.tsx')]);
      if (!room.current()) return;
      panel ??= createTaskPanel(room, { log: opened, people, onPeople: hosts.onChange });
      run(panel);
    } catch (error) {
      say({ kind: 'problem', text: messageOf(error) });
    }
  }

  // the messages that the person opened the room for come first
  const begin = async () => {
    await session.chat.enoughToShow;
    if (room.current() && !transport.ownRelay) await open();
  };
  begin().catch((error) => console.info('The tasks of a room were not opened:', error));
  room.onClose(changes.clear);

  const show = (which?: string) => void withPanel(({ showTasks }) => showTasks(which));
  page.stage.whileShown(room, (shown) => {
    const draw = () => {
      const lines = roomLines(log?.snapshot() ?? null, participant, drafts.givenUp.size > 0);
      render(<RoomLines lines={lines} show={show} />, element);
    };
    shown.onClose(changes.add(draw));
    shown.onClose(() => render(null, element));
    draw();
  });
  return {
    get log() {
      return log;
    },
    open,
    show,
    newTask: () => void withPanel(({ newTask }) => newTask()),
    offerMessage: (source, summarise) => void withPanel((shown) => shown.offerMessage(source, summarise)),
    offerCard: (card) => void withPanel((shown) => shown.offerCard(card)),
    offerTo: (owner, action) => void withPanel((shown) => shown.offerTo(owner, action)),
  };
}

type RoomLinesProps = { readonly lines: readonly RoomLine[]; show(which?: string): void };

const RoomLines = ({ lines, show }: RoomLinesProps) =>
  lines.map(({ about, text }) => (
    <div key={about} class="call-line">
      <p id={about === 'due' ? 'workAttentionText' : undefined}>{text}</p>
      {about === 'due' ? (
        <button id="reviewWork" type="button" onClick={() => show('due')}>
          Review decisions
        </button>
      ) : (
        <button type="button" onClick={() => show()}>
          Show assignments
        </button>
      )}
    </div>
  ));
