/**
 * Turns a failure code into an error whose fixed message comes from one table. The type of the
 * codes is derived from the keys of that table, so a new code needs its message here before any
 * caller can throw it.
 */
const MESSAGES = {
  ERR_CONFIG: 'Invalid NAT-PMP diagnostic configuration.',
  ERR_BUSY: 'A NAT-PMP diagnostic request is already running.',
  ERR_ABORTED: 'NAT-PMP diagnostic aborted.',
  ERR_TIMEOUT: 'NAT-PMP diagnostic timed out.',
  ERR_CONNECTION_REFUSED: 'NAT-PMP diagnostic connection refused.',
  ERR_SOURCE_UNAVAILABLE: 'NAT-PMP diagnostic source address unavailable.',
  ERR_ROUTE_UNAVAILABLE: 'NAT-PMP diagnostic route unavailable.',
  ERR_SOCKET: 'NAT-PMP diagnostic socket failed.',
  ERR_RESPONSE: 'Invalid NAT-PMP diagnostic response.',
  ERR_GATEWAY: 'NAT-PMP gateway refused the diagnostic request.',
} as const;

export type NatPmpErrorCode = keyof typeof MESSAGES;

/** The report of the diagnostic names the code. */
export class NatPmpError extends Error {
  readonly code: NatPmpErrorCode;
  /** The gateway's own number for the reason why it refused. */
  readonly resultCode: number | undefined;

  constructor(code: NatPmpErrorCode, resultCode?: number) {
    super(MESSAGES[code]);
    this.name = 'NatPmpError';
    this.code = code;
    // Stays undefined unless the thrower passes a number, as refuseFailure in packets.ts does with
    // ERR_GATEWAY.
    this.resultCode = resultCode;
  }
}
