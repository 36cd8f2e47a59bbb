import { deriveClientId, devicePrefix, ID_BUDGET } from '../encoding/client-ids.ts';

/** What is known of the client ids in a document that another member has made. Devices are named by the beginnings of their keys. */
export type ClientsToJudge = {
  readonly clients: readonly number[];
  /** Ids that records name, and those that are known to count. */
  readonly listed: ReadonlySet<number>;
  /** The ids under which this device has received edits, with the epochs of those. */
  readonly known: ReadonlyMap<number, { readonly prefix: string; readonly posted: readonly number[] }>;
  /** The device to which an id belongs from which no edit has come. */
  readonly derived: ReadonlyMap<number, string>;
  /** The beginning of this device's key. */
  readonly ownPrefix: string;
  /** The epoch that begins with the document, and the devices that went on into it. */
  readonly target: number;
  readonly keep: readonly string[];
  /** The first epoch of which this device has seen no records. */
  readonly gapFloor?: number | undefined;
  readonly voided?: ReadonlySet<number>;
};

/**
 * Judges the ids in the document. `contrary` ones belong to devices that did not go on, and no record says how far they count. The owners
 * of the `unproven` ones are unknown.
 */
export function classifyUnlistedClients(judged: ClientsToJudge): {
  readonly contrary: readonly number[];
  readonly unproven: readonly number[];
} {
  const { clients, listed, known, derived, ownPrefix, target, keep, gapFloor = 0, voided } = judged;
  const contrary: number[] = [];
  const unproven: number[] = [];
  for (const client of clients.toSorted((a, b) => a - b)) {
    const { prefix, posted = [] } = known.get(client) ?? {};
    const prefixes = [prefix, derived.get(client)].filter((each) => each !== undefined);
    const isHeard = gapFloor === 0 || posted.some((epoch) => epoch >= gapFloor);
    if (listed.has(client) || prefixes.includes(ownPrefix) || !isHeard) continue;
    // a device that has written since is judged by what it wrote there
    if (posted.some((epoch) => epoch >= target)) continue;
    if (prefixes.some((each) => !keep.includes(each))) contrary.push(client);
    else if (prefixes.length === 0 || voided?.has(client)) unproven.push(client);
  }
  return { contrary, unproven };
}

/** The device of each client id that can be in use in an epoch. A device takes a new counter whenever its document is built anew. */
export function derivedClientOwners(
  boardId: string,
  devices: readonly string[],
  epoch: number,
): ReadonlyMap<number, string> {
  const counters = Array.from({ length: ID_BUDGET * (epoch + 2) + 1 }, (_, k) => k);
  return new Map(
    devices.flatMap((device) =>
      counters.map((k) => [deriveClientId(boardId, device, k), devicePrefix(device)] as const),
    ),
  );
}
