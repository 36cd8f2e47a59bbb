// npm run box: a box at home, at the relay that `npm start` runs. It keeps what it is given until it ends.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { nsecEncode } from 'nostr-tools/nip19';
import { newSecretKey } from '../lib/crypto/nostr-keys.ts';
import { startBox } from './box.ts';
import { keptCertificate } from './tls.ts';

const STATUS_MS = 60 * 60_000;

const folder = join(import.meta.dirname, '../.local');
const [relay] = JSON.parse(readFileSync(join(folder, 'services.json'), 'utf8')).relays;
const keeperSk = newSecretKey();
const box = await startBox(relay, { keeperSk }, keptCertificate(join(folder, 'certificate')));
setInterval(() => void box.sayStatus(), STATUS_MS);

console.log(`Sign in with this key, which was made for the box alone:\n${nsecEncode(keeperSk)}\n`);
console.log(`Then add this contact card in People, and choose "Check box status":\n${box.contactCard()}`);
