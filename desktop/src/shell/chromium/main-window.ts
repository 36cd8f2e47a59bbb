import type { MainWindow, Notice, NoticeContent, NoticeEvent, Question } from '../shell.ts';
import { createEvents } from './events.ts';
import type { createLeaving } from './leaving.ts';
import { confirmHiddenAddresses } from './local-addresses.ts';
import type { Page, Receivers } from './page.ts';
import type { Requests } from './requests.ts';
import type { WindowPlace } from './window-place.ts';

type WindowEvent = Parameters<MainWindow['on']>[0];

export type MainWindowNeeds = {
  readonly page: Page;
  readonly place: WindowPlace;
  readonly requests: Requests;
  readonly leaving: ReturnType<typeof createLeaving>;
  /** False where calls show addresses on purpose. */
  readonly hidesAddresses: boolean;
  menu: MainWindow['menu'];
};

/** The answer to a question whose document is gone. */
const SAFE = 0;

/** The main window as the program sees it, and what its layer tells of questions, notices and the window itself. */
export function createMainWindow({ page, place, requests, leaving, hidesAddresses, menu }: MainWindowNeeds) {
  const events = createEvents<WindowEvent>();
  const asked = new Map<number, (button: number) => void>();
  const notices = new Map<number, ReturnType<typeof createEvents<NoticeEvent>>>();
  let lastId = 0;

  /** Answers the questions and closes the notices of a document that is gone. */
  function documentEnds(): void {
    for (const [id, answer] of asked) {
      asked.delete(id);
      answer(SAFE);
    }
    for (const [id, notice] of notices) {
      notices.delete(id);
      notice.emit('close');
    }
  }

  for (const event of ['document', 'gone', 'closed'] as const) {
    page.on(event, () => {
      documentEnds();
      events.emit(event);
    });
  }
  page.on('navigate', () => events.emit('navigate'));

  async function load(url: string): Promise<void> {
    // a service worker answers from its second start on, past the place where a request could still wait
    await page.ready;
    try {
      const { loaderId, errorText } = await page.session.send('Page.navigate', { url });
      if (errorText) throw new Error(`The page did not load (${errorText})`);
      if (requests.status >= 400) throw new Error(`The page did not load (status ${requests.status})`);
      if (loaderId) await page.loaded(loaderId);
    } catch (error) {
      if (!page.closed) throw error;
    }
  }

  function ask({ message, detail, buttons }: Question): Promise<number> {
    if (!page.layer) return Promise.resolve(SAFE);
    const question = ++lastId;
    return new Promise((resolve, reject) => {
      asked.set(question, resolve);
      page.send({ is: 'ask', question, message, detail, buttons }).catch(reject);
    });
  }

  function notify(content: NoticeContent): Notice {
    const notice = ++lastId;
    const { on, emit } = createEvents<NoticeEvent>();
    const fail = () => {
      if (notices.delete(notice)) emit('failed');
    };
    notices.set(notice, { on, emit });
    if (page.layer) page.send({ is: 'notice', notice, ...content }).catch(fail);
    else queueMicrotask(fail); // the caller has added its listener by then
    return { on, close: () => void page.send({ is: 'close-notice', notice }) };
  }

  const window: MainWindow = {
    url: () => page.url,
    load,
    async hidesAddresses() {
      if (hidesAddresses) await confirmHiddenAddresses(page);
    },
    send: (channel, ...args) => void page.send({ is: 'event', channel, args }),
    async show() {
      await place.restore();
      await page.activate();
    },
    close: () => void leaving.close(),
    destroy: () => void page.destroy(),
    state: () => ({ bounds: place.bounds, maximized: place.maximized }),
    ask,
    menu,
    notify,
    on: events.on,
  };

  const receivers: Receivers = {
    answer({ question, button }) {
      asked.get(question)?.(button);
      asked.delete(question);
    },
    notice({ notice, event }) {
      notices.get(notice)?.emit(event);
      if (event === 'close' || event === 'failed') notices.delete(notice);
    },
    window({ event }) {
      if (event === 'held') leaving.held();
      else if (event === 'moved') return place.look();
      else events.emit(event);
    },
  };
  return { window, receivers };
}
