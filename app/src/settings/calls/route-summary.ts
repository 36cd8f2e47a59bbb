/** What of this device's settings decides how its calls connect. */
export type CallRelaySettingsState = {
  /** The call-relay node that the person has paired. `failed`: when it did not answer, such as "at 13:40". */
  readonly paired: { readonly state: 'none' | 'unreadable' | 'paired'; readonly failed?: string | undefined };
  readonly server: { readonly state: 'none' | 'unreadable' | 'saved'; readonly host?: string };
  /** The relay on this computer runs. */
  readonly builtIn?: boolean;
  /** The first of the person's own STUN servers. */
  readonly stun?: string | undefined;
  /** The STUN servers that the program comes with. */
  readonly programStun: readonly string[];
  readonly publicRelays: { readonly enabled: boolean; readonly chosen: boolean };
  readonly hideIp: boolean;
  /** The program's origin has given a login for a relay. */
  readonly defaultRelay: boolean;
};

/** The relays that the person runs or rents. */
export type OwnCallRelays = Pick<CallRelaySettingsState, 'paired' | 'server' | 'builtIn'>;

export type CallRelayRoute = {
  readonly head: string;
  readonly body: string;
  /** Stands in the list of all settings. */
  readonly rootSub: string;
  /** What went wrong with the relay that calls use. */
  readonly failure: string | null;
  readonly rows: Readonly<Record<'paired' | 'server' | 'publicRelays' | 'advanced', string>>;
};

type Winner = 'server' | 'paired' | 'builtIn' | 'public' | 'default';

const WORDS: Readonly<Record<Winner, string>> = {
  server: 'your relay server',
  paired: 'your Wirrel node',
  builtIn: 'this computer’s relay',
  public: 'a public relay',
  default: 'the default call relay',
};

/** Which relay carries the calls that cannot connect directly, in the words of the settings. */
export function describeCallRelayRoute(state: CallRelaySettingsState): CallRelayRoute {
  const winner = winnerOf(state);
  const { head, body } = state.hideIp ? hiddenRoute(winner) : openRoute(winner);
  return {
    head,
    body,
    rootSub: state.hideIp && !winner ? 'Hide my IP is on · no relay' : head,
    failure: winner === 'paired' ? failureOf(state) : null,
    rows: {
      paired: pairedRow(state),
      server: serverRow(state),
      publicRelays: publicRow(state),
      advanced: `STUN server: ${state.stun === undefined ? programStun(state.programStun).name : hostOf(state.stun) || 'set'}`,
    },
  };
}

/** Whether the person has a relay of their own. One that cannot be read counts, too: nothing else takes its place. */
export const hasOwn = ({ server, paired, builtIn }: OwnCallRelays): boolean =>
  server.state !== 'none' || paired.state !== 'none' || builtIn === true;

function winnerOf(state: CallRelaySettingsState): Winner | null {
  const { server, publicRelays, defaultRelay } = state;
  if (server.state === 'saved') return 'server';
  if (state.paired.state === 'paired') return 'paired';
  if (state.builtIn) return 'builtIn';
  if (hasOwn(state)) return null;
  if (publicRelays.enabled && publicRelays.chosen) return 'public';
  return defaultRelay ? 'default' : null;
}

const hiddenRoute = (winner: Winner | null) =>
  winner
    ? {
        head: `Always through ${WORDS[winner]}`,
        body: 'Hide my IP address is on, so calls never connect directly. People on the call don’t see your IP address.',
      }
    : {
        head: 'No relay for calls',
        body: 'Hide my IP address is on, so a call can only start in a room that brings its own relay. Set up a relay below, or turn off Hide my IP address.',
      };

function openRoute(winner: Winner | null) {
  if (winner === null) {
    return {
      head: 'Direct only',
      body: 'Calls connect device to device. Some networks block that, so a call may not connect. Set up a relay below to carry those calls.',
    };
  }
  if (winner === 'default') {
    return {
      head: 'Direct, with automatic relay fallback',
      body: 'Calls try a direct connection, then use the default call relay when the network needs it. You do not need to set anything up. A relay you choose below takes priority.',
    };
  }
  const goThrough =
    winner === 'public' ? 'the public call relay you chose, unless the room brings its own' : WORDS[winner];
  return {
    head: `Direct, or through ${WORDS[winner]}`,
    body: `Calls connect device to device when they can. When they can’t, they go through ${goThrough}.`,
  };
}

/** The text that the paired node did not answer, and what came of it. */
export function failureOf({ paired: { failed }, hideIp }: Pick<CallRelaySettingsState, 'paired' | 'hideIp'>) {
  if (failed === undefined) return null;
  const outcome = hideIp ? 'that call couldn’t start' : 'that call had no relay';
  return `Your Wirrel node didn’t answer ${failed}, so ${outcome}. Check that Wirrel is running on your node.`;
}

function pairedRow({ paired: { state, failed }, server }: CallRelaySettingsState): string {
  if (state === 'none') return 'Not paired';
  if (state === 'unreadable') return 'Can’t be read · pair again';
  if (server.state === 'saved') return 'Paired · your relay server comes first';
  return failed === undefined ? 'Paired' : `Paired · no answer ${failed}`;
}

function serverRow({ server }: CallRelaySettingsState): string {
  if (server.state === 'none') return 'Not set up';
  if (server.state === 'unreadable') return 'Can’t be read · save it again';
  return server.host ? `Set up · ${server.host}` : 'Set up';
}

function publicRow(state: CallRelaySettingsState): string {
  const { enabled, chosen } = state.publicRelays;
  if (!enabled) return 'Off';
  if (hasOwn(state)) return 'On · not used: you have your own relay';
  return chosen ? 'On · one chosen' : 'On · none chosen';
}

const CLOUDFLARE = /(^|\.)cloudflare\.com$/;

/** The STUN server of the program itself, as its row names it and as sentences do. A group may have chosen another one. */
export function programStun([first]: readonly string[]): { readonly name: string; readonly words: string } {
  if (first === undefined) return { name: 'none', words: 'no STUN server' };
  const name = hostOf(first);
  return CLOUDFLARE.test(name)
    ? { name: 'Cloudflare', words: 'Cloudflare’s public STUN server' }
    : { name, words: `the STUN server ${name}` };
}

/** The host of a STUN or TURN address. */
export function hostOf(address: string): string {
  const [, inBrackets, name] = /^[a-z]+:(?:\[([^\]]*)\]|([^:?]*))/i.exec(address.trim()) ?? [];
  return inBrackets ?? name ?? '';
}
