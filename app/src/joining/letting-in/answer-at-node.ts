import { CONTROL_CHANNEL } from '../../../../lib/chat/logo-image.ts';
import { wipe } from '../../../../lib/crypto/bytes.ts';
import { every } from '../../../../lib/flow/clock.ts';
import { tagValue } from '../../../../lib/nostr/event.ts';
import { readControl } from '../../../../lib/session/agent/read-control.ts';
import type { BlockList } from '../../../../lib/session/session-options.ts';
import { keepNodeRoom, type NodeDoor, type NodeKeeper } from '../../home-node/keep-node-room.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createSayToRoom } from '../../room/facts/say-to-room.ts';
import { keeperKey } from '../link/keeper-key.ts';
import { CARD_MS, type Guest, type Knocks } from './knocks.ts';

export type AnswerAtNodeNeeds = {
  readonly blocked: Pick<BlockList, 'has'>;
  readonly knocks: Knocks;
  ask(guest: Guest): Promise<boolean>;
};

/** In a room on a home node, its keeper lets people in with leave to use the node. It ends with the room. */
export function answerAtNode(room: OpenRoom, { blocked, knocks, ask }: AnswerAtNodeNeeds): void {
  const { session, access, person, home, say } = room;
  const { clock } = room.page;
  const authoritySk = access && home && keeperKey(person.records, session.participant, access);
  if (!access || !home || !authoritySk) return;
  room.onClose(() => wipe(authoritySk));
  const control = session.channel(CONTROL_CHANNEL);
  const sayToRoom = createSayToRoom(room);
  let keeper: NodeKeeper | null = null;
  /** Grants for devices of which the room has not heard whose they are. */
  const unknown = new Set<Parameters<NodeKeeper['take']>[0]>();

  const door: NodeDoor = {
    ask({ id, name, device, participant, expiresAt }, refuse, warning) {
      // others knock again and again, and these only once
      const goesOn = () => clock.nowMs() + CARD_MS < expiresAt * 1000 && knocks.stay(id);
      const stop = every(clock, CARD_MS / 2, goesOn);
      return ask({
        id,
        name,
        device,
        account: participant,
        proof: 'credential',
        warning: warning ?? null,
        refuse,
      }).finally(stop);
    },
    settled({ id }, problem) {
      knocks.settle(id, problem === null);
      // a member may have come in before the keeper has answered
      if (problem === null) knocks.drop(id);
      else say({ kind: 'problem', text: problem });
    },
  };

  /** Each computer of the owner has a ledger of its own, and any of them may have to take the grant back. */
  function announce(event: Parameters<NodeKeeper['take']>[0]): void {
    if (control.messages().some(({ text }) => text.includes(event.id))) return;
    sayToRoom({ op: 'node-grant', event }).catch((error) => {
      console.warn('The owner’s other computers were not told who has come in:', error);
    });
  }

  home.desk.whileSitting(() => {
    const kept = keepNodeRoom({
      home: home.room,
      pool: room.transport,
      authoritySk,
      secret: access.secret,
      room: session,
      isBlocked: blocked.has,
      door,
      granted: announce,
      ownerChanged: room.ownerChanged,
      grantsOfOthers: (device) => [...unknown].filter((event) => tagValue(event, 'device') === device),
    });
    keeper = kept;
    return () => {
      keeper = null;
      kept.close();
    };
  });

  /** Only what the room has heard from the device itself says whose it is. */
  const ownerOf = (device: string | undefined): string | undefined =>
    session.participants().find(({ devices }) => devices.includes(device ?? ''))?.participant ??
    session.chat.messages().find((said) => said.device === device)?.participant;

  function take(event: Parameters<NodeKeeper['take']>[0]): void {
    const participant = ownerOf(tagValue(event, 'device'));
    unknown.add(event);
    if (!participant || !keeper) return;
    unknown.delete(event);
    keeper.take(event, participant);
  }
  room.onClose(readControl(control, (operation) => operation.op === 'node-grant' && take(operation.event)));
  room.onClose(session.onChange(() => unknown.forEach(take)));
  room.onClose(session.onLockNews(() => keeper?.look()));
}
