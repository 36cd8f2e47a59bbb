/** How the sentences about a board name it, its relays and its people. */

export const boardName = (name: string): string => name.trim() || 'this board';

export const atStart = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

export const hostOf = (address: string): string => (URL.canParse(address) ? new URL(address).host : address);

/** The hosts of the addresses, such as "a.example, b.example and c.example". */
export function hostList(addresses: readonly string[]): string {
  const hosts = addresses.map(hostOf);
  return [hosts.slice(0, -1).join(', '), ...hosts.slice(-1)].filter(Boolean).join(' and ');
}
