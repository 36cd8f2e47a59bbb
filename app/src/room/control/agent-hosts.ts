import type { OperationOf } from '../../../../lib/chat/control-message.ts';
import { nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { SayToRoom } from '../facts/say-to-room.ts';
import { isRecent } from './is-recent.ts';
import type { ControlMessage, ControlReaders } from './read-control.ts';

/** The programs in the room with which people bring agents in, and what they offer. */
export type AgentHosts = {
  /** The agents that present members offer. */
  catalogues(): readonly Catalogue[];
  onChange(listener: () => void): () => void;
  readonly readers: ControlReaders;
};

export type Catalogue = Omit<OperationOf<'catalogue'>, 'op'>;

export function followAgentHosts({ session, page, say, onClose }: OpenRoom, sayToRoom: SayToRoom): AgentHosts {
  const { clock } = page;
  const changes = createListeners('agents');
  const heard = new Map<string, { readonly catalogue: Catalogue; readonly sentAt: Seconds }>();
  let isAsked = false;

  /** They say it by themselves when something changes, which may have been before this device could read it. */
  function askOnce(): void {
    if (isAsked || !session.participants().some(({ agent }) => agent)) return;
    isAsked = true;
    sayToRoom({ op: 'catalogue?' }).catch((error) => console.info('Nobody could be asked about agents:', error));
  }

  const isNews = (host: string, said: ControlMessage) => host === said.participant && isRecent(said, nowSeconds(clock));

  onClose(session.onChange(askOnce));
  askOnce();

  return {
    catalogues() {
      const here = new Set(session.participants().map(({ participant }) => participant));
      return [...heard.values()].map(({ catalogue }) => catalogue).filter(({ host }) => here.has(host));
    },
    onChange: changes.add,
    readers: {
      catalogue({ op, ...catalogue }, { participant, sentAt }) {
        const { host } = catalogue;
        if (host !== participant || sentAt < (heard.get(host)?.sentAt ?? 0)) return;
        heard.set(host, { catalogue, sentAt });
        changes.tell();
      },
      invited({ host, name }, said) {
        if (isNews(host, said)) say({ kind: 'done', text: `${name} is joining.` });
      },
      dismissed({ host, name, reason }, said) {
        if (isNews(host, said)) say({ kind: 'done', text: `${name} has left${reason ? ` (${reason})` : ''}.` });
      },
      error({ host, message }, said) {
        if (isNews(host, said)) say({ kind: 'problem', text: `Agent host: ${message}` });
      },
    },
  };
}
