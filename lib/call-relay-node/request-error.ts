const NO_CONNECTION = 'Wirrel couldn’t connect. Check the pairing in Settings › Calls and try again.';

/** What a node said no to, as an HTTP status; 0 when it said nothing that counts. */
export class WirrelRequestError extends Error {
  override readonly name = 'WirrelRequestError';
  readonly status: number;

  constructor(status: number, message = NO_CONNECTION) {
    super(message);
    this.status = status;
  }
}

/** 0 for any other failure. */
export const statusOf = (error: unknown): number => (error instanceof WirrelRequestError ? error.status : 0);
