import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { DeviceStore } from '../../records/stores.ts';
import type { OwnCall } from '../own-call.ts';

const AGENTS_HEAR = 'quendle.agents-hear';

/** Whether programs in a room hear and see this person on its calls. One choice for all rooms. */
export function agentsHear(store: DeviceStore): boolean {
  try {
    return store.get(AGENTS_HEAR) === 'true';
  } catch {
    return false; // what cannot be read was no leave to listen
  }
}

function letAgentsHear(store: DeviceStore, isOn: boolean): void {
  if (isOn) store.set(AGENTS_HEAR, 'true');
  else store.remove(AGENTS_HEAR);
}

export type AgentHearing = {
  readonly isOn: boolean;
  choose(isOn: boolean): void;
  /** Who would like to hear the person. Null unless they are to be asked. */
  readonly question: string | null;
  /** The person has answered, or will not. */
  dismiss(): void;
  onChange(listener: () => void): () => void;
};

type HeardCall = { readonly own: Pick<OwnCall, 'tracks' | 'mesh'> | null; onChange(listener: () => void): () => void };

/** A member who speaks while agents are there is asked once a call whether those may listen. */
export function followAgentHearing(room: OpenRoom, call: HeardCall): AgentHearing {
  const { session, page } = room;
  const { store } = page;
  const changes = createListeners('call');
  const asked = new Set<string>();
  /** The call about which the person is asked now. */
  let asking: string | null = null;

  const agents = () => session.participants().filter(({ agent }) => agent);
  const callId = () => (call.own && session.calls.current?.id) ?? null;

  function look(): void {
    const id = callId();
    if (!id || asked.has(id) || !call.own?.tracks.isOn('mic') || agentsHear(store) || agents().length === 0) return;
    asked.add(id);
    asking = id;
    changes.tell();
  }

  room.onClose(call.onChange(look));

  return {
    get isOn() {
      return agentsHear(store);
    },
    choose(isOn) {
      asking = null;
      letAgentsHear(store, isOn);
      call.own?.mesh.follow();
      changes.tell();
    },
    get question() {
      const here = agents();
      if (asking === null || asking !== callId() || agentsHear(store) || here.length === 0) return null;
      const [{ name } = { name: null }] = here;
      return here.length === 1
        ? `${name ?? 'Somebody'} is an agent on this call.`
        : `${here.length} agents are on this call.`;
    },
    dismiss() {
      asking = null;
      changes.tell();
    },
    onChange: changes.add,
  };
}
