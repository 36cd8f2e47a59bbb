import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { watchLine } from './line-watch.ts';

test.each(['while it opens', 'after it stood'])(
  'a connection that stays down is given up, however often another path is tried: %s',
  async (when) => {
    const clock = createFakeClock();
    const connection = Object.assign(new EventTarget(), { connectionState: 'new' });
    const become = (state: string) => {
      connection.connectionState = state;
      connection.dispatchEvent(new Event('connectionstatechange'));
    };
    let failures = 0;
    const line = watchLine({
      connection: connection as unknown as RTCPeerConnection,
      clock,
      openingMs: 20_000,
      findNewWay() {},
      onConnected() {},
      onFailed: () => failures++,
    });
    if (when === 'after it stood') {
      become('connected');
      become('failed');
    }
    for (let look = 0; look < 6; look++) {
      await clock.pass(4000);
      line.restart();
    }
    expect(failures).toBeGreaterThan(0);
  },
);
