import { type ControlOperation, encodeControlMessage } from '../../../../lib/chat/control-message.ts';
import { CONTROL_CHANNEL } from '../../../../lib/chat/logo-image.ts';
import type { SignedOperation } from '../../../../lib/chat/signed-statements.ts';
import { REPEAT_AFTER_SECONDS } from '../../../../lib/chat/watch-room-changes.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { sayWithKey } from '../../conversation/send/say-with-key.ts';
import type { OpenRoom } from '../../open/open-room.ts';

/** Tells all programs in the room. Rejects with the sentence to show. */
export type SayToRoom = (operation: ControlOperation) => Promise<void>;

export const createSayToRoom =
  ({ session }: OpenRoom): SayToRoom =>
  (operation) =>
    sayWithKey(session, () => session.channel(CONTROL_CHANNEL).send(encodeControlMessage(operation)));

const LOOK_AFTER_MS = 30_000;

/**
 * Relays forget, and a member who joins under a new key reads nothing of what was said before it. So members say again what the
 * room's authority has signed, each after a different wait: once one device has said it, the others stay silent.
 */
export function repeatSigned(room: OpenRoom, sayToRoom: SayToRoom, facts: () => readonly SignedOperation[]): void {
  const { clock, random } = room.page;
  const log = room.session.channel(CONTROL_CHANNEL);

  async function repeat(): Promise<void> {
    const since = nowSeconds(clock) - REPEAT_AFTER_SECONDS;
    const heard = log.messages().filter(({ stream, sentAt }) => stream === log.stream && sentAt >= since);
    for (const fact of facts()) {
      if (!heard.some(({ text }) => text.includes(fact.sig))) await sayToRoom(fact);
    }
  }

  const repeatOrWait = () =>
    void repeat().catch((error) =>
      console.info('What holds in the room was not said again, and will be later:', error),
    );
  void log.firstAnswer.then(() => room.onClose(clock.later(repeatOrWait, LOOK_AFTER_MS * (1 + random()))));
}
