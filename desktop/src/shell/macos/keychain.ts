import { randomBytes } from 'node:crypto';
import { askProgram } from '../ask-program.ts';
import { KEY_BYTES, sealUnder } from '../sealed-texts.ts';
import type { KeyStorage } from '../shell.ts';

const SECURITY = '/usr/bin/security';
/** The program's one entry in the person's keychain. */
const ENTRY = ['-s', 'invalid.quendle.quendle', '-a', 'sealing-key'];
/** The exit code when there is no such entry. After any other failure there may be one. */
const NOT_FOUND = 44;

/** The key lies in the person's keychain. */
export const createKeychain = (ask = askProgram): KeyStorage => {
  const find = () => ask(SECURITY, ['find-generic-password', ...ENTRY, '-w']);

  return sealUnder(async () => {
    let found = await find();
    if (found.code === NOT_FOUND) {
      const key = randomBytes(KEY_BYTES).toString('hex');
      await ask(SECURITY, ['-i'], `add-generic-password ${ENTRY.join(' ')} -w ${key}\n`);
      found = await find(); // another window may have been faster
    }
    const key = Buffer.from(found.output.trim(), 'hex');
    if (found.code !== 0 || key.length !== KEY_BYTES) throw new Error('The keychain did not give the key');
    return key;
  });
};
