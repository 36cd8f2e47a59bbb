import { h, render } from 'preact';
import { expect, test } from 'vitest';
import type { Assignment, AssignmentStatus } from '../../../../lib/assignments/transitions.ts';
import { WorkPanel } from './work-panel.tsx';

const ANN = 'a'.repeat(64);

test('what is done stands among all tasks, and is not counted as active', () => {
  const statuses: readonly AssignmentStatus[] = ['running', 'accepted', 'cancelled', 'accepted'];
  const assignments = statuses.map(
    (status, id) => ({ id: `${id}`, status, objective: 'Tea', next: '', owner: ANN, creator: ANN }) as Assignment,
  );
  const room = { roomId: 'r', title: 'Choir', me: ANN, nameOf: () => 'You', mentions: [], isLoading: false };
  const place = document.createElement('div');
  const props = {
    rooms: [{ ...room, assignments, reason: null }],
    isAll: true,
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
  render(h(WorkPanel, props), place);
  expect(place.querySelector('[role="status"]')?.textContent).toBe('1 active task.');
  expect(place.querySelectorAll('.task')).toHaveLength(3);
});
