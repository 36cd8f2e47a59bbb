import type { Owner } from '../../../../lib/flow/attempt.ts';
import type { GrantLedger, OpenGrantLedger } from '../../../../lib/mls/revocation/grant-ledger.ts';
import { createOperationForeground, type Operation } from './foreground.ts';

/**
 * "blocked": an older program is open in this browser, and has to be closed first. "refused": the grants could not be read or protected,
 * and nothing was begun. "interrupted": the keeper has turned to something else.
 */
type GrantResult<T> =
  | { readonly state: 'active'; readonly value: T }
  | { readonly state: 'refused'; readonly reason: unknown }
  | { readonly state: 'busy' | 'blocked' | 'interrupted' };

/** Lets a keeper do one thing at a time with grants, and only when no older program can write over them. A window has one. */
export interface GrantForeground {
  run<T>(owner: Owner, work: (operation: Operation, ledger: GrantLedger) => Promise<T>): Promise<GrantResult<T>>;
}

export function createGrantForeground(openLedger: OpenGrantLedger): GrantForeground {
  const { run } = createOperationForeground();
  return {
    async run<T>(owner: Owner, work: (operation: Operation, ledger: GrantLedger) => Promise<T>) {
      const result = await run<GrantResult<T>>(owner, async (operation) => {
        const opened = await openLedger(operation).catch((reason: unknown) => ({ state: 'refused' as const, reason }));
        if (opened === 'blocked') return { state: opened };
        return 'state' in opened ? opened : { state: 'active', value: await work(operation, opened) };
      });
      return result.state === 'done' ? result.value : result;
    },
  };
}
