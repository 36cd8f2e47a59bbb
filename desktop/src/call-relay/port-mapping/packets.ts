/*
 * Builds NAT-PMP requests as raw bytes and turns replies into checked values, without any network
 * access. A mapping request is checked before a byte is written. A reply first passes a check of
 * length, version and operation, then its result code and contents are judged, and what fails is
 * thrown as a NatPmpError. The same mapping request is needed again to read its reply, because the
 * reply must name the same protocol and internal port.
 */
import { isWholeNumber } from '../../../../lib/check.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import { NatPmpError } from './nat-pmp-error.ts';

/** The requests and replies of NAT-PMP (RFC 6886), byte by byte. */

export const NAT_PMP_PORT = 5351;
export const LONGEST_LEASE_SECONDS = 60;

export type Protocol = 'udp' | 'tcp';
export type MappingRequest = {
  readonly protocol: Protocol;
  readonly internalPort: number;
  /** 0 leaves the choice to the router. */
  readonly suggestedExternalPort: number;
  readonly lifetimeSeconds: Seconds;
};
export type MappingGrant = {
  readonly protocol: Protocol;
  readonly internalPort: number;
  readonly externalPort: number;
  readonly lifetimeSeconds: Seconds;
};
export type AddressReply = { readonly externalAddress: string; readonly epochSeconds: Seconds };
export type MappingReply = { readonly returned: MappingGrant; readonly epochSeconds: Seconds };

const OPCODES = { udp: 1, tcp: 2 } as const;
/** A reply carries the number of the operation that it answers, plus this. */
const IS_REPLY = 128;
export const ADDRESS_REPLY_BYTES = 12;
export const MAPPING_REPLY_BYTES = 16;
const HIGHEST_PORT = 65_535;

export const addressRequest = (): Uint8Array => new Uint8Array(2);

/** Throws on what no router should be asked: port 0 would stand for all ports, and a lease of 0 seconds deletes. */
export function mappingRequest(mapping: MappingRequest): Uint8Array {
  const { protocol, internalPort, suggestedExternalPort, lifetimeSeconds } = mapping;
  // The check must come before the writing, because DataView wraps numbers that do not fit: a port
  // of 65,536 would go out as 0.
  const isRight =
    Object.hasOwn(OPCODES, protocol) &&
    isWithin(internalPort, 1, HIGHEST_PORT) &&
    isWithin(suggestedExternalPort, 0, HIGHEST_PORT) &&
    isWithin(lifetimeSeconds, 1, LONGEST_LEASE_SECONDS);
  if (!isRight) throw new NatPmpError('ERR_CONFIG');
  // The buffer starts as zeros, so the version in byte 0 and the reserved bytes 2 and 3 need no
  // writing. DataView writes big-endian by default, which is network order: port 23,456 becomes 5b
  // a0.
  const request = new DataView(new ArrayBuffer(12));
  request.setUint8(1, OPCODES[protocol]);
  request.setUint16(4, internalPort);
  request.setUint16(6, suggestedExternalPort);
  request.setUint32(8, lifetimeSeconds);
  return new Uint8Array(request.buffer);
}

export function readAddressReply(reply: Uint8Array): AddressReply {
  const view = viewOf(reply, ADDRESS_REPLY_BYTES, 0);
  refuseFailure(view);
  const externalAddress = reply.subarray(8, 12).join('.');
  const first = view.getUint8(8);
  // Refuses 0.x, loopback, and multicast or reserved addresses from 224 up, none of which can be a
  // router's public address.
  if (first === 0 || first === 127 || first >= 224) throw new NatPmpError('ERR_RESPONSE');
  return { externalAddress, epochSeconds: view.getUint32(4) };
}

export function readMappingReply(reply: Uint8Array, { protocol, internalPort }: MappingRequest): MappingReply {
  const view = viewOf(reply, MAPPING_REPLY_BYTES, OPCODES[protocol]);
  // The port is compared before the result code, so a refusal meant for another port counts as a
  // wrong reply and not as this gateway's refusal.
  if (view.getUint16(8) !== internalPort) throw new NatPmpError('ERR_RESPONSE');
  refuseFailure(view);
  const externalPort = view.getUint16(10);
  const lifetimeSeconds = view.getUint32(12);
  if (externalPort === 0 || lifetimeSeconds === 0) throw new NatPmpError('ERR_RESPONSE');
  return { returned: { protocol, internalPort, externalPort, lifetimeSeconds }, epochSeconds: view.getUint32(4) };
}

function viewOf(reply: Uint8Array, length: number, opcode: number): DataView {
  // A reply to an address request has 128 in byte 1, one to UDP 129 and one to TCP 130. The length
  // must match exactly, also for a refusal.
  const isRight = reply.length === length && reply[0] === 0 && reply[1] === opcode + IS_REPLY;
  if (!isRight) throw new NatPmpError('ERR_RESPONSE');
  // The offset matters when the reply is a slice of a larger buffer; without it the view would
  // start at the wrong byte.
  return new DataView(reply.buffer, reply.byteOffset, reply.length);
}

function refuseFailure(view: DataView): void {
  const result = view.getUint16(2);
  if (result !== 0) throw new NatPmpError('ERR_GATEWAY', result);
}

const isWithin = (value: number, least: number, most: number) =>
  isWholeNumber(value) && value >= least && value <= most;
