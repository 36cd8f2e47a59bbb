import { isRecord } from '../../check.ts';
import { parseJson } from '../../parse-json.ts';
import type { KeyValueStore } from '../../storage/key-value-store.ts';

/** The addresses of a TURN relay, and a login there. */
export type TurnLogin = { readonly urls: readonly string[]; readonly username: string; readonly credential: string };

/** A relay that the person runs or rents. The standby takes over when it fails while their address is hidden. */
export type RelayServerSettings = TurnLogin & { readonly standby?: TurnLogin };

export const CALL_RELAY_RECORD = 'quendle.call-relay.v1';

const MOST_URLS = 8;
const LONGEST_URL = 512;
const LONGEST_LOGIN = 1024;
export const LONGEST_RELAY_TEXT = 16_384;

const TURN_URL =
  /^(?<scheme>turns?):(?<host>\[[\da-f:.]+\]|[a-z\d](?:[a-z\d.-]*[a-z\d])?)(?::(?<port>\d{1,5}))?(?:\?transport=(?<transport>udp|tcp))?$/i;
const HIGHEST_PORT = 65_535;
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is looked for
const CONTROL = /[\u0000-\u001f\u007f]/;

export const INCOMPLETE_RELAY = 'Enter a TURN address, username and password, or clear all three fields.';
export const WRONG_TURN_URL =
  'Use turn:host:3478 or turns:host:5349, separated by commas. Put login details in their own fields.';
export const WRONG_STANDBY = 'Enter a primary relay and different TURN addresses for the standby relay.';
const TOO_LONG = 'The relay addresses and logins are too long.';
const UNREADABLE =
  'The saved relay server can’t be read. Open Settings › Calls › Relay server and save it again or remove it.';

/** Reads the three fields of a relay. Null when all are empty. Throws the sentence that is shown. */
export function parseTurnSettings(addresses: string, username: string, password: string): TurnLogin | null {
  const urls = addresses.split(',').flatMap((each) => each.trim().toLowerCase() || []);
  if (urls.length === 0 && !username && !password) return null;
  const areWhole =
    urls.length > 0 && urls.length <= MOST_URLS && isLoginText(username) && username.trim() && isLoginText(password);
  if (!areWhole) throw new Error(INCOMPLETE_RELAY);
  if (!urls.every(isTurnUrl)) throw new Error(WRONG_TURN_URL);
  return { urls, username, credential: password };
}

const isLoginText = (text: string) => text.length > 0 && text.length <= LONGEST_LOGIN && !CONTROL.test(text);

function isTurnUrl(url: string): boolean {
  const { scheme, host, port = '1', transport } = (url.length <= LONGEST_URL && TURN_URL.exec(url)?.groups) || {};
  if (!host || Number(port) < 1 || Number(port) > HIGHEST_PORT) return false;
  // the engine makes no connection at all when one address is malformed
  return !(scheme === 'turns' && transport === 'udp') && URL.canParse(`https://${host}`);
}

/** A relay from a file or a server. Null when it could not be typed into the fields. */
export function checkIceServer(value: unknown): TurnLogin | null {
  if (!isRecord(value) || (value.credentialType ?? 'password') !== 'password') return null;
  const { username, credential } = value;
  const urls: readonly unknown[] = Array.isArray(value.urls) ? value.urls : [value.urls];
  const areTexts = urls.every((url) => typeof url === 'string' && !url.includes(','));
  if (!areTexts || typeof username !== 'string' || typeof credential !== 'string') return null;
  try {
    return parseTurnSettings(urls.join(), username, credential);
  } catch {
    return null;
  }
}

/** Throws the sentence that is shown. */
export function withStandbyRelay(primary: TurnLogin | null, standby: TurnLogin): RelayServerSettings {
  if (!primary || standby.urls.some((url) => primary.urls.includes(url))) throw new Error(WRONG_STANDBY);
  return { ...primary, standby };
}

/** Null when the person has none. Throws the sentence that is shown when it cannot be read. */
export function loadCallRelayServer(store: Pick<KeyValueStore, 'get'>): RelayServerSettings | null {
  try {
    const text = store.get(CALL_RELAY_RECORD);
    if (text === null) return null;
    const kept = text.length <= LONGEST_RELAY_TEXT ? parseJson(text) : null;
    const primary = checkIceServer(kept);
    if (!primary || !isRecord(kept)) throw new Error(UNREADABLE);
    if (kept.standby === undefined) return primary;
    const standby = checkIceServer(kept.standby);
    if (!standby) throw new Error(UNREADABLE);
    return withStandbyRelay(primary, standby);
  } catch {
    throw new Error(UNREADABLE);
  }
}

export function saveCallRelayServer(
  store: Pick<KeyValueStore, 'set' | 'remove'>,
  settings: RelayServerSettings | null,
): void {
  const text = settings && JSON.stringify(settings);
  if (!text) store.remove(CALL_RELAY_RECORD);
  else if (text.length > LONGEST_RELAY_TEXT) throw new Error(TOO_LONG);
  else store.set(CALL_RELAY_RECORD, text);
}
