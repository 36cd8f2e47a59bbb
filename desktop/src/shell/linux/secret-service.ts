import { createCipheriv, createDecipheriv, getDiffieHellman, hkdfSync, randomBytes } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { type Bus, DAEMON, type Remote } from './bus.ts';

/** The program's one entry in the person's keyring. */
const ATTRIBUTES = { application: 'invalid.quendle.quendle', purpose: 'sealing-key' };
const LABEL = 'Quendle';
const KEY_BYTES = 32;

/** A name on the bus, which one connection at a time can have. */
const TURN = 'invalid.quendle.keyring';
const DO_NOT_QUEUE = 4;
const TAKEN = 3;

const NAME = 'org.freedesktop.secrets';
const ROOT = '/org/freedesktop/secrets';
const NOTHING = '/';
const SESSION_FORM = 'dh-ietf1024-sha256-aes128-cbc-pkcs7';

/** How a secret travels: session, initialisation vector, encrypted value, kind of content. */
type Secret = readonly [session: string, vector: Uint8Array, value: Uint8Array, type: string];
type Session = { readonly path: string; readonly key: Uint8Array };

const at = (path: string, part: 'Service' | 'Collection' | 'Prompt'): Remote => ({
  name: NAME,
  path,
  interface: `org.freedesktop.Secret.${part}`,
});
const SERVICE = at(ROOT, 'Service');

/** Reads the program's key from the person's keyring, which may ask the person; the first time it makes one. */
export async function readProgramKey(bus: Bus): Promise<Uint8Array> {
  await takeTurn(bus);
  const session = await openSession(bus);
  const [open, locked] = (await bus.call(SERVICE, 'SearchItems', 'a{ss}', ATTRIBUTES)) as [string[], string[]];
  const item = open[0] ?? locked[0] ?? (await createItem(bus, session));
  await unlock(bus, item);
  const [secrets] = await bus.call(SERVICE, 'GetSecrets', 'aoo', [item], session.path);
  const secret = (secrets as Record<string, Secret>)[item];
  if (!secret) throw new Error('The keyring did not give the key');
  const key = Buffer.from(decrypt(session, secret).toString(), 'hex');
  if (key.length !== KEY_BYTES) throw new Error('The key in the keyring is damaged');
  return key;
}

/** Two programs that look at the same time would each find no key and make one. The turn ends with the connection. */
async function takeTurn(bus: Bus): Promise<void> {
  const ask = () => bus.call(DAEMON, 'RequestName', 'su', TURN, DO_NOT_QUEUE);
  while ((await ask())[0] === TAKEN) await pause(50);
}

/** Agrees on a key, so that no secret crosses the bus in the clear. */
async function openSession(bus: Bus): Promise<Session> {
  const ours = getDiffieHellman('modp2');
  const [theirs, path] = (await bus.call(
    SERVICE,
    'OpenSession',
    'sv',
    SESSION_FORM,
    bus.variant('ay', ours.generateKeys()),
  )) as [{ value: Uint8Array }, string];
  const shared = ours.computeSecret(theirs.value);
  return { path, key: new Uint8Array(hkdfSync('sha256', shared, '', '', 16)) };
}

async function createItem(bus: Bus, session: Session): Promise<string> {
  const [found] = (await bus.call(SERVICE, 'ReadAlias', 's', 'default')) as [string];
  const collection = found === NOTHING ? await createCollection(bus) : found;
  await unlock(bus, collection);
  const name = 'org.freedesktop.Secret.Item';
  const properties = {
    [`${name}.Label`]: bus.variant('s', LABEL),
    [`${name}.Attributes`]: bus.variant('a{ss}', ATTRIBUTES),
  };
  const secret = encrypt(session, randomBytes(KEY_BYTES).toString('hex'));
  const remote = at(collection, 'Collection');
  const [item, prompt] = await bus.call(remote, 'CreateItem', 'a{sv}(oayays)b', properties, secret, false);
  return item === NOTHING ? answer(bus, prompt) : (item as string);
}

/** A person who never kept a secret has no keyring yet. */
async function createCollection(bus: Bus): Promise<string> {
  const properties = { 'org.freedesktop.Secret.Collection.Label': bus.variant('s', 'Default keyring') };
  const [made, prompt] = await bus.call(SERVICE, 'CreateCollection', 'a{sv}s', properties, 'default');
  return made === NOTHING ? answer(bus, prompt) : (made as string);
}

async function unlock(bus: Bus, path: string): Promise<void> {
  const [, prompt] = await bus.call(SERVICE, 'Unlock', 'ao', [path]);
  if (prompt !== NOTHING) await answer(bus, prompt);
}

/** Lets the keyring ask the person. Resolves to what the question was about, and rejects when it was dismissed. */
function answer(bus: Bus, prompt: unknown): Promise<string> {
  const remote = at(prompt as string, 'Prompt');
  return new Promise((resolve, reject) => {
    const completed = (dismissed: unknown, result: unknown) => {
      if (dismissed) reject(new Error('The keyring stays locked'));
      else resolve((result as { value: string }).value);
    };
    const ask = async () => {
      await bus.listen(remote, 'Completed', completed);
      await bus.call(remote, 'Prompt', 's', '');
    };
    ask().catch(reject);
  });
}

function encrypt({ path, key }: Session, text: string): Secret {
  const vector = randomBytes(16);
  const cipher = createCipheriv('aes-128-cbc', key, vector);
  return [path, vector, Buffer.concat([cipher.update(text), cipher.final()]), 'text/plain'];
}

function decrypt({ key }: Session, [, vector, value]: Secret): Buffer {
  const decipher = createDecipheriv('aes-128-cbc', key, vector);
  return Buffer.concat([decipher.update(value), decipher.final()]);
}
