import { isHexKey } from '../../../../lib/check.ts';

const FILE_TYPE = /^\.[A-Za-z0-9]{1,16}$/;
const PRIVATE_SERVER = /^(tvt:\/\/[a-z2-7]{51}[aq]\/)([0-9a-f]{64})$/;

/** The server whose address everybody can work out from the file's hash. Null where a card could not name it. */
export function roomBoardFileServer(address: string, hash: string): string | null {
  if (!isHexKey(hash) || !URL.canParse(address)) return null;
  const { protocol, origin, pathname, search, hash: fragment, username, password } = new URL(address);
  if (protocol !== 'https:' || search || fragment || username || password) return null;
  const type = pathname.startsWith(`/${hash}`) ? pathname.slice(hash.length + 1) : null;
  return type === '' || (type !== null && FILE_TYPE.test(type)) ? `${origin}/` : null;
}

/** The same for a computer that only members of the room reach. */
export const roomBoardPrivateServer = (address: string, hash: string): string | null =>
  PRIVATE_SERVER.exec(address)?.[2] === hash ? address.slice(0, -hash.length) : null;
