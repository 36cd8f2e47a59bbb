import type { Page } from '../open/page.ts';
import type { MessageRelays } from '../people/inbox/message-relays.ts';

/**
 * Projects are read on the person's general relays, and on those of their private messages. Some give private wraps to their
 * reader alone: a public relay learns who reads once it asks. The person's own circle is not told.
 */
export function createProjectRelays(
  { relays }: Pick<Page, 'relays'>,
  { directory, isPublicRelay, openPool }: MessageRelays,
): MessageRelays {
  const general = () => relays.configuration('default').flatMap(({ url, read }) => (read ? [url] : []));
  return {
    isPublicRelay: () => true,
    openPool: (url) =>
      isPublicRelay(url)
        ? openPool(url)
        : Object.assign(relays.pool('project-inbox', [{ url, read: true, write: false }]), { identify() {} }),
    directory: {
      ...directory,
      async lookUp([account = '']) {
        const published = (await directory.lookUp([account])).get(account);
        const own = published?.relays.filter(isPublicRelay) ?? [];
        const all = { relays: [...new Set([...general(), ...own])], createdAt: published?.createdAt ?? 0 };
        return new Map([[account, all]]);
      },
    },
  };
}
