import type { RoomPermission } from './permission.ts';

/** The permissions as they are saved. Two lists with the same revision are the same. */
export type SavedRoutes = {
  readonly revision: string;
  readonly permissions: readonly RoomPermission[];
  /** Why they cannot be read. Any room may be among them then. */
  readonly problem?: string;
};

/** The revision of a list that cannot be read. */
export const UNREADABLE = 'unreadable';

/** As long as nobody has saved any. */
export const NO_ROUTES: SavedRoutes = { revision: 'none', permissions: [] };

export const ROUTES_DATABASE = 'quendle-browser-room-consent-v1';

/** Whether anything may be saved. It is there before the first permission, and asking makes none. */
export async function mayHaveRoutes(): Promise<boolean> {
  try {
    return (await indexedDB.databases()).some(({ name }) => name === ROUTES_DATABASE);
  } catch {
    // whoever reads them says what is wrong
    return true;
  }
}
