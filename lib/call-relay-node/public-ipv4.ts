const IPV4 = /^(\d{1,3})\.(\d{1,3})\.(\d{1,3})\.(\d{1,3})$/;

/** Addresses that cannot be reached from outside, each block by how its addresses begin. */
const PRIVATE =
  /^(?:0|10|127|169\.254|192\.168|192\.0\.0|192\.0\.2|198\.1[89]|198\.51\.100|203\.0\.113|172\.(?:1[6-9]|2\d|3[01])|100\.(?:6[4-9]|[7-9]\d|1[01]\d|12[0-7]))\./;

const HIGHEST_UNICAST = 223;

/** Whether the text is an IPv4 address, with each number in its shortest spelling. */
export function isIpv4(text: string): boolean {
  const [, ...parts] = IPV4.exec(text) ?? [];
  return parts.length === 4 && parts.every((part) => Number(part) <= 255 && String(Number(part)) === part);
}

/** Whether devices on other networks may reach this address. */
export const isPublicIpv4 = (text: string): boolean =>
  isIpv4(text) && !PRIVATE.test(text) && Number(text.split('.')[0]) <= HIGHEST_UNICAST;

/** Whether this computer may have this address on its own network. */
export const isOwnIpv4 = (text: string): boolean =>
  isIpv4(text) && !/^(?:0|127|169\.254)\./.test(text) && Number(text.split('.')[0]) <= HIGHEST_UNICAST;
