import { sealUnder } from '../sealed-texts.ts';
import type { KeyStorage } from '../shell.ts';
import { connectSessionBus } from './bus.ts';
import { readProgramKey } from './secret-service.ts';

/** The key lies in the person's keyring. */
export const createKeyStorage = (connect = connectSessionBus): KeyStorage =>
  sealUnder(async () => {
    const bus = await connect();
    if (!bus) throw new Error('There is no storage for secrets');
    try {
      return await readProgramKey(bus);
    } finally {
      bus.close();
    }
  });
