/** A value that a row can hold. Anything else, such as a `Map`, is refused when it is written. */
export type Plain =
  string | number | boolean | null | undefined | Uint8Array | readonly Plain[] | { readonly [field: string]: Plain };

/** A clock for each client id, sorted by id. */
export type Clocks = readonly (readonly [client: number, clock: number])[];

export type OfBoard = { readonly boardId: string };

export type OfEpoch = OfBoard & { readonly epoch: number };
