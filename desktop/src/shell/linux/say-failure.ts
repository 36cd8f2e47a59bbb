import { connectSessionBus } from './bus.ts';
import { NOTICES } from './notices.ts';

const CRITICAL = 2;
/** The notice stays until the person has seen it. */
const STAYS = 0;

/** Tells the person, without a window of the program's own, why there is none. */
export async function sayFailure(sentence: string, connect = connectSessionBus): Promise<void> {
  const bus = await connect();
  if (!bus) return;
  const hints = { urgency: bus.variant('y', CRITICAL) };
  const notice = ['Quendle', 0, 'dialog-error', 'Quendle could not open', sentence, [], hints, STAYS];
  await bus.call(NOTICES, 'Notify', 'susssasa{sv}i', ...notice);
  bus.close();
}
