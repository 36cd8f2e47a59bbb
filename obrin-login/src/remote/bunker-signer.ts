import { isHexKey } from '../../../lib/check.ts';
import { pause } from '../../../lib/flow/clock.ts';
import { inTime, untilAborted } from '../../../lib/flow/until-aborted.ts';
import type { Signer } from '../signer.ts';
import { Nip46Client } from './nip46-client.ts';
import { pairByLink } from './nostrconnect-pairing.ts';
import { INTRODUCTION_MS, remoteSigner } from './remote-signer.ts';
import type { NostrConnectStatus, RemoteSignerOptions } from './remote-types.ts';
import { buildBunkerUriFromNostrConnectUri, parseBunkerLink, type SignerPointer } from './signer-links.ts';
import { switchRelays } from './switch-relays.ts';

/** A signer that knows this program answers by itself, and at once. */
const SECOND_QUESTION_MS = 1_000;
/** Not every signer says where it wants to be reached. */
const SWITCH_MS = 1_000;

/** Connects the remote signer that a `bunker:` link names, for the first time. */
export async function createBunkerSigner(text: string, options: RemoteSignerOptions): Promise<Signer> {
  const signer = readPointer(text);
  return open(text.trim(), signer, options, async (client) => {
    await connect(client, signer, options, INTRODUCTION_MS);
    return askPublicKey(client);
  });
}

/** Waits for the signer that reads our own `nostrconnect:` link. Its answer to the link stands for `connect`. */
export async function createBunkerSignerFromNostrConnect(text: string, options: RemoteSignerOptions): Promise<Signer> {
  const signer = await pairByLink(text, options);
  // The person has approved. That the relays are dialled once more is nothing to them.
  const onStatus = (status: NostrConnectStatus) => status.type.startsWith('relay-') || options.onStatus?.(status);
  const link = buildBunkerUriFromNostrConnectUri(text, signer.pubkey);
  return open(link, signer, { ...options, onStatus }, askPublicKey);
}

/**
 * Finds a signer again that knows this program. Most take the secret of a link only once and ignore the next `connect`, some
 * want it before they say anything: so both questions are asked, and one answer is enough.
 */
export async function reconnectBunkerSigner(text: string, options: RemoteSignerOptions): Promise<Signer> {
  const signer = readPointer(text);
  return open(text.trim(), signer, options, async (client) => {
    let pubkey: string | null = null;
    const ask = async () => {
      pubkey ??= await askPublicKey(client);
      return pubkey;
    };
    const first = ask();
    const second = connect(client, signer, options).then(async () => {
      await Promise.race([first.catch(() => {}), pause(options.relays.clock, SECOND_QUESTION_MS)]);
      return ask();
    });
    try {
      return await Promise.any([first, second]);
    } catch (error) {
      throw (error as AggregateError).errors[0];
    }
  });
}

async function open(
  link: string,
  signer: SignerPointer,
  options: RemoteSignerOptions,
  introduce: (client: Nip46Client) => Promise<string>,
): Promise<Signer> {
  const { clientSecretKey, timeoutMs, signal } = options;
  const { clock } = options.relays;
  const client = new Nip46Client(signer, options);
  try {
    const ask = () => introduce(client);
    const pubkey = await (timeoutMs
      ? inTime(clock, timeoutMs, 'bunker-connect-timeout', ask, signal)
      : untilAborted(ask, signal));
    // A later answer still moves the connection.
    await untilAborted(() => Promise.race([switchRelays(client), pause(clock, SWITCH_MS)]), signal);
    return remoteSigner({ client, pubkey, link, clientSecretKey });
  } catch (error) {
    client.close();
    throw error;
  }
}

function readPointer(text: string): SignerPointer {
  if (!text.trim()) throw new Error('empty-bunker-uri');
  const signer = parseBunkerLink(text);
  if (!signer) throw new Error('invalid-bunker-uri');
  return signer;
}

/** Introduces this program. What the signer answers says nothing, as long as it is no refusal. */
async function connect(
  client: Nip46Client,
  { pubkey, secret = '' }: SignerPointer,
  { appName, appUrl }: RemoteSignerOptions,
  timeoutMs?: number,
): Promise<void> {
  const app = { ...(appName && { name: appName }), ...(appUrl && { url: appUrl }) };
  const introduction = appName || appUrl ? ['', JSON.stringify(app)] : [];
  await client.request('connect', [pubkey, secret, ...introduction], { timeoutMs });
}

/** Of the person, for whom the signer may use a key of its own. */
async function askPublicKey(client: Nip46Client): Promise<string> {
  const pubkey = (await client.request('get_public_key', [])).trim().toLowerCase();
  if (!isHexKey(pubkey)) throw new Error('invalid-pubkey-from-bunker');
  return pubkey;
}
