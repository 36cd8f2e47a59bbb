import { isRecord } from '../../check.ts';
import { entriesOf, isSharedMap, type SharedMap } from '../document/shared-map.ts';
import { devicePrefix } from '../encoding/client-ids.ts';
import type { BoardSession } from '../ports.ts';

/** The people who wrote entries of a card's history in another name, by the ids of the entries. */
export type FalseNames = ReadonlyMap<string, string>;

/**
 * Finds the comments and history lines of a card that name another author than the person whose device wrote them: the client id of the
 * words tells the device. A device of which nothing is known yet proves nothing. `person` uses this device.
 */
export const findFalseNames = (session: BoardSession, person: string, cardId: string): Promise<FalseNames> =>
  session.turn(
    ['clients', 'registry'],
    async ({ rows, doc }) => {
      const clients = await rows.all('clients');
      const prefixes = new Map(clients.map((client) => [client.clientId, client.devicePrefix]));
      const devices = [{ participant: person, device: session.device }, ...(await rows.all('registry'))];
      const writersOf = (clientId: number | undefined): readonly string[] => {
        const prefix = clientId === undefined ? undefined : prefixes.get(clientId);
        return devices.flatMap(({ participant, device }) => (devicePrefix(device) === prefix ? [participant] : []));
      };
      const card = doc.getMap('records').get(cardId);
      const found = new Map<string, string>();
      for (const { id, author, clientId } of isSharedMap(card) ? signedEntries(card) : []) {
        const writers = writersOf(clientId);
        if (writers[0] && !writers.some((writer) => writer === author)) found.set(id, writers[0]);
      }
      return found;
    },
    { mayHaveEnded: true },
  );

type SignedEntry = { readonly id: string; readonly author: unknown; readonly clientId: number | undefined };

function signedEntries(card: SharedMap): readonly SignedEntry[] {
  const comments = entriesOf(card.get('comments')).map(([id, comment]) => ({
    id,
    author: comment.get('authorPubkey'),
    clientId: writerOf(comment, 'text'),
  }));
  const activity = card.get('activity');
  if (!isSharedMap(activity)) return comments;
  const lines = Array.from(activity.entries(), ([id, line]) => ({
    id,
    author: isRecord(line) ? line.authorPubkey : null,
    clientId: writerOf(activity, id),
  }));
  return [...comments, ...lines.filter(({ author }) => author !== null)];
}

/** The client id under which the present value was written. */
const writerOf = (map: SharedMap, key: string) => map._map.get(key)?.id.client;
