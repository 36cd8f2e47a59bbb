import type { PlosketDatabase } from '../store/open-database.ts';

/** Where the boards page keeps a sign-in of its own. `isCurrent` is false once another window has a newer version of the database. */
export function deviceLoginStorage(database: PlosketDatabase, isCurrent: () => boolean) {
  const idOf = (key: string) => {
    if (!isCurrent()) throw new Error('Plosket was updated; reload before signing in');
    return `identity:obrin-login:${key}`;
  };
  return {
    async get(key: string): Promise<string | null> {
      const id = idOf(key);
      const row = await database.read(['device'], ({ device }) => device.get(id));
      if (row && typeof row.value !== 'string') throw new Error('Invalid stored Obrin session value');
      return (row?.value as string | undefined) ?? null;
    },
    async set(key: string, value: string): Promise<void> {
      const id = idOf(key);
      await database.write(['device'], ({ device }) => device.put({ id, value }));
    },
    async remove(key: string): Promise<void> {
      const id = idOf(key);
      await database.write(['device'], ({ device }) => device.delete(id));
    },
  };
}
