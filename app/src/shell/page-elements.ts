/** The elements of the page's own markup that scripts look for, each with its tag. */
export const PAGE_ELEMENTS = {
  shell: 'div',
  railPlaces: 'nav',
  accountHome: 'div',
  newMenuPlace: 'div',
  rooms: 'div',
  peopleList: 'section',
  peopleBar: 'header',
  peopleThread: 'div',
  callDock: 'section',
  updateNotice: 'section',
  status: 'p',
  failureDiagnostics: 'button',
  settings: 'section',
  boards: 'section',
  work: 'section',
  start: 'section',
  startWords: 'div',
  newRoom: 'button',
  homeOpenLink: 'button',
  homeJoinCode: 'button',
  identity: 'section',
  roomArea: 'section',
  roomBar: 'header',
  conversations: 'div',
  roomLines: 'div',
  callLines: 'div',
  roomBoards: 'div',
  workAttention: 'div',
  callPane: 'section',
  callNotice: 'div',
  roomBoard: 'section',
  chatViewport: 'section',
  approvals: 'div',
  knocks: 'div',
  checkRequests: 'div',
  chatLog: 'div',
  chatArrivals: 'p',
  roomMove: 'div',
  outbox: 'div',
  chatForm: 'form',
  roomOver: 'p',
  callElsewhere: 'div',
  knocksElsewhere: 'div',
} as const satisfies Readonly<Record<string, keyof HTMLElementTagNameMap>>;

type PageElementId = keyof typeof PAGE_ELEMENTS;
type PageElement<Id extends PageElementId> = HTMLElementTagNameMap[(typeof PAGE_ELEMENTS)[Id]];

export function byId<Id extends PageElementId>(id: Id): PageElement<Id> {
  const element = document.getElementById(id);
  if (!element) throw new Error(`The page has no element "${id}".`);
  return element as PageElement<Id>;
}
