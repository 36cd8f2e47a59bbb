import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { engine } from '../../../testing/engine.ts';
import { dragMouse, middleOf, mouse, resize } from '../board/mouse-fixture.ts';
import { ANN, BEN, createRoom, openRoomPage } from './room-fixture.ts';

// Ann works with the engine's own mouse and keys. What Ben does is told to his fields.

type RoomPage = Awaited<ReturnType<typeof openRoomPage>>;

const LATE_MS = 150;
const LETTERS_A_MOVE = 20;
const frame = () => new Promise(requestAnimationFrame);

const cardId = ({ root }: RoomPage, title: string) =>
  [...root.querySelectorAll<HTMLElement>('.card-item')].find(({ textContent }) => textContent.includes(title))?.dataset
    .cardId ?? '';

const tile = ({ find }: RoomPage, title: string, id: string) => {
  const link = find(`[data-card-id="${id}"] > a`);
  if (!link) throw new Error(`${title} is not on the board`);
  return link;
};

/** Fills a field as a person does who writes there and then goes elsewhere. */
async function fill(page: RoomPage, selector: string, text: string): Promise<void> {
  await expect.poll(() => page.find(selector)).not.toBeNull();
  const field = page.find<HTMLTextAreaElement>(selector) as HTMLTextAreaElement;
  field.value = text;
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  field.dispatchEvent(new FocusEvent('blur'));
}

async function addCard(page: RoomPage, title: string): Promise<void> {
  await fill(page, '.quick-add-form input', title);
  page.find<HTMLFormElement>('.quick-add-form')?.requestSubmit();
  await expect.poll(page.cards).toContain(title);
}

/** Ann and Ben at the same board, with "Tea" for her and some cards for him. */
async function openBoard() {
  await resize(1000, 1250);
  const [ann, ben] = await Promise.all([openRoomPage(), openRoomPage()]);
  // he sits elsewhere: here, his page would take the focus from hers
  Object.assign((ben.window as Window & typeof globalThis).HTMLElement.prototype, { focus() {} });
  const join = createRoom(LATE_MS);
  ann.board.start(join(ANN));
  ben.board.start(join(BEN));
  for (const title of ['Tea', 'Cake', 'Song']) await addCard(ben, title);
  await expect.poll(ann.cards).toEqual(['Tea', 'Cake', 'Song']);
  const [tea, cake, song] = ['Tea', 'Cake', 'Song'].map((title) => cardId(ben, title)) as [string, string, string];

  /** Each letter that he writes goes out, and now and then he moves a card. */
  async function benWorks(letters: number): Promise<void> {
    for (let count = 1; count <= letters; count++) {
      ben.board.show(cake);
      await fill(ben, '[name="card-description"]', 'x'.repeat(count));
      if (count % LETTERS_A_MOVE === 0) {
        ben.board.show(song);
        await expect.poll(() => ben.find('.card-detail h2')?.textContent).toBe('Card: Song');
        const column = ben.find<HTMLSelectElement>('#card-column') as HTMLSelectElement;
        column.value = column.value === 'todo' ? 'done' : 'todo';
        column.dispatchEvent(new Event('change', { bubbles: true }));
        ben.board.show(cake);
        await expect.poll(() => ben.find('.card-detail h2')?.textContent).toBe('Card: Cake');
      }
      await frame();
    }
  }
  return {
    ann,
    ben,
    tea,
    benWorks,
    spoken: () => ann.window.document.querySelector('[data-move-announcement]')?.textContent,
    /** The column in which Ann's card is, for both. */
    places: () => [ann, ben].map(({ find }) => find(`[data-card-id="${tea}"]`)?.dataset.columnId),
  };
}

test('a card lands where it is let go, by mouse and by keys, whatever the other member does meanwhile', async () => {
  const { ann, tea, benWorks, spoken, places } = await openBoard();
  const done = ann.find('[data-column-id="done"] .card-list') as HTMLElement;
  const from = middleOf(tile(ann, 'Tea', tea));
  const { x } = middleOf(done);
  const works = benWorks(200);
  await dragMouse(from, { x, y: from.y }, 150, ann.window);
  expect(ann.window.document.querySelectorAll('.drag-ghost')).toHaveLength(1);
  await mouse('mouseReleased', { x, y: from.y }, ann.window);
  await expect.poll(spoken).toMatch(/^Tea moved to Done/);
  await works;
  await expect.poll(places).toEqual(['done', 'done']);
  await expect.poll(() => ann.find('.is-gap')).toBeNull();

  const worksOn = benWorks(100);
  tile(ann, 'Tea', tea).focus();
  await userEvent.keyboard(' ');
  for (const key of ['{ArrowLeft}', '{ArrowLeft}', '{ArrowRight}']) {
    await userEvent.keyboard(key);
    for (let frames = 0; frames < 30; frames++) await frame();
  }
  expect(spoken()).toMatch(/^Doing, position 1/);
  await userEvent.keyboard(' ');
  await expect.poll(spoken).toMatch(/^Tea moved to Doing/);
  await worksOn;
  await expect.poll(places).toEqual(['doing', 'doing']);
  expect(ann.window.document.activeElement).toBe(tile(ann, 'Tea', tea));
});

test('an open menu, a selection and half a word stay as they are while the other member works', async () => {
  const { ann, tea, benWorks } = await openBoard();
  const { document } = ann.window;
  ann.find('[aria-label="To do column options"]')?.click();
  await userEvent.keyboard('{ArrowDown}');
  const item = document.activeElement;
  expect(item?.textContent).toBe('Move right');
  await benWorks(40);
  expect(document.activeElement).toBe(item);
  expect(item?.checkVisibility()).toBe(true);
  await userEvent.keyboard('{Escape}');

  ann.board.show(tea);
  await expect.poll(() => ann.find('[name="card-description"]')).not.toBeNull();
  const field = ann.find<HTMLTextAreaElement>('[name="card-description"]') as HTMLTextAreaElement;
  field.focus();
  await userEvent.keyboard('Green or black');
  field.setSelectionRange(6, 8);
  await benWorks(40);
  expect([document.activeElement, field.selectionStart, field.selectionEnd]).toEqual([field, 6, 8]);

  const writes = (text: string) =>
    engine.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  await writes('にほ');
  await benWorks(40);
  await writes('日本');
  await engine.send('Input.insertText', { text: '日本' });
  expect(field.value).toBe('Green 日本 black');
});

test('text that the other member has written meanwhile is not lost, and the writer’s own waits for a press', async () => {
  const { ann, ben, tea } = await openBoard();
  const description = '[name="card-description"]';
  const texts = () => [ann, ben].map(({ find }) => find<HTMLTextAreaElement>(description)?.value);
  for (const { board } of [ann, ben]) board.show(tea);
  await expect.poll(texts).toEqual(['', '']);
  ann.find(description)?.focus();
  await userEvent.keyboard('x');
  await fill(ben, description, 'Two pages by Ben');
  const useMine = () => [...ann.root.querySelectorAll('button')].find(({ textContent }) => textContent === 'Use mine');
  await expect.poll(useMine).toBeDefined();
  // her field waits no longer than this before it stores its words, and has begun to wait before
  await new Promise((resolve) => ann.window.setTimeout(resolve, 500));
  expect(texts()).toEqual(['x', 'Two pages by Ben']);
  useMine()?.click();
  await expect.poll(texts).toEqual(['x', 'x']);
});
