/*
 * Turns the catalogues of all hosts into one flat list with a row per agent, under a short
 * explanation of what agents are. A row compares its catalogue entry with what the host reports as
 * running and with who is here, and from that picks its button, its status and the work it can be
 * given. Pressing a button starts nothing here: the request is wrapped in a function and handed to
 * `run`, which also takes care of the sentence it yields.
 */
import { useState } from 'preact/hooks';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import type { Catalogue } from './agent-hosts.ts';
import type { HostActions } from './host-actions.ts';

type AgentsListProps = {
  /**
   * With no catalogues, or only empty ones, the hint that nobody offers an agent takes the place
   * of rows. Two hosts may use the same agent id, so row keys join host and id.
   */
  readonly catalogues: readonly Catalogue[];
  /** Everybody who is here. */
  readonly here: ReadonlySet<string>;
  /** How many of them are agents. */
  readonly count: number;
  /** Where people read how to run one. */
  readonly guide: string | undefined;
  readonly actions: Pick<HostActions, 'invite' | 'dismiss'>;
  /** Gives an agent something to do that it offers. */
  assign(participant: string, action: string): void;
  /** Does it, and says how it went. */
  run(work: () => Promise<string>): Promise<unknown>;
};

/** The agents that people here offer, and those that they run. */
export const AgentsList = ({ catalogues, here, count, guide, actions, assign, run }: AgentsListProps) => (
  <section id="inviteAgents" class="agents" aria-labelledby="agentsTitle">
    <h3 id="agentsTitle">Agents</h3>
    {count > 0 && <p class="hint">{agentsIntro(count)}</p>}
    {catalogues.every(({ agents }) => agents.length === 0) && (
      <p class="hint">
        {NONE_OFFERED}{' '}
        {guide && (
          <a href={guide} target="_blank" rel="noopener noreferrer">
            Agent setup guide ↗
          </a>
        )}
      </p>
    )}
    <ul aria-labelledby="agentsTitle">
      {catalogues.flatMap((host) =>
        host.agents.map((agent) => (
          <Agent
            key={`${host.host} ${agent.id}`}
            host={host}
            agent={agent}
            here={here}
            run={run}
            actions={actions}
            assign={assign}
          />
        )),
      )}
    </ul>
  </section>
);

type AgentProps = Pick<AgentsListProps, 'here' | 'run' | 'actions' | 'assign'> & {
  readonly host: Catalogue;
  readonly agent: Catalogue['agents'][number];
};

function Agent({ host, agent, here, actions, assign, run }: AgentProps) {
  const [isBusy, setBusy] = useState(false);
  // Undefined when the host does not report this agent as running; the button then invites.
  const running = host.running.find(({ id }) => id === agent.id);
  // A host can report an agent that has no participant yet, or one that is not in the room. Such a
  // row offers Dismiss but no work to assign.
  const isHere = running?.participant !== undefined && here.has(running.participant);
  const word = running ? 'Dismiss' : 'Invite';
  const press = async () => {
    // Disables the button while the request is under way, so a second press cannot send it twice.
    setBusy(true);
    await run(() => (running ? actions.dismiss(host, agent) : actions.invite(host, agent)));
    setBusy(false);
  };
  // `filter(Boolean)` drops an empty description and a false `listens`, so no stray space is left:
  // "Takes notes." with `listens` gives "Takes notes. Listens, when allowed."
  const about = [agent.description, agent.listens && 'Listens, when allowed.'].filter(Boolean).join(' ');
  return (
    <li>
      <div class="row">
        <PersonAvatar pubkey={running?.participant ?? host.host} name={agent.name} picture={null} />
        <span class="row-title" dir="auto">
          {agent.name}
        </span>
        {running && <span class="row-line">{isHere ? 'in the room' : 'host reports it running'}</span>}
        <span class="row-end">
          <button type="button" aria-label={`${word} ${agent.name}`} disabled={isBusy} onClick={press}>
            {word}
          </button>
        </span>
      </div>
      <p class="hint" dir="auto">
        {[about, `via ${host.name}`].filter(Boolean).join(' · ')}
      </p>
      {isHere &&
        agent.actions?.map(({ id, label }) => (
          <button key={id} type="button" onClick={() => assign(running.participant ?? '', id)}>
            Assign work: {label}
          </button>
        ))}
    </li>
  );
}

/**
 * Read only when the list renders, by which time the module has been evaluated, so it can stand
 * below the component.
 */
const NONE_OFFERED =
  'Nobody here is offering one at the moment. An agent runs on somebody’s own computer, so one can only be asked in while that person has their agent host running and is in this room.';

/**
 * The index is the count itself, so the order matters: `NUMBERS[2]` is "Two". Past ten there is no
 * entry and `agentsIntro` falls back to digits, as in "11 of these names".
 */
const NUMBERS = ['No', 'One', 'Two', 'Three', 'Four', 'Five', 'Six', 'Seven', 'Eight', 'Nine', 'Ten'];

/** What people should know who meet a program among them. */
export function agentsIntro(count: number): string {
  return count === 1
    ? 'One of these names is marked Agent: a computer program, not a person. Somebody here started it, and everything it says is in the open for everybody to read.'
    : `${NUMBERS[count] ?? count} of these names are marked Agent: computer programs, not people. Somebody here started them, and everything they say is in the open for everybody to read.`;
}
