const LONGEST_ADDRESS = 254;
const NAME = /^[\w.-]{1,64}$/;
const LABEL = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/;

/** The address in lower case, such as `ann@example.org`, if sats can be sent to it. */
export function normaliseLightningAddress(text: string): string | null {
  const address = text.trim().toLowerCase();
  const [name = '', host = '', ...more] = address.split('@');
  const labels = host.split('.');
  const isHost = labels.length > 1 && labels.every((label) => LABEL.test(label)) && !/^\d+$/.test(labels.at(-1) ?? '');
  return address.length <= LONGEST_ADDRESS && more.length === 0 && NAME.test(name) && isHost ? address : null;
}

/** The address at which a server says how it takes payments (LUD-16). */
export function payEndpointOf(text: string): string | null {
  const [name, host] = normaliseLightningAddress(text)?.split('@') ?? [];
  return name && host ? `https://${host}/.well-known/lnurlp/${encodeURIComponent(name)}` : null;
}
