import {
  INCOMPLETE_RELAY,
  parseTurnSettings,
  type RelayServerSettings,
  type TurnLogin,
  WRONG_STANDBY,
  WRONG_TURN_URL,
  withStandbyRelay,
} from '../../../../lib/calls/ice/turn-settings.ts';

/** The form: three fields of the relay, and three of the one that stands by. */
export const RELAY_FIELDS = [
  { relay: 'primary', name: 'addresses', label: 'Addresses' },
  { relay: 'primary', name: 'username', label: 'Username' },
  { relay: 'primary', name: 'password', label: 'Password' },
  { relay: 'standby', name: 'standbyAddresses', label: 'Standby addresses' },
  { relay: 'standby', name: 'standbyUsername', label: 'Standby username' },
  { relay: 'standby', name: 'standbyPassword', label: 'Standby password' },
] as const;

export type RelayField = (typeof RELAY_FIELDS)[number]['name'];
/** What stands there. */
export type RelayFields = Readonly<Record<RelayField, string>>;

export function writeRelayFields(settings: RelayServerSettings | null): RelayFields {
  const textsOf = (login: TurnLogin | undefined) =>
    [login?.urls.join(', ') ?? '', login?.username ?? '', login?.credential ?? ''] as const;
  const [addresses, username, password] = textsOf(settings ?? undefined);
  const [standbyAddresses, standbyUsername, standbyPassword] = textsOf(settings?.standby);
  return { addresses, username, password, standbyAddresses, standbyUsername, standbyPassword };
}

/** Null when all fields are empty. Throws the sentence that is shown. */
export function readRelayFields(fields: RelayFields): RelayServerSettings | null {
  const primary = parseTurnSettings(fields.addresses, fields.username, fields.password);
  const standby = parseTurnSettings(fields.standbyAddresses, fields.standbyUsername, fields.standbyPassword);
  return standby ? withStandbyRelay(primary, standby) : primary;
}

/** The fields that a refusal is about; none when it is about something else. */
export function refusedFields(refusal: string, fields: RelayFields): readonly RelayField[] {
  if (![INCOMPLETE_RELAY, WRONG_TURN_URL, WRONG_STANDBY].includes(refusal)) return [];
  return RELAY_FIELDS.filter(({ relay }) => relay === 'primary' || hasStandby(fields))
    .map(({ name }) => name)
    .filter((name) => refusal === INCOMPLETE_RELAY || /addresses/i.test(name));
}

export const hasStandby = (fields: RelayFields): boolean =>
  RELAY_FIELDS.some(({ relay, name }) => relay === 'standby' && fields[name] !== '');
