import { expect, test } from 'vitest';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { createMember } from '../wire/wire-fixture.ts';
import { createMovingRelays } from './moving-relays.ts';
import { createNetwork } from './network-fixture.ts';

const [A, B, C] = ['wss://a.example/', 'wss://b.example/', 'wss://c.example/'] as const;

test('listeners hear a board on its new relays, and no longer on the old ones', async () => {
  const { openRelays } = createNetwork();
  const { send } = await createMember(0, 1, 2, 'record');
  const relays = createMovingRelays(openRelays, [A, B]);
  const heard: string[] = [];
  const open = new Set<string>();
  const end = relays.live([{}], {
    event: (_event, relay) => void heard.push(relay),
    line: (relay, isOpen) => void (isOpen ? open.add(relay) : open.delete(relay)),
  });
  relays.moveTo([B, C]);
  expect([...open].sort()).toEqual([B, C]);
  const others = openRelays([A, B, C]);
  for (const [at, relay] of [A, B, C].entries()) {
    await others.publish(relay, send(BOARD_RECORD_KIND, 'r', { rec: {} }, { at: at + 1 }));
  }
  expect(heard).toEqual([B, C]);
  expect(await relays.storedAt(A)([{}], () => {})).toMatchObject({ unavailable: [A] });
  end();
  relays.moveTo([A]);
  await others.publish(A, send(BOARD_RECORD_KIND, 'r', { rec: {} }, { at: 9 }));
  expect(heard).toHaveLength(2);
});
