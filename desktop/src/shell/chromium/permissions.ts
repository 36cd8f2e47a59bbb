import type { Protocol } from 'devtools-protocol';
import type { MainRules } from '../shell.ts';
import type { Connection } from './connection.ts';
import type { Page } from './page.ts';

type Permission = Protocol.Browser.PermissionType;

const LOCAL_NETWORK: readonly Permission[] = ['localNetwork', 'loopbackNetwork', 'localNetworkAccess'];
/** The engine's words for a blocked socket and a blocked request. */
const BLOCKED = /ERR_BLOCKED_BY_LOCAL_NETWORK_ACCESS_CHECKS|to access the `(?:local|loopback)` address space/;

export type PermissionNeeds = {
  readonly connection: Connection;
  readonly origin: string;
  readonly rules: Pick<MainRules, 'permissions' | 'localNetwork'>;
  /** True where connections to this computer need no question. */
  readonly localNetwork: boolean;
};

/** The permissions of the program's own origin. The engine denies it all the rest without a question. */
export function createPermissions({ connection, origin, rules, localNetwork }: PermissionNeeds) {
  let asking: Promise<void> | undefined;
  let isAllowed = false;

  const grant = (withNetwork: boolean) =>
    connection.browser.send('Browser.grantPermissions', {
      origin,
      permissions: [...new Set([...(rules.permissions as Permission[]), ...(withNetwork ? LOCAL_NETWORK : [])])],
    });

  async function ask(): Promise<void> {
    if (!(await rules.localNetwork())) return;
    await grant(true);
    isAllowed = true;
  }

  return {
    start: () => grant(localNetwork),
    /** A blocked connection shows in the log only. The page dials again, and then it works. */
    watch: ({ session }: Page) =>
      session.on('Log.entryAdded', ({ entry }) => {
        // a busy engine tells of some only after the answer
        if (isAllowed || !BLOCKED.test(entry.text)) return;
        // the page dials several relays at a time: all that are blocked while the question is open share its answer
        if (!asking) asking = ask().finally(() => (asking = undefined));
      }),
  };
}
