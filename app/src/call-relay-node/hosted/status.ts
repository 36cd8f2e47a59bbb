/*
 * Turns the state of the relay hosted on this computer into what a settings page shows.
 * hostStatusCode first reduces the state to one code, and the first case that matches wins. The
 * code then picks fixed words from one of two tables, one for a running relay and one for all
 * other states. hostStatusView adds what depends on live values: the reason, the limit, the
 * outside check and the traffic. The clock comes in as a parameter, and counts and mappings are
 * treated as unknown data whose unusable fields are skipped or read as 0.
 */
import { isFiniteNumber, isRecord } from '../../../../lib/check.ts';
import type { RelayHostState } from '../../../../lib/desktop-bridge.ts';
import { checkTimeWords, type OutsideCheck, outsideCheckText } from '../check-words.ts';
import { formatRelayBytes, hostNetworkReason, RELAY_WORDS } from './words.ts';

export type HostControl = 'turn-on' | 'stop' | 'stopping' | 'remove-keys' | 'none';

/**
 * A new control other than 'none' must get a label here, or the type check fails.
 */
export const CONTROL_LABELS: Readonly<Record<Exclude<HostControl, 'none'>, string>> = {
  'turn-on': 'Turn on…',
  stop: 'Stop',
  stopping: 'Stopping…',
  'remove-keys': 'Remove keys…',
};

type Said = {
  /** The words in the settings row that leads to this page. */
  readonly row: string;
  readonly head: string;
  /** What the status means, and what the person can do about it. */
  readonly lines: readonly string[];
  readonly control: HostControl;
};

/**
 * The fixed words are spread into the view first, and the view then puts its own lines over
 * theirs.
 */
export type HostStatusView = Said & {
  readonly code: HostStatusCode;
  readonly running: boolean;
  readonly startOnOpen: { readonly isShown: boolean; readonly isOn: boolean };
  /** Today's traffic. `part` is its share of the daily limit, from 0 to 1. */
  readonly use: { readonly text: string; readonly part: number } | null;
  /**
   * Null means that no check is offered, as in every state in which the relay does not run.
   */
  readonly checkLabel: 'Check from another device…' | 'Checking…' | null;
  /** Facts with their names. A fact that is a whole sentence has an empty name. */
  readonly details: readonly Fact[];
  /**
   * Set only while the relay runs and the person's own server comes first.
   */
  readonly ownCalls: string | null;
};
export type Fact = readonly [name: string, text: string];

export type HostStatusNeeds = {
  readonly state: RelayHostState;
  /** The account uses a node that the person has paired by its link. */
  readonly handPaired: boolean;
  readonly check: OutsideCheck | null;
  /** A device in the room on screen could check the relay. */
  readonly canCheck: boolean;
  /** The person's own relay server comes first in their calls. */
  readonly serverSaved: boolean;
  /** The host from which people install the program, where one is known. */
  readonly source: string | null;
  /** Milliseconds. */
  readonly now: number;
};

const COULD_NOT_START: Said = {
  row: 'Stopped',
  head: 'Stopped',
  lines: ['The relay couldn’t start.', 'Try turning it on again.'],
  control: 'turn-on',
};

/** What the page says in states in which the relay does not run. */
const STOPPED = {
  S1: { row: 'Off', head: 'Off', lines: [RELAY_WORDS.intro], control: 'turn-on' },
  S13: {
    row: 'Off · starts when Quendle opens',
    head: 'Off. It starts next time Quendle opens.',
    lines: [RELAY_WORDS.intro],
    control: 'turn-on',
  },
  S3: {
    row: 'Starting…',
    head: 'Starting…',
    lines: ['Setting up your router. This can take up to a minute.'],
    control: 'stop',
  },
  S11: {
    row: 'Waiting for a network',
    head: 'Waiting for a network',
    lines: ['It starts when this computer is back online.'],
    control: 'stop',
  },
  S7: {
    row: 'Can’t run on this network',
    head: 'Can’t run on this network',
    lines: ['It tries again when this computer joins another network.'],
    control: 'stop',
  },
  S7x: { row: 'Can’t run on this network', head: 'Can’t run on this network', lines: [], control: 'turn-on' },
  S8a: {
    row: 'Restarting…',
    head: 'The relay stopped unexpectedly',
    lines: ['Starting it again…'],
    control: 'stop',
  },
  S8b: {
    row: 'Stopped',
    head: 'Stopped',
    lines: [
      'The relay stopped unexpectedly twice, so it was left off.',
      'Turn it on again to try once more. If it keeps stopping, restart Quendle.',
    ],
    control: 'turn-on',
  },
  S8c: COULD_NOT_START,
  S8d: {
    row: 'Stopped',
    head: 'Stopped',
    lines: ['Part of Quendle that runs the relay is missing or damaged.'],
    control: 'turn-on',
  },
  S8e: {
    row: 'Stopping…',
    head: 'Still stopping',
    lines: ['The relay hasn’t stopped yet. Press Stop again.'],
    control: 'stop',
  },
  S8f: {
    row: 'Stopped',
    head: 'Stopped',
    lines: ['The relay stopped unexpectedly.', 'Try turning it on again.'],
    control: 'turn-on',
  },
  S8g: COULD_NOT_START,
  S8h: {
    row: 'Stopped',
    head: 'Stopped',
    lines: ['The relay’s saved keys couldn’t be read. This happens after switching between builds of Quendle.'],
    control: 'remove-keys',
  },
  S9: {
    row: 'Paused until midnight',
    head: 'Paused for today',
    lines: ['It starts again after midnight.'],
    control: 'stop',
  },
  S10a: {
    row: 'Not used: you have Wirrel',
    head: 'You already use your own Wirrel relay',
    lines: [
      'Your calls go through your Wirrel node, so this computer’s relay stays off. To use this one instead, unpair your Wirrel node first.',
    ],
    control: 'none',
  },
  S10b: {
    row: 'Off',
    head: 'Stopped',
    lines: ['Start or open a room first, so the relay knows whose rooms it serves.'],
    control: 'turn-on',
  },
  S10c: {
    row: 'Off',
    head: 'Stopped',
    lines: ['This computer’s relay is set up for another account you use here. Switch to that account to use it.'],
    control: 'turn-on',
  },
  S10d: {
    row: 'Off',
    head: 'Stopped',
    lines: [
      'None of your Nostr relays can carry requests for the call relay. Add one whose address starts with wss:// and uses a domain name, in Nostr relays.',
    ],
    control: 'turn-on',
  },
  S12: { row: 'Stopping…', head: 'Stopping…', lines: [], control: 'stopping' },
} satisfies Readonly<Record<string, Said>>;

/**
 * S4 and S5 have no lines of their own because the view fills in the result of the outside check.
 * S14 keeps its line. Being a key of this table is also what makes a code count as running.
 */
const RUNNING = {
  S4: { row: 'On', head: 'Running on this computer', lines: [], control: 'stop' },
  S5: { row: 'On · in use now', head: 'Running on this computer', lines: [], control: 'stop' },
  S14: {
    row: 'On · waiting for Nostr relays',
    head: 'Running, waiting for your Nostr relays',
    lines: ['Nobody can use it until Quendle reaches at least one of your Nostr relays.'],
    control: 'stop',
  },
} satisfies Readonly<Record<string, Said>>;

/**
 * `satisfies` keeps the exact keys of both tables, so a code cannot be returned from
 * hostStatusCode without words for it.
 */
export type HostStatusCode = keyof typeof STOPPED | keyof typeof RUNNING;

/**
 * Two errors depend on whether the relay is still wanted: after ERR_RELAY_EXITED a wanted relay is
 * shown as restarting (S8a), an unwanted one as stopped (S8f). An error without an entry becomes
 * S8g in hostStatusCode.
 */
const BY_ERROR = new Map<string, (wanted: boolean) => HostStatusCode>([
  ['ERR_NO_NETWORK', (wanted) => (wanted ? 'S11' : 'S8g')],
  ['ERR_RELAY_EXITED', (wanted) => (wanted ? 'S8a' : 'S8f')],
  ['ERR_CRASHED_TWICE', () => 'S8b'],
  ['ERR_START_FAILED', () => 'S8c'],
  ['ERR_HELPER', () => 'S8d'],
  ['ERR_STOP_TIMEOUT', () => 'S8e'],
  ['ERR_DAILY_LIMIT', () => 'S9'],
  ['ERR_NO_ACCOUNT', () => 'S10b'],
  ['ERR_OTHER_ACCOUNT', () => 'S10c'],
  ['ERR_NO_CONTROL_RELAYS', () => 'S10d'],
  ['ERR_IDENTITY', () => 'S8h'],
]);

/**
 * The order of the checks decides which fact wins. For example, a relay that is off, wanted and
 * blocked gives S12, because blocking is looked at before the wish to run.
 */
export function hostStatusCode(state: RelayHostState, handPaired: boolean): HostStatusCode {
  const { status, wanted, blocked, startOnOpen, control, error } = state;
  if (blocked || status === 'stopping') return 'S12';
  if (status === 'starting') return 'S3';
  if (status === 'running') {
    // A state without `control` is not taken as disconnected: it goes on to S4 or S5. Only a
    // reported number of 0 or less gives S14.
    if (control && control.relays <= 0) return 'S14';
    return countOf(state.counts, 'allocations') > 0 ? 'S5' : 'S4';
  }
  // Both codes say the same in their heading, but a wanted relay offers Stop and an unwanted one
  // offers to turn it on.
  if (status === 'cannot-host') return wanted ? 'S7' : 'S7x';
  // a node that kept the relay from starting may have been unpaired since
  if (status === 'failed' && error?.code !== 'ERR_HAND_PAIRED')
    return BY_ERROR.get(error?.code ?? '')?.(wanted) ?? 'S8g';
  // This stands before the check for a paired node, so a relay that is waiting keeps its Stop
  // button even when such a node exists.
  if (status === 'off' && wanted) return 'S11';
  // A failure with ERR_HAND_PAIRED also arrives here. If the node is still paired it gives S10a;
  // if not, the state reads as plainly off, S13 or S1, whatever `wanted` says.
  if (handPaired) return 'S10a';
  return startOnOpen ? 'S13' : 'S1';
}

export function hostStatusView(needs: HostStatusNeeds): HostStatusView {
  const { state, check, now } = needs;
  const code = hostStatusCode(state, needs.handPaired);
  const { startOnOpen, today, dailyLimit, reason } = state;
  // The guard narrows the code, so each table below is indexed only with its own keys.
  if (isRunning(code)) {
    const said = RUNNING[code];
    const isChecking = check?.kind === 'checking';
    // A check under way keeps its label even if the device that could check has gone, but S14
    // hides it in either case.
    const mayCheck = code !== 'S14' && (needs.canCheck || isChecking);
    // `lines` must come after the spread to replace the table's empty list. The share of the limit
    // is capped at 1, so 6 GB of 5 GB fills the bar and no more, and a limit of 0 gives 0 instead
    // of a division by zero.
    return {
      ...said,
      code,
      lines: code === 'S14' ? said.lines : [outsideCheckText(check, needs.canCheck, now)],
      running: true,
      startOnOpen: { isShown: true, isOn: startOnOpen },
      use: { text: hostUsageLine(state, now), part: dailyLimit > 0 ? Math.min(1, today / dailyLimit) : 0 },
      checkLabel: mayCheck ? (isChecking ? 'Checking…' : 'Check from another device…') : null,
      details: hostDetails(state, check, now),
      ownCalls: needs.serverSaved ? RELAY_WORDS.ownCalls : null,
    };
  }
  const said: Said = STOPPED[code];
  // The cause goes before the fixed lines. S7x has none of its own, so the reason is all it says.
  const why =
    code === 'S7' || code === 'S7x'
      ? [hostNetworkReason(reason)]
      : code === 'S9'
        ? [`Today’s limit of ${formatRelayBytes(dailyLimit)} is used up.`]
        : [];
  // This advice follows the fixed line about the damage. A null or empty source drops the "from"
  // part.
  const next =
    code === 'S8d' ? [`Reinstall Quendle${needs.source ? ` from ${needs.source}` : ''}, then try again.`] : [];
  const canStop = said.control === 'stop' || said.control === 'stopping';
  // The switch for starting on open shows while there is something to stop, and also when it is
  // already on, so that it can be turned off again. S10a hides it unconditionally, and S1 has
  // nothing to show.
  return {
    ...said,
    code,
    lines: [...why, ...said.lines, ...next],
    running: false,
    startOnOpen: { isShown: canStop || (startOnOpen && code !== 'S10a'), isOn: startOnOpen },
    use: null,
    checkLabel: null,
    details: [],
    ownCalls: null,
  };
}

/**
 * `in` would also find inherited names, but the parameter type admits only keys of the two tables.
 */
const isRunning = (code: HostStatusCode): code is keyof typeof RUNNING => code in RUNNING;

/**
 * Open allocations win over the time of the last one, so a relay in use doesn't name an earlier
 * day.
 */
export function hostUsageLine({ counts, today, dailyLimit }: RelayHostState, now: number): string {
  const relayed = `Relayed today: ${formatRelayBytes(today)} of ${formatRelayBytes(dailyLimit)}`;
  if (countOf(counts, 'allocations') > 0) return `In use now · ${relayed}`;
  const last = countOf(counts, 'lastAllocation');
  // The count is in seconds and checkTimeWords takes milliseconds. A missing time reads as 0 and
  // so becomes "Not used yet".
  return last > 0 ? `Last used ${checkTimeWords(last * 1000, now)} · ${relayed}` : `Not used yet · ${relayed}`;
}

const METHODS = new Map([
  ['upnp', 'UPnP'],
  ['pcp', 'PCP'],
  ['natpmp', 'NAT-PMP'],
]);

/**
 * The order of the pushes is the order on the page. The daily limit is the one fact that doesn't
 * depend on a condition.
 */
export function hostDetails(state: RelayHostState, check: OutsideCheck | null, now: number): readonly Fact[] {
  const { via, control, counts, dailyLimit } = state;
  const isVpn = via === 'vpn';
  const facts: Fact[] = [];
  if (isVpn) {
    facts.push(['', 'Runs through your VPN’s port forwarding. People reach it at the VPN’s address, not your home’s.']);
  }
  if (isRecord(state.mapping)) facts.push(...mappingFacts(state.mapping, isVpn));
  if (control) facts.push(['Nostr relays', control.relays > 0 ? 'connected' : 'not connected yet']);
  // Without counts both facts are left out, since countOf would otherwise show zeros that the
  // relay never reported.
  if (isRecord(counts)) {
    facts.push(['Connections now', String(countOf(counts, 'allocations'))]);
    facts.push(['Relayed since it started', formatRelayBytes(countOf(counts, 'bytesRelayed'))]);
  }
  facts.push(['Daily limit', `${formatRelayBytes(dailyLimit)}. When it’s reached, the relay pauses until midnight.`]);
  // Only a check that ended at some step short of success is told here. `at` is compared with
  // undefined, so that a time of 0 would still count.
  if (check?.stage && check.at !== undefined && check.kind !== 'reachable' && check.kind !== 'checking') {
    const when = checkTimeWords(check.at, now);
    facts.push(['Last check', `from ${check.who} ${when}, stopped at the ${check.stage} step`]);
  }
  return facts;
}

/**
 * The fields have unknown types, so each is tested on its own, and one bad field costs only its
 * own fact.
 */
function mappingFacts(mapping: Readonly<Record<string, unknown>>, isVpn: boolean): readonly Fact[] {
  const { allocationPorts, requested, permanent } = mapping;
  // String() turns a missing method into 'undefined', which has no entry, so the fact is dropped.
  const method = METHODS.get(String(mapping.method));
  const restored = countOf(mapping, 'restored');
  const facts: Fact[] = [];
  if (method) facts.push([isVpn ? 'VPN' : 'Router', `opened automatically using ${method}`]);
  if (isFiniteNumber(allocationPorts) && isFiniteNumber(requested)) {
    facts.push([`Openings on your ${isVpn ? 'VPN' : 'router'}`, `${allocationPorts} of ${requested}`]);
  }
  // The strict comparison keeps other truthy values, such as the text 'false', from raising this
  // warning.
  if (permanent === true) {
    const text =
      'Your router only offers permanent openings. If Quendle crashes they stay open until it next starts, when it removes them.';
    facts.push(['', text]);
  }
  // Nothing is said for 0. One opening has its own sentence for the sake of the singular.
  if (restored === 1) facts.push(['', 'Your router dropped 1 opening; the relay put it back.']);
  if (restored > 1) facts.push(['', `Your router dropped ${restored} openings; the relay put them back.`]);
  return facts;
}

/**
 * Gives 0 when the record, the name or a finite number is missing. Negative numbers pass through,
 * so callers compare with `> 0` and not with `!== 0`.
 */
const countOf = (counts: unknown, name: string): number => {
  const count = isRecord(counts) ? counts[name] : 0;
  return isFiniteNumber(count) ? count : 0;
};
