import { expect } from 'vitest';
import { COPY_DATABASE } from '../lib/storage/copy-database.ts';
import type { Program } from './program.ts';

/** Whether the last change of a record lies in the second copy. */
const HAS_COPY = `new Promise((resolve, reject) => {
  const opening = indexedDB.open('${COPY_DATABASE}');
  opening.onerror = reject;
  opening.onsuccess = () => {
    const reading = opening.result.transaction('copies').objectStore('copies').getAll();
    reading.onerror = reject;
    reading.onsuccess = () => {
      opening.result.close();
      const last = Number(localStorage['quendle-copy.last-number']);
      resolve(reading.result.some(({ number }) => number >= last));
    };
  };
})`;

/** Waits until what this device keeps also stands where it survives an engine that is killed or has no space left. */
export const isCopied = ({ evaluate }: Pick<Program, 'evaluate'>) =>
  expect.poll(() => evaluate<boolean>(HAS_COPY)).toBe(true);
