import type { DeletionAnswer } from '../../../lib/deletion/deletion-writer.ts';
import { runAttempt } from '../../../lib/flow/attempt.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { messageOf } from '../../../lib/message-of.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import { isRelayTrouble } from '../../../lib/nostr/relay-publisher.ts';
import { BoxSilentError } from './box-line.ts';
import { boxDeletionBarrier, deleteImportedItem } from './delete-item.ts';
import { type HistoryDocument, importedIndexSummary } from './history-index.ts';
import { DELETE_HERE_ALONE, deletionQuestion, publicDeletionText, TEXTS } from './panel-texts.ts';
import { leaveUntold, passOver } from './progress.ts';
import { type HistoryNeeds, historyLock, type Recovery } from './recovery.ts';

/** Searches what was brought home, and deletes some of it. */
export interface HistorySearch {
  readonly query: string;
  readonly status: string;
  readonly isBusy: boolean;
  readonly results: readonly HistoryDocument[];
  search(query: string): Promise<void>;
  remove(item: HistoryDocument): Promise<void>;
  onChange(listener: () => void): () => void;
}

export type SearchNeeds = HistoryNeeds & {
  readonly recovery: Pick<Recovery, 'box'>;
  isBlocked(pubkey: string): boolean;
  /** Asks public relays to delete what the account has signed. Null when there is none to ask. */
  deletePublicly(
    event: Pick<NostrEvent, 'id' | 'kind'>,
    signal: AbortSignal,
  ): Promise<readonly DeletionAnswer[] | null>;
};

const NOT_TOLD = 'not recorded';

export function createHistorySearch(life: Life, needs: SearchNeeds): HistorySearch {
  const { account, index, records, recovery, dialogs, lockIfFree, openBox } = needs;
  const changes = createListeners('history search');
  let query = '';
  let status: string = TEXTS.search;
  let isBusy = false;
  let results: readonly HistoryDocument[] = [];

  function say(text: string): void {
    status = text;
    changes.tell();
  }

  async function alone(work: () => Promise<void>): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    try {
      await work();
    } catch (error) {
      say(messageOf(error));
    } finally {
      isBusy = false;
      changes.tell();
    }
  }

  /** A box that was lost must not keep anybody from deleting what lies here. */
  async function tellBox(id: string): Promise<string> {
    const { node } = recovery.box ?? {};
    if (node !== undefined) {
      const line = await openBox(node, life.signal);
      try {
        return await boxDeletionBarrier(line, id);
      } catch (error) {
        if (!(error instanceof BoxSilentError) && !isRelayTrouble(error)) throw error;
      } finally {
        line.close();
        await passOver(records, account, node, line.answers);
      }
    }
    if (!(await dialogs.confirmInRoom(life, DELETE_HERE_ALONE))) throw new Error('Nothing was deleted.');
    await leaveUntold(records, id);
    return NOT_TOLD;
  }

  async function askRelays({ id, accountAuthoredKind: kind }: HistoryDocument): Promise<string> {
    if (kind === undefined) return TEXTS.notAuthored;
    try {
      const answers = await needs.deletePublicly({ id, kind }, life.signal);
      return answers ? publicDeletionText(answers) : TEXTS.noPublicRelay;
    } catch (error) {
      return `Public relays: deletion request was not sent (${messageOf(error)}).`;
    }
  }

  return {
    get query() {
      return query;
    },
    get status() {
      return status;
    },
    get isBusy() {
      return isBusy;
    },
    get results() {
      return results;
    },
    search: (wanted) =>
      alone(async () => {
        query = wanted;
        results = [];
        say(TEXTS.opening);
        const [count, found] = await Promise.all([index.count(), index.search(wanted)]);
        results = found.filter(({ participant }) => participant === undefined || !needs.isBlocked(participant));
        const shown = `${results.length} matching item${results.length === 1 ? '' : 's'} shown.`;
        say(`${importedIndexSummary(count)} ${shown}`);
      }),
    remove: (item) =>
      alone(async () => {
        const isMeant = await dialogs.confirmInRoom(life, deletionQuestion(item.accountAuthoredKind !== undefined));
        if (!isMeant) return;
        say(TEXTS.waitingForBox);
        const isFree = await lockIfFree(historyLock(account), async () => {
          await runAttempt(life, async ({ step }) => {
            const { box, device } = await step(
              deleteImportedItem({ eventId: item.id, index, recordPrivateTombstone: tellBox }),
            );
            results = results.filter(({ id }) => id !== item.id);
            const summary = importedIndexSummary(await step(index.count()));
            const done = `${summary} Box deletion barrier: ${box}; this device: ${device}.`;
            say(box === NOT_TOLD ? `${done} ${TEXTS.mayHold}` : done);
            say(`${status} ${await step(askRelays(item))}`);
          });
          return true;
        });
        if (!isFree) say(TEXTS.busy);
      }),
    onChange: changes.add,
  };
}
