import type { Sheet } from '../../../lib/ui/sheet.ts';
import type { AccountNetwork } from '../account/network/account-network.ts';

type Surroundings = { readonly window: Window; readonly network: Pick<AccountNetwork, 'listen'> };

/**
 * Closes a dialog about private groups when something changes on which its answers rest: the account's network, or that the person
 * looks at this page. Gives what closes it.
 */
export function closeOnChange(sheet: Sheet, { window: { document }, network }: Surroundings): () => void {
  const close = () => sheet.close();
  document.addEventListener('visibilitychange', () => document.hidden && close(), { signal: sheet.signal });
  sheet.onClose(network.listen(close));
  return close;
}
