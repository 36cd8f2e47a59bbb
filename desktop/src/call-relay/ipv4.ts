import { isIPv4 } from 'node:net';

/** Where a block of addresses begins, and how many of its first bits they share. */
type Block = readonly [string, number];

const NO_HOSTS: readonly Block[] = [
  ['0.0.0.0', 8],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['224.0.0.0', 3],
];
const PRIVATE: readonly Block[] = [
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
];
const RESERVED: readonly Block[] = [
  ['192.0.0.0', 16],
  ['198.18.0.0', 15],
];

const liesIn = (address: string, blocks: readonly Block[]) =>
  blocks.some(([start, bits]) => prefixOf(address, bits) === prefixOf(start, bits));

const prefixOf = (address: string, bits: number) =>
  Math.floor(address.split('.').reduce((sum, part) => sum * 256 + Number(part), 0) / 2 ** (32 - bits));

/** An address under which others on its network reach a computer. */
export const isHostAddress = (value: unknown): value is string =>
  typeof value === 'string' && isIPv4(value) && !liesIn(value, NO_HOSTS);

/** An address that only its own network, a VPN or an internet provider knows. */
export const isPrivateAddress = (value: unknown): value is string => isHostAddress(value) && liesIn(value, PRIVATE);

export const isPublicAddress = (value: unknown): value is string =>
  isHostAddress(value) && !liesIn(value, PRIVATE) && !liesIn(value, RESERVED);
