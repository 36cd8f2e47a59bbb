import type { Page } from '../open/page.ts';
import type { PageInbox } from '../people/inbox/connect-inbox.ts';
import { publishToPublicRelays } from '../relays/public-publish.ts';
import type { ProjectCopy } from './directory/kept-projects.ts';

/**
 * Brings what somebody is told of a project to this account's relays and to where they read private messages, which may be the only ones that
 * both know. Gives whether it lies where they read.
 */
export const createProjectPublisher =
  (
    account: string,
    relays: Pick<Page['relays'], 'configuration' | 'pool'>,
    inbox: Pick<PageInbox, 'directory' | 'isPublicRelay'>,
  ) =>
  async ({ wrap, recipient }: ProjectCopy, isWanted: () => boolean): Promise<boolean> => {
    const published = (await inbox.directory.lookUp([recipient])).get(recipient);
    const theirs = published?.relays.filter(inbox.isPublicRelay) ?? [];
    const own = relays.configuration('default').flatMap(({ url, write }) => (write ? [url] : []));
    const { accepted } = await publishToPublicRelays({
      event: wrap,
      relays: [...own, ...theirs],
      isCurrent: isWanted,
      openPool: (url) => relays.pool('project-inbox', [{ url, read: false, write: true }]),
    });
    if (recipient === account) return true;
    // as long as nobody answers where they read, it may have to go there as well
    return Boolean(published) && (theirs.length === 0 || theirs.some((url) => accepted.includes(url)));
  };
