import { utf8, wipe } from '../../crypto/bytes.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { signEvent } from '../../nostr/event.ts';
import type { BoardKind, PartedType } from '../encoding/kinds.ts';
import { type BoardStream, boardScope } from '../encoding/scope.ts';
import { boardSignerKey, verifyBoardSender } from '../keys/signing-keys.ts';
import type { BoardActivity } from '../session/activity.ts';
import type { SignedPart } from '../store/sent-rows.ts';
import { boardEventTemplate, sealBoardEnvelope } from '../wire/seal.ts';

/** A signed event as this device keeps it until it has arrived. */
export type UnsentPart = Pick<SignedPart, 'eventId' | 'bytes' | 'createdAt'>;

export type PartsSigner = {
  readonly activity: Pick<BoardActivity, 'boardId' | 'device' | 'epochKeys' | 'credential' | 'certificate'>;
  readonly deviceSecretKey: Uint8Array;
  /** Whole seconds. */
  readonly at: number;
};

type Stream = {
  readonly kind: BoardKind;
  readonly scope: BoardStream;
  readonly type: PartedType;
  /** The kind of event, for the log. */
  readonly what: string;
};

/** Signs one event for each payload. */
export function signParts(
  { activity, deviceSecretKey, at }: PartsSigner,
  { kind, scope: stream, type: t, what }: Stream,
  payloads: readonly object[],
): readonly UnsentPart[] {
  const { boardId, device, epochKeys: epoch, credential: cred, certificate: cert } = activity;
  if (!Number.isSafeInteger(at) || at < 0) throw new Error(`Invalid ${what} signing time`);
  const scope = boardScope(epoch, boardId, stream);
  const subKey = boardSignerKey({ boardId, epoch, deviceSecretKey });
  try {
    const sender = cert && verifyBoardSender(cred, cert, { boardId, epoch, eventPubkey: publicKeyOf(subKey), at });
    if (!cert || !sender?.ok || sender.device !== device) throw new Error(`Invalid ${what} signer credentials`);
    return payloads.map((payload) => {
      const envelope = { v: 1, t, b: boardId, e: epoch.epoch, at } as const;
      const content = sealBoardEnvelope(envelope, payload, { cred, cert }, scope.key);
      const event = signEvent(boardEventTemplate(kind, scope.id, at, content), subKey);
      return { eventId: event.id, bytes: utf8(JSON.stringify(event)), createdAt: at };
    });
  } finally {
    wipe(subKey);
    wipe(scope.key);
  }
}
