/*
 * Accepts a relay file only when its length, its keys and its logins all pass, and answers every
 * refusal made here with the same sentence. The logins go through checkIceServer, so a file can
 * hold nothing that the settings fields would refuse.
 */
import { hasOnly, isRecord } from '../../check.ts';
import { parseJson } from '../../parse-json.ts';
import { checkIceServer, LONGEST_RELAY_TEXT, type RelayServerSettings, withStandbyRelay } from './turn-settings.ts';

export const NO_RELAY_FILE =
  'This is not a supported call relay file. Ask for a file with TURN addresses, login details and an optional standby relay.';

const LOGIN = ['urls', 'username', 'credential', 'credentialType'];

/** Reads a relay from a file that another person has sent. Throws the sentence that is shown. */
export function readCallRelayFile(text: string): RelayServerSettings {
  const file = text.length <= LONGEST_RELAY_TEXT ? parseJson(text) : null;
  if (!isRecord(file) || !hasOnly(file, [...LOGIN, 'standby'])) throw new Error(NO_RELAY_FILE);
  const primary = checkIceServer(file);
  if (!primary) throw new Error(NO_RELAY_FILE);
  if (file.standby === undefined) return primary;
  // LOGIN has no standby key, so a standby with its own standby is refused.
  const standby = isRecord(file.standby) && hasOnly(file.standby, LOGIN) ? checkIceServer(file.standby) : null;
  // Compared here first, because withStandbyRelay would throw a different sentence.
  if (!standby || standby.urls.some((url) => primary.urls.includes(url))) throw new Error(NO_RELAY_FILE);
  return withStandbyRelay(primary, standby);
}
