/*
 * Checks untrusted JSON about the agents on a card and turns the result into an id and a comment.
 * checkQ7vObservation comes first: it throws on the first fault and gives a copy that the other
 * functions take as valid without checking again. The id is a hash of the content in a fixed
 * order, and the comment opens with it as a mark. Limits on counts, lengths and age stand together
 * as constants.
 */
import { demand, recordHash } from '../../../../lib/board/agents/checks.ts';
import { hasExactly, isHexKey, isRecord, isWholeNumber } from '../../../../lib/check.ts';

/** What the dashboard on this computer says of the coding agents at work on a card. */
export type Q7vObservation = {
  readonly format: typeof FORMAT;
  readonly version: 1;
  readonly boardId: string;
  readonly cardId: string;
  /** Milliseconds. */
  readonly observedAt: number;
  /** The dashboard looks no further than its own limits. */
  readonly complete: boolean;
  readonly lane: (typeof LANES)[number];
  readonly agents: readonly Q7vAgent[];
};

/**
 * An agent is known by checkoutId and agentId together. Both times are only checked to be whole
 * numbers from 0 up; active is taken as reported and not worked out from expiresAt.
 */
export type Q7vAgent = {
  readonly checkoutId: string;
  readonly checkoutName: string;
  readonly agentId: string;
  readonly label: string;
  readonly task: string;
  readonly state: (typeof STATES)[number];
  /** Its lease has not run out. */
  readonly active: boolean;
  readonly branch: string | null;
  readonly head: string | null;
  readonly paths: readonly string[];
  readonly updatedAt: number;
  readonly expiresAt: number;
};

const FORMAT = 'q7v-plosket-observation';
const STATES = ['working', 'blocked', 'reviewing', 'done'] as const;
const LANES = [...STATES, 'inactive'] as const;
/**
 * These names must match the type, because an observation with another field is refused. A new
 * field therefore has to be added to the type, to this list and to the checks.
 */
const FIELDS = ['format', 'version', 'boardId', 'cardId', 'observedAt', 'complete', 'lane', 'agents'];
const AGENT_FIELDS = [
  'checkoutId',
  'checkoutName',
  'agentId',
  'label',
  'task',
  'state',
  'active',
  'branch',
  'head',
  'paths',
  'updatedAt',
  'expiresAt',
];

const ID = /^[\w-]{1,128}$/;
/**
 * A full commit hash, of 40 digits for SHA-1 or 64 for SHA-256. Shortened hashes and capital
 * letters do not pass.
 */
const COMMIT = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/;
const UNCLEAN = /[\0\x7f]/;
const MOST_AGENTS = 500;
const MOST_PATHS = 256;
const LONGEST_NAME = 2048;
const LONGEST_TEXT = 4096;
/**
 * With now at 100,000, an observedAt from 70,000 to 105,000 passes, both ends included. The time
 * ahead allows for clocks that differ a little.
 */
const OLDEST_MS = 30_000;
const SKEW_MS = 5_000;
const LONGEST_COMMENT = 4000;
/**
 * The notice adds 61 characters to these, which makes 3961 and stays within LONGEST_COMMENT. A
 * longer notice needs a smaller number here.
 */
const KEPT_OF_LONGER = 3900;

/**
 * Length counts UTF-16 units, so an emoji takes two or more. The empty string passes.
 */
const isClean = (value: unknown, most: number): value is string =>
  typeof value === 'string' && value.length <= most && !UNCLEAN.test(value);
const isCount = (value: unknown): value is number => isWholeNumber(value) && value >= 0;
const isOneOf = (list: readonly unknown[], value: unknown) => list.includes(value);

/** Gives a copy. Throws the first fault. */
export function checkQ7vObservation(
  value: unknown,
  card: { readonly boardId: string; readonly cardId: string },
  now: number,
): Q7vObservation {
  const { boardId, cardId, format, version, observedAt, complete, lane, agents } = fieldsOf(value, FIELDS);
  // The ids of the card itself must have the right form too, so a malformed id is refused even if
  // the feed repeats it exactly.
  const isOfCard = boardId === card.boardId && cardId === card.cardId && ID.test(card.boardId) && ID.test(card.cardId);
  const isKnown = format === FORMAT && version === 1 && isOfCard;
  demand(isKnown, 'The feed belongs to a different board/card or unsupported version.');
  // isCount comes first, since it narrows the unknown value to a number for the comparisons.
  const isFresh = isCount(observedAt) && observedAt >= now - OLDEST_MS && observedAt <= now + SKEW_MS;
  demand(isFresh, 'The Q7V observation is stale or its clock differs. Refresh it before review.');
  const isBounded = typeof complete === 'boolean' && isOneOf(LANES, lane);
  demand(isBounded && Array.isArray(agents) && agents.length <= MOST_AGENTS, 'Invalid Q7V observation bounds');
  // checkAgent throws for a bad agent and otherwise gives its identity. Two agents with the same
  // identity leave the set smaller than the list.
  const known = new Set(agents.map(checkAgent));
  demand(known.size === agents.length, 'Duplicate Q7V agent identity');
  // The copy is deep, so a later change to the value passed in cannot reach what was checked.
  return structuredClone(value) as Q7vObservation;
}

/** Gives who it is. */
function checkAgent(value: unknown): string {
  const agent = fieldsOf(value, AGENT_FIELDS);
  const { checkoutId, checkoutName, agentId, label, task, state, active, branch, head, paths } = agent;
  demand(isHexKey(checkoutId) && isClean(checkoutName, LONGEST_NAME), 'Invalid Q7V checkout observation');
  // The order matters within a field: Array.isArray must hold before the length and the entries of
  // paths are looked at. A null branch or head is valid and gets its own words in the comment.
  const isReadable =
    isClean(agentId, LONGEST_TEXT) &&
    isClean(label, LONGEST_NAME) &&
    isClean(task, LONGEST_TEXT) &&
    isOneOf(STATES, state) &&
    typeof active === 'boolean' &&
    (branch === null || isClean(branch, LONGEST_NAME)) &&
    (head === null || (typeof head === 'string' && COMMIT.test(head))) &&
    Array.isArray(paths) &&
    paths.length <= MOST_PATHS &&
    paths.every((path) => isClean(path, LONGEST_NAME)) &&
    isCount(agent.updatedAt) &&
    isCount(agent.expiresAt);
  demand(isReadable, 'Invalid Q7V agent observation');
  // The same agentId in two checkouts gives two identities, so it is no duplicate.
  return `${checkoutId} ${agentId}`;
}

/**
 * The type test comes first, so that the fields are compared only on a record. The values are
 * still unknown afterwards, and the caller has to check each one.
 */
function fieldsOf(value: unknown, fields: readonly string[]): Readonly<Record<string, unknown>> {
  demand(isRecord(value), 'Invalid Q7V observation');
  demand(hasExactly(value, fields), 'Unsupported Q7V observation fields');
  return value;
}

/** The id of an observation, which stays the same as long as nothing but the time has changed. */
export function q7vObservationId({ boardId, cardId, complete, lane, agents }: Q7vObservation): string {
  // Agents are sorted by checkout and then by id, and the fields of each agent by name, so neither
  // order affects the hash. toSorted leaves the observation itself as it was. The order of paths
  // does count, and so do updatedAt and expiresAt of each agent; observedAt is what stays out.
  const sorted = agents
    .toSorted((a, b) => a.checkoutId.localeCompare(b.checkoutId) || a.agentId.localeCompare(b.agentId))
    .map((agent) => Object.fromEntries(Object.entries(agent).sort(([a], [b]) => (a < b ? -1 : 1))));
  return recordHash({ boardId, cardId, complete, lane, agents: sorted });
}

/** How a comment begins that holds this observation. */
export const q7vMark = (observation: Q7vObservation): string => `[Q7V observation ${q7vObservationId(observation)}]`;

/**
 * A running lease wins over the state: an agent that is done but still active reads as "lease
 * active".
 */
export const leaseOf = ({ active, state }: Q7vAgent): string =>
  active ? 'lease active' : state === 'done' ? 'reported finished' : 'lease expired';

export function q7vObservationComment(observation: Q7vObservation): string {
  const { observedAt, complete, lane, agents } = observation;
  // Each agent gives a block of its own, and a blank line parts the blocks. An empty list of paths
  // joins to an empty string, which gives way to "none claimed".
  const about = agents.map((agent) => {
    const { label, agentId, checkoutName, state, task, branch, head, paths } = agent;
    return [
      `${label} (${agentId}) in ${checkoutName}: ${state}; ${leaseOf(agent)}.`,
      task,
      `Branch: ${branch ?? 'detached'}; HEAD: ${head ?? 'unknown'}.`,
      `Paths: ${paths.join(', ') || 'none claimed'}.`,
    ].join('\n');
  });
  // The mark stands first, so that shortening, which cuts from the end, leaves it whole.
  const text = [
    q7vMark(observation),
    `Observed ${new Date(observedAt).toISOString()}; ${complete ? 'bounded observation complete' : 'partial observation'}.`,
    `Execution lane: ${lane}. Reported progress is not acceptance.`,
    about.join('\n\n') || 'No published activity is bound to this card.',
  ].join('\n');
  if (text.length <= LONGEST_COMMENT) return text;
  return `${text.slice(0, KEPT_OF_LONGER)}\n[Shortened; full observation was available in Q7V activity.]`;
}
