import { beforeEach, expect, test } from 'vitest';
import { listenForFiles } from './listen-for-files.ts';

beforeEach(() => document.body.replaceChildren());

function openPage() {
  document.body.innerHTML = '<input id="other"><form><textarea></textarea></form><dialog></dialog>';
  const form = document.querySelector('form') as HTMLFormElement;
  const box = document.querySelector('textarea') as HTMLTextAreaElement;
  const added: string[] = [];
  listenForFiles(form, box, (files) => added.push(...files.map(({ name }) => name)));
  return { form, box, added };
}

function carry(name: string): DataTransfer {
  const carried = new DataTransfer();
  carried.items.add(new File(['words'], name));
  return carried;
}

const options = { bubbles: true, cancelable: true };
const drag = (type: string, name: string) => new DragEvent(type, { ...options, dataTransfer: carry(name) });
const paste = (name: string) => new ClipboardEvent('paste', { ...options, clipboardData: carry(name) });

test('files dropped anywhere join the message, and never open in place of the program', () => {
  const { form, added } = openPage();
  document.body.dispatchEvent(drag('dragover', 'a'));
  expect(form.className).toBe('dropping');
  expect(document.body.dispatchEvent(drag('drop', 'a'))).toBe(false);
  expect([form.className, added]).toEqual(['', ['a']]);

  const dialog = document.querySelector('dialog') as HTMLDialogElement;
  dialog.showModal();
  expect(dialog.dispatchEvent(drag('drop', 'over a question'))).toBe(false);
  dialog.close();
  form.hidden = true;
  expect(document.body.dispatchEvent(drag('drop', 'without a room'))).toBe(false);
  expect(added).toEqual(['a']);
});

test('a pasted picture joins the message unless it was meant for another field', () => {
  const { box, added } = openPage();
  box.dispatchEvent(paste('in the box'));
  document.body.dispatchEvent(paste('nowhere'));
  document.getElementById('other')?.dispatchEvent(paste('elsewhere'));
  const text = new ClipboardEvent('paste', { ...options, clipboardData: new DataTransfer() });
  expect(box.dispatchEvent(text)).toBe(true);
  expect(added).toEqual(['in the box', 'nowhere']);
});
