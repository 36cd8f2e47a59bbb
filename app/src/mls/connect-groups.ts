import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { AccountContext } from '../account/account-context.ts';
import { captureRendezvousProvisioner } from '../account/rendezvous-provisioner.ts';
import type { Page } from '../open/page.ts';
import type { KnownPeople } from '../people/known-people.ts';
import type { WindowGroups } from './window-groups.ts';

/** What the settings offer of private groups. The code for it comes with the first press. */
export type PrivateGroups = {
  openKeys(): Promise<void>;
  open(): Promise<void>;
  /** Has a hardware signer hand out the key with this index. `told` hears how it goes. */
  provisionChild(index: string, told: (text: string) => void): Promise<void>;
};

export function connectPrivateGroups(
  page: Page,
  account: AccountContext,
  known: Pick<KnownPeople, 'nameOf' | 'inRooms'>,
): PrivateGroups {
  const { window, clock, store, lock, lockIfFree, dialogs, network, showStatus } = page;
  let groups: WindowGroups | null = null;

  // whatever takes the extension's place later is never asked
  const capture = () =>
    account.current && captureRendezvousProvisioner(account.current.signer, account.current.pubkey, window);
  account.onChange(capture);
  capture();

  async function load(): Promise<WindowGroups> {
    const [{ createWindowCustody }, { createWindowGroups }] = await Promise.all([
      import('./window-custody.ts'),
      import('./window-groups.ts'),
    ]);
    groups ??= createWindowGroups({
      custody: createWindowCustody({ storage: store, lock, clock }),
      storage: store,
      lock,
      lockIfFree,
      clock,
    });
    return groups;
  }

  const orSayWhyNot = (text: string, work: () => Promise<unknown>) => async () => {
    try {
      await work();
    } catch (error) {
      console.warn('Private groups could not be opened:', error);
      showStatus({ kind: 'problem', text });
    }
  };

  return {
    openKeys: orSayWhyNot('MLS witness settings could not be opened.', async () => {
      const { life, current } = account;
      const [{ custody }, { openMlsSettings }, { requestWayOf }] = await Promise.all([
        load(),
        import('./settings-dialog.tsx'),
        import('./lost-devices/request-way.ts'),
      ]);
      if (!life.current()) return;
      const signer = current?.signer ?? null;
      const now = () => nowSeconds(clock);
      openMlsSettings({ window, dialogs, network, custody, life, signer, requestWay: requestWayOf(page), lock, now });
    }),

    open: orSayWhyNot('Private groups could not be opened.', async () => {
      const { life, current } = account;
      const [groups, { openPrivateGroups }] = await Promise.all([load(), import('./groups-dialog.tsx')]);
      if (!life.current()) return;
      openPrivateGroups({ window, dialogs, network, groups, known, life, signer: current?.signer ?? null });
    }),

    async provisionChild(index, told) {
      const { life, current } = account;
      const [{ custody, children }, { provisionRendezvousChild }, { goesBy }] = await Promise.all([
        load(),
        import('../account/rendezvous-child.ts'),
        import('./saved-groups.ts'),
      ]);
      const asked = createLife();
      try {
        await custody.open(asked, () => {});
        const text = await provisionRendezvousChild(index, {
          signer: current?.signer ?? null,
          vault: children,
          clock,
          isNeeded: (key) =>
            goesBy(custody.coordinator, { persona: current?.pubkey ?? '', current: life.current }, key),
          current: life.current,
          waiting: told,
        });
        if (text !== null) told(text);
      } catch (error) {
        console.warn('Private groups: no key was handed out:', error);
        if (life.current()) told(messageOf(error));
      } finally {
        await asked.close();
      }
    },
  };
}
