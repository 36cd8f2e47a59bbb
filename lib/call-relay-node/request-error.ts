const NO_CONNECTION = 'Wirrel couldn’t connect. Check the pairing in Settings › Calls and try again.';

/** A node refused a request, with an HTTP status. The status is 0 when there was no valid answer. */
export class WirrelRequestError extends Error {
  override readonly name = 'WirrelRequestError';
  readonly status: number;

  constructor(status: number, message = NO_CONNECTION) {
    super(message);
    this.status = status;
  }
}

/** The HTTP status of a node's refusal, or 0 for any other failure. */
export const statusOf = (error: unknown): number => (error instanceof WirrelRequestError ? error.status : 0);
