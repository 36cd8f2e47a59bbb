import type { OperationOf } from '../../../../lib/chat/control-message.ts';
import { type NamedMember, plainName } from '../../../../lib/chat/mentions.ts';

/*
 * A message to an agent may begin with the model that is to answer it: "^deep sow beans", or "@Robin ^deep sow beans" where
 * several agents have that one.
 */

export type ModelShortcut = {
  readonly id: string;
  readonly label: string;
  /** The agent that answers, by name and by key. */
  readonly agent: string;
  readonly participant: string;
};

/** What can be chosen in a conversation. */
export type AgentModels = {
  readonly shortcuts: readonly ModelShortcut[];
  /** The names of all agents whom a shortcut may follow. Other words before a "^" are words. */
  readonly names: readonly string[];
};

type AgentHost = Pick<OperationOf<'catalogue'>, 'host' | 'agents' | 'running'>;
type BegunShortcut = { readonly id: string; readonly agent: string | null; readonly end: number };

export function agentModels(hosts: readonly AgentHost[], people: readonly NamedMember[]): AgentModels {
  const own = hosts.flatMap(({ host, agents, running }) =>
    agents
      .filter(
        ({ id, models = [] }) => models.length > 0 && running.find((each) => each.id === id)?.participant === host,
      )
      .map((agent) => ({ ...agent, host })),
  );
  const names = [...people.map(({ name }) => name?.trim() ?? ''), ...own.map(({ name }) => name)];
  return { shortcuts: agentModelShortcuts(own, people), names: [...new Set(names)].filter(Boolean) };
}

type RunningAgent = AgentHost['agents'][number] & { readonly host: string };

/** A name that two people have says of neither what it offers. */
function agentModelShortcuts(
  agents: readonly RunningAgent[],
  people: readonly NamedMember[],
): readonly ModelShortcut[] {
  const shortcuts = new Map<string, ModelShortcut>();
  for (const { host, name, models = [] } of agents) {
    const bearers = people.filter((person) => plainName(person.name ?? '') === plainName(name));
    const [bearer] = bearers;
    if (bearers.length !== 1 || !bearer?.agent || bearer.participant !== host || bearer.name !== name) continue;
    for (const { id, label } of models) shortcuts.set(`${host} ${id}`, { id, label, agent: name, participant: host });
  }
  return [...shortcuts.values()].sort((a, b) => a.agent.localeCompare(b.agent) || a.label.localeCompare(b.label));
}

/** Null for a text that begins with none. */
function parseModelShortcut(text: string, names: readonly string[]): BegunShortcut | null {
  const [whole, before = '', id = ''] = /^\s*([\s\S]*?)\^([\w-]*)(?=\s|$)/.exec(text) ?? [];
  if (whole === undefined) return null;
  const called = plainName(before.trim().replace(/^@/, '').replace(/[,:]$/, ''));
  const agent = names.find((name) => plainName(name) === called) ?? null;
  return called && !agent ? null : { id: id.toLowerCase(), agent, end: whole.length };
}

const isOf = ({ agent }: ModelShortcut, named: string | null) =>
  named === null || plainName(agent) === plainName(named);

/** Turns the message to the one agent that is meant. Throws the sentence that says what is missing. */
export function applyModelShortcut(text: string, { shortcuts, names }: AgentModels): string {
  const begun = parseModelShortcut(text, names);
  if (!begun) return text;
  const { id, agent, end } = begun;
  const [meant, ...others] = shortcuts.filter((each) => each.id === id && isOf(each, agent));
  if (!meant) throw new Error(`^${id || '…'} is not available here. Choose a model from the ^ menu.`);
  if (others.length > 0) throw new Error(`Choose the agent for ^${id} from the ^ menu.`);
  const task = text.slice(end).trim();
  if (!task) throw new Error('Add the task after the model shortcut.');
  return `@${meant.agent} ^${id} ${task}`;
}

/** Empty unless a shortcut is being written at the caret. */
export function modelShortcutChoices(beforeCaret: string, { shortcuts, names }: AgentModels): readonly ModelShortcut[] {
  const begun = parseModelShortcut(beforeCaret, names);
  if (begun?.end !== beforeCaret.length) return [];
  const { id, agent } = begun;
  return shortcuts.filter(
    (each) => isOf(each, agent) && (each.id.startsWith(id) || each.label.toLowerCase().startsWith(id)),
  );
}
