import type { createMlsBox } from '../../../testing/mls-box.ts';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { DeliveryClient } from '../rooms/types.ts';

const ok = <T>(value: T) => ({ state: 'ok', value, serverTime: null }) as const;

/** A home server without the way there. */
export const createMemoryDelivery = (box: ReturnType<typeof createMlsBox>): DeliveryClient => ({
  box: box.homeBox,
  isCurrent: () => true,
  invalidate() {},
  settled: async () => {},
  capabilities: async () => ok({ installation: box.installation }),
  async deposit(mailbox, envelope) {
    const answer = box.deposit(mailbox, envelope);
    if (answer.state === 'ok') return ok(answer.value);
    return { state: 'refused', status: 507, code: answer.code, serverTime: null };
  },
  depositSlot: async (slot, attempt, envelope) => ok(box.depositSlot(slot, attempt, envelope).value),
  async slotStatus(slot, attempt) {
    const { value } = box.slotStatus(slot, attempt);
    return ok(value.state === 'empty' ? value : { ...value, receipt: toHex(sha256(value.envelope)) });
  },
  fetch: async (mailboxes, after) => ok(box.fetch(mailboxes, after).value),
  async ack(records) {
    for (const { mailbox, receipt } of records) box.ack(mailbox, receipt);
    return ok({ deleted: true, acked: records.length });
  },
});
