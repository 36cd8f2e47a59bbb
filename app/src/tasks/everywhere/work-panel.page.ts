import { h, render } from 'preact';
import { expect, test, vi } from 'vitest';
import type { Assignment, AssignmentStatus } from '../../../../lib/assignments/transitions.ts';
import { WorkPanel, type WorkPanelProps } from './work-panel.tsx';

const ANN = 'a'.repeat(64);

const PROPS: WorkPanelProps = {
  rooms: null,
  isAll: false,
  projects: [],
  project: '*',
  hasOpenRoom: false,
  showAll() {},
  chooseProject() {},
  openRoom() {},
  openTasks() {},
  openOwnBoards() {},
  signIn() {},
};

test('what is done stands among all tasks, and is not counted as active', () => {
  const statuses: readonly AssignmentStatus[] = ['running', 'accepted', 'cancelled', 'accepted'];
  const assignments = statuses.map(
    (status, id) => ({ id: `${id}`, status, objective: 'Tea', next: '', owner: ANN, creator: ANN }) as Assignment,
  );
  const room = { roomId: 'r', title: 'Choir', me: ANN, nameOf: () => 'You', mentions: [], isLoading: false };
  const place = document.createElement('div');
  render(h(WorkPanel, { ...PROPS, rooms: [{ ...room, assignments, reason: null }], isAll: true }), place);
  expect(place.querySelector('[role="status"]')?.textContent).toBe('1 active task.');
  expect(place.querySelectorAll('.task')).toHaveLength(3);
});

test('a guest in a room finds the tasks of that room, without an account', () => {
  const place = document.createElement('div');
  const openTasks = vi.fn();
  const tasks = () => [...place.querySelectorAll('button')].find((each) => each.textContent === 'Current room tasks');
  render(h(WorkPanel, { ...PROPS, openTasks }), place);
  expect(tasks()).toBeUndefined();
  render(h(WorkPanel, { ...PROPS, openTasks, hasOpenRoom: true }), place);
  tasks()?.click();
  expect(openTasks).toHaveBeenCalledOnce();
});
