import { hasExactly, isRecord, isWholeNumber } from '../check.ts';

/** The ports of a home node's TURN server. */
export type TurnPorts = { readonly udpTcp: number; readonly tls: number };

const LONGEST_ORIGIN = 253;
const LABEL = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;
const ADDRESS = /^[\d.]+$/;
const LOCAL_NAME = /\.(?:localhost|local|internal|home|invalid)$/;

const USUAL_PORTS: TurnPorts = { udpTcp: 3478, tls: 5349 };

/** A home node has a public name, and https on its usual port. Every place that reads an origin uses this check. */
export function checkNodeHostOrigin(value: unknown): value is string {
  const url = typeof value === 'string' && value.length <= LONGEST_ORIGIN ? URL.parse(value) : null;
  if (url?.protocol !== 'https:' || url.origin !== value || url.port !== '') return false;
  const { hostname } = url;
  const isNamed = hostname.includes('.') && hostname.split('.').every((label) => LABEL.test(label));
  return isNamed && !ADDRESS.test(hostname) && !LOCAL_NAME.test(hostname);
}

/** The usual ports when none are given. */
export function readTurnPorts(value: unknown): TurnPorts | null {
  if (value === undefined) return USUAL_PORTS;
  if (!isRecord(value) || !hasExactly(value, ['udpTcp', 'tls'])) return null;
  const { udpTcp, tls } = value;
  return isPort(udpTcp) && isPort(tls) && udpTcp !== tls ? { udpTcp, tls } : null;
}

/** The ports to write. Undefined when they are the usual ones. */
export const unusualPorts = ({ udpTcp, tls }: TurnPorts): TurnPorts | undefined =>
  isSamePorts({ udpTcp, tls }, USUAL_PORTS) ? undefined : { udpTcp, tls };

export const isSamePorts = (one: TurnPorts, other: TurnPorts): boolean =>
  one.udpTcp === other.udpTcp && one.tls === other.tls;

const isPort = (value: unknown): value is number => isWholeNumber(value) && value >= 1024 && value <= 65_535;
