/*
 * Asks a gateway NAT-PMP questions over UDP. The client builds a request, lets one question
 * through at a time, and gives the reply’s bytes to the packet readers. The exchange that carries
 * a question can be replaced; the default one opens a socket for each question and lets the reply
 * race against the time limit and the caller’s signal. Its failures come out as errors with a
 * code.
 */
import { createSocket, type Socket } from 'node:dgram';
import { isWholeNumber } from '../../../../lib/check.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { isPrivateAddress } from '../ipv4.ts';
import { NatPmpError, type NatPmpErrorCode } from './nat-pmp-error.ts';
import {
  ADDRESS_REPLY_BYTES,
  type AddressReply,
  addressRequest,
  MAPPING_REPLY_BYTES,
  type MappingReply,
  type MappingRequest,
  mappingRequest,
  NAT_PMP_PORT,
  readAddressReply,
  readMappingReply,
} from './packets.ts';

/** Asks one gateway one question at a time. It repeats none, renews nothing by itself and deletes nothing. */
export interface NatPmpClient {
  /**
   * Like `mapping`, rejects with `ERR_BUSY` while another question is open; questions do not
   * queue.
   */
  externalAddress(signal?: AbortSignal): Promise<AddressReply>;
  mapping(request: MappingRequest, signal?: AbortSignal): Promise<MappingReply>;
}

export type Exchange = (question: Question) => Promise<Uint8Array>;
export type Question = {
  readonly source: string;
  readonly gateway: string;
  readonly port: number;
  readonly request: Uint8Array;
  /**
   * The exact length of a right reply, not an upper limit.
   */
  readonly replyBytes: number;
  readonly timeoutMs: number;
  readonly clock: Clock;
  readonly signal?: AbortSignal | undefined;
};

type ClientNeeds = {
  readonly sourceIp: string;
  readonly gatewayIp: string;
  readonly timeoutMs?: number;
  readonly clock: Clock;
  readonly exchange?: Exchange;
};

const LONGEST_WAIT_MS = 10_000;

/** Throws unless both addresses are private ones. Nothing is sent yet. */
export function createNatPmpClient(needs: ClientNeeds): NatPmpClient {
  const { sourceIp, gatewayIp, timeoutMs = 2000, clock, exchange = exchangeDatagrams } = needs;
  const isTime = isWholeNumber(timeoutMs) && timeoutMs > 0 && timeoutMs <= LONGEST_WAIT_MS;
  // An unusable time limit gets the same code as a wrong address: 0, 2.5 and 10001 are refused.
  if (!isPrivateAddress(sourceIp) || !isPrivateAddress(gatewayIp) || !isTime) throw new NatPmpError('ERR_CONFIG');
  let isBusy = false;

  async function ask(request: Uint8Array, replyBytes: number, signal?: AbortSignal): Promise<Uint8Array> {
    if (isBusy) throw new NatPmpError('ERR_BUSY');
    // Nothing is awaited between the check and this line, so two calls made at once cannot both
    // get through.
    isBusy = true;
    const way = { source: sourceIp, gateway: gatewayIp, port: NAT_PMP_PORT };
    try {
      return await exchange({ ...way, request, replyBytes, timeoutMs, clock, signal });
    } finally {
      // Runs after a failure too; otherwise one timeout would leave the client busy for good.
      isBusy = false;
    }
  }

  return {
    externalAddress: async (signal) => readAddressReply(await ask(addressRequest(), ADDRESS_REPLY_BYTES, signal)),
    // The request is built before `ask` begins, so an error in building it does not touch the busy
    // mark. The reply is read together with the mapping that was asked for.
    mapping: async (mapping, signal) =>
      readMappingReply(await ask(mappingRequest(mapping), MAPPING_REPLY_BYTES, signal), mapping),
  };
}

/**
 * System errors that are not listed here become `ERR_SOCKET`.
 */
const CODES: Readonly<Record<string, NatPmpErrorCode>> = {
  ECONNREFUSED: 'ERR_CONNECTION_REFUSED',
  EADDRNOTAVAIL: 'ERR_SOURCE_UNAVAILABLE',
  ENETUNREACH: 'ERR_ROUTE_UNAVAILABLE',
  EHOSTUNREACH: 'ERR_ROUTE_UNAVAILABLE',
};

/** Sends one datagram, and gives the first that comes back. */
export async function exchangeDatagrams(question: Question): Promise<Uint8Array> {
  const { signal, clock, timeoutMs } = question;
  // A signal that was aborted earlier sends no further event, so the listener below would miss it.
  if (signal?.aborted) throw new NatPmpError('ERR_ABORTED');
  const socket = createSocket('udp4');
  const ended = new Promise<never>((_resolve, reject) => {
    const stopWaiting = clock.later(() => reject(new NatPmpError('ERR_TIMEOUT')), timeoutMs);
    const abort = () => reject(new NatPmpError('ERR_ABORTED'));
    signal?.addEventListener('abort', abort);
    // Hanging the cleanup on the socket’s end removes the timer and the listener whichever side
    // wins the race.
    socket.on('close', () => {
      stopWaiting();
      signal?.removeEventListener('abort', abort);
    });
  });
  try {
    return await Promise.race([send(socket, question), ended]);
  } finally {
    // Waits for the close, so the client’s next question starts only after this socket is gone.
    await new Promise<void>((resolve) => socket.close(resolve));
  }
}

function send(socket: Socket, { source, gateway, port, request, replyBytes }: Question): Promise<Uint8Array> {
  return new Promise((resolve, reject) => {
    // Also serves as the callback of `send`, which calls it without an error when all went well.
    const fail = (error: NodeJS.ErrnoException | null | undefined) => {
      if (error) reject(new NatPmpError(CODES[error.code ?? ''] ?? 'ERR_SOCKET'));
    };
    socket.on('error', fail);
    socket.on('message', (reply, from) => {
      // A datagram from elsewhere is passed over and the wait goes on, whereas a reply of the
      // wrong length from the gateway ends the question.
      if (from.address !== gateway || from.port !== port) return;
      if (reply.length === replyBytes) resolve(reply);
      else reject(new NatPmpError('ERR_RESPONSE'));
    });
    // Binding to the source address fails when this computer does not have it, which becomes
    // `ERR_SOURCE_UNAVAILABLE`. Port 0 lets the system choose a free one.
    socket.bind({ address: source, port: 0, exclusive: true }, () => {
      // a connected socket learns when no program listens there
      socket.connect(port, gateway, (error?: Error) => {
        if (error) fail(error);
        else socket.send(request, fail);
      });
    });
  });
}
