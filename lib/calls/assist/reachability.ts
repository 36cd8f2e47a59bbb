/** How others can reach a device: at its own address, behind a router, or behind one that shows each of them another address. */
export type Reachability = 'public' | 'nat' | 'symmetric' | 'unknown';

const TYPES = ['host', 'srflx', 'prflx', 'relay'] as const;

/** An address for a possible connection. */
export type Candidate = {
  readonly type: (typeof TYPES)[number];
  readonly address: string;
  readonly port: number;
  readonly transport: string;
  readonly foundation: string;
  /** The engine hides the address. */
  readonly obfuscated: boolean;
  readonly relatedAddress?: string;
  readonly relatedPort?: number;
};

const HIGHEST_PORT = 65_535;
const portOf = (text: string | undefined) => {
  const port = /^\d{1,5}$/.test(text ?? '') ? Number(text) : Number.NaN;
  return port <= HIGHEST_PORT ? port : null;
};

export function parseCandidate(line: string): Candidate | null {
  const fields = line
    .trim()
    .replace(/^a=/, '')
    .replace(/^candidate:/, '')
    .split(/\s+/);
  const [foundation = '', , transport = '', , address = '', portText, typ, typeText, ...more] = fields;
  const type = TYPES.find((each) => each === typeText);
  const port = portOf(portText);
  if (typ !== 'typ' || !type || port === null) return null;
  const extra = new Map(more.flatMap((name, at) => (at % 2 === 0 ? [[name, more[at + 1]] as const] : [])));
  const relatedAddress = extra.get('raddr');
  const relatedPort = portOf(extra.get('rport'));
  return {
    type,
    address,
    port,
    transport: transport.toLowerCase(),
    foundation,
    obfuscated: /\.local$/i.test(address),
    ...(relatedAddress !== undefined && { relatedAddress }),
    ...(relatedPort !== null && { relatedPort }),
  };
}

/** IPv4 networks that cannot be reached from outside: an address, and how many of its bits count. */
const CLOSED: readonly (readonly [first: number, second: number, bits: number])[] = [
  [0, 0, 8],
  [10, 0, 8],
  [100, 64, 10],
  [127, 0, 8],
  [169, 254, 16],
  [172, 16, 12],
  [192, 0, 16],
  [192, 168, 16],
  [198, 18, 15],
  [224, 0, 3],
];

export function isPublicAddress(address: string): boolean {
  if (/^\d{1,3}(\.\d{1,3}){3}$/.test(address)) {
    const [first = 0, second = 0, ...rest] = address.split('.').map(Number);
    if ([first, second, ...rest].some((group) => group > 255)) return false;
    const begin = first * 256 + second;
    return !CLOSED.some(([one, two, bits]) => begin >> (16 - bits) === (one * 256 + two) >> (16 - bits));
  }
  const group = address.includes(':') ? Number.parseInt(address.split(':')[0] ?? '', 16) : Number.NaN;
  return group >= 0x2000 && group <= 0x3fff;
}

const placeOf = ({ address, port }: Pick<Candidate, 'address' | 'port'>) => `${address} ${port}`;

const baseOf = ({ relatedAddress, relatedPort, foundation }: Candidate) =>
  relatedAddress === undefined ? foundation : `${relatedAddress} ${relatedPort}`;

/** What a device's own addresses reveal about its network. */
export function classifyReachability(candidates: readonly Candidate[]): Reachability {
  const own = candidates.filter(({ type, obfuscated }) => type === 'host' && !obfuscated);
  const hosts = own.map(placeOf);
  const seen = candidates.filter(({ type }) => type === 'srflx');
  const isOwn = (each: Candidate) =>
    (each.relatedAddress === each.address && each.relatedPort === each.port) || hosts.includes(placeOf(each));
  if (seen.some((each) => isPublicAddress(each.address) && isOwn(each))) return 'public';
  // the engine leaves out the address that others see when it is the device's own
  if (seen.length === 0) return own.some(({ address }) => isPublicAddress(address)) ? 'public' : 'unknown';
  // one port of the device that others see at two addresses
  const isSymmetric = seen.some((one) =>
    seen.some((other) => baseOf(one) === baseOf(other) && placeOf(one) !== placeOf(other)),
  );
  return isSymmetric ? 'symmetric' : 'nat';
}
