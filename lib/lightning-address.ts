const LONGEST_ADDRESS = 254;
const NAME = /^[\w.-]{1,64}$/;
const LABEL = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/;

/** An address to which sats can be sent, such as `ann@example.org`, in lower case. */
export function normaliseLightningAddress(text: string): string | null {
  const address = text.trim().toLowerCase();
  const [name = '', host = '', ...more] = address.split('@');
  const labels = host.split('.');
  const isHost = labels.length > 1 && labels.every((label) => LABEL.test(label)) && !/^\d+$/.test(labels.at(-1) ?? '');
  return address.length <= LONGEST_ADDRESS && more.length === 0 && NAME.test(name) && isHost ? address : null;
}

/** Where the server of an address tells how it takes payments (LUD-16). */
export function payEndpointOf(text: string): string | null {
  const [name, host] = normaliseLightningAddress(text)?.split('@') ?? [];
  return name && host ? `https://${host}/.well-known/lnurlp/${encodeURIComponent(name)}` : null;
}
