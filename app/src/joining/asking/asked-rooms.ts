import { isFiniteNumber, isRecord } from '../../../../lib/check.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { createTimer } from '../../../../lib/flow/timer.ts';
import { readRecord, unlessSealed, writeRecord } from '../../records/records.ts';
import type { PersonStore } from '../../records/stores.ts';

/** A room at whose door the person waits. */
export type AskedRoom = {
  readonly link: string;
  readonly askedAt: Seconds;
  /** The time after which no answer comes any more. */
  readonly until: Seconds;
};

/** The rooms that the person has asked to be let into, also before the program was started anew. */
export type AskedRooms = {
  readonly all: readonly AskedRoom[];
  /** The request lasts for so many seconds. */
  keep(link: string, seconds: number): void;
  drop(link: string): void;
  /** The listener is also told when a request has come to its end. */
  onChange(listener: () => void): () => void;
};

const ASKED = 'quendle.asked-rooms.v1';

type AskedRoomsNeeds = {
  readonly records: PersonStore;
  readonly clock: Clock;
  readonly life: Pick<Life, 'onClose'>;
};

export function createAskedRooms({ records, clock, life }: AskedRoomsNeeds): AskedRooms {
  const changes = createListeners('rooms that were asked for');
  const ending = createTimer(clock, () => change(all));
  life.onClose(ending.stop);
  let all = unlessSealed(() => readRecord(records, ASKED, readAsked), null) ?? [];

  /** A clock that was set back gives no request a longer time. */
  const isWaitedFor = ({ askedAt, until }: AskedRoom) => {
    const now = nowSeconds(clock);
    return askedAt <= now && now < until;
  };

  function change(next: readonly AskedRoom[]): void {
    all = next.filter(isWaitedFor);
    try {
      if (all.length > 0) writeRecord(records, ASKED, all);
      else records.remove(ASKED);
    } catch (error) {
      console.warn('A room that was asked for could not be kept:', error);
    }
    endInTime();
    changes.tell();
  }

  function endInTime(): void {
    ending.stop();
    if (all.length > 0) ending.set((Math.min(...all.map(({ until }) => until)) - nowSeconds(clock)) * 1000);
  }

  const others = (link: string) => all.filter((each) => each.link !== link);

  if (all.length > 0) change(all);
  return {
    get all() {
      return all;
    },
    keep(link, seconds) {
      const askedAt = nowSeconds(clock);
      change([...others(link), { link, askedAt, until: askedAt + seconds }]);
    },
    drop(link) {
      if (all.some((each) => each.link === link)) change(others(link));
    },
    onChange: changes.add,
  };
}

const readAsked = (value: unknown): readonly AskedRoom[] | null =>
  Array.isArray(value) ? value.flatMap((each) => readRoom(each) ?? []) : null;

function readRoom(value: unknown): AskedRoom | null {
  if (!isRecord(value)) return null;
  const { link, askedAt, until } = value;
  return typeof link === 'string' && isFiniteNumber(askedAt) && isFiniteNumber(until) ? { link, askedAt, until } : null;
}
