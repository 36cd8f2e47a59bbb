import { isRecord } from '../../../../lib/check.ts';
import { readRecord, writeRecord } from '../../records/records.ts';
import type { PersonStore } from '../../records/stores.ts';

/** How loud somebody is on this device: 0 is silent, 1 as they are sent. */
export type PersonVolumes = {
  of(participant: string): number;
  set(participant: string, level: number): void;
  /** To be called when the person has found the right one. */
  save(participant: string): void;
};

/** Beyond that, a voice is only distorted. */
export const LOUDEST = 2;

const VOLUME = 'quendle.volume.v1.';

/** `changed` is told of each step, so that it is heard at once. */
export function createPersonVolumes(store: PersonStore, changed: () => void): PersonVolumes {
  const levels = new Map<string, number>();

  function of(participant: string): number {
    const level = levels.get(participant) ?? readRecord(store, VOLUME + participant, readLevel) ?? 1;
    levels.set(participant, level);
    return level;
  }

  return {
    of,
    set(participant, level) {
      levels.set(participant, level);
      changed();
    },
    save(participant) {
      const level = of(participant);
      if (level === 1) store.remove(VOLUME + participant);
      else writeRecord(store, VOLUME + participant, { level });
    },
  };
}

function readLevel(value: unknown): number | null {
  const level = isRecord(value) ? value.level : null;
  return typeof level === 'number' && level >= 0 && level <= LOUDEST ? level : null;
}
