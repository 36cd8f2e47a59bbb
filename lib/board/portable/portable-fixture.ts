import type { PortableBoardExport, PortableCard } from './format.ts';

const CARD: PortableCard = {
  id: 'card',
  title: 'Buy tea',
  description: 'Green',
  status: 'todo',
  order: '1',
  assignees: ['ann'],
  labels: ['shop'],
  dueDate: '2024-02-29',
  paper: 'blue',
  checklist: [{ id: 'item', text: 'Milk', done: true, order: '1' }],
  history: [{ id: 'word', author: 'ann', text: 'Soon', at: 1000, kind: 'comment' }],
  files: [{ id: 'file', name: 'tea.png', type: 'image/png', size: 12, addedAt: 2000 }],
  archived: false,
  createdAt: 10,
  updatedAt: 20,
};

export const cardWith = (changes: object = {}): PortableCard => ({ ...CARD, ...changes });

/** A board with one card, and a part of it changed where a test wants that. */
export const exportWith = (changes: object = {}): PortableBoardExport => ({
  format: 'plosket-board-export',
  version: 1,
  exportedAt: 30,
  board: { id: 'tea', name: 'Tea' },
  columns: [{ id: 'todo', name: 'To do', order: '1', isDone: false, archived: false }],
  labels: [{ id: 'shop', name: 'Shopping', color: 'red', archived: true }],
  members: [{ id: 'f'.repeat(64), name: 'Ann' }],
  cards: [CARD],
  ...changes,
});
