import { expect, test } from 'vitest';
import { agentModels, applyModelShortcut, modelShortcutChoices } from './model-shortcuts.ts';

const [swift, deep] = ['swift', 'deep'].map((id) => ({ id, label: id.toUpperCase() })) as [Model, Model];
type Model = { readonly id: string; readonly label: string };

const hostOf = (name: string, models: readonly Model[], runsAs = name) => ({
  host: name,
  agents: [{ id: 'one', name, models }],
  running: [{ id: 'one', name, since: 0, participant: runsAs }],
});
const person = (name: string, agent = false, participant = name) => ({ participant, name, agent });
const people = [person('Ann'), person('Robin', true), person('Wren', true)];
const models = agentModels([hostOf('Wren', [deep]), hostOf('Robin', [swift, deep])], people);

test.each([
  ['@robin: ^DEEP sow beans', '@Robin ^deep sow beans'],
  ['@Robin ^deep sow beans', '@Robin ^deep sow beans'],
  ['^swift  sow\nbeans', '@Robin ^swift sow\nbeans'],
  ['2^8 is 256', '2^8 is 256'],
  ['Sow beans', 'Sow beans'],
])('%j is sent as %j', (written, sent) => {
  expect(applyModelShortcut(written, models)).toBe(sent);
});

test.each([
  ['^deep sow', 'Choose the agent for ^deep from the ^ menu.'],
  ['Ann, ^deep sow', '^deep is not available here. Choose a model from the ^ menu.'],
  ['^ agreed', '^… is not available here. Choose a model from the ^ menu.'],
  ['Wren ^deep', 'Add the task after the model shortcut.'],
])('%j is refused', (written, sentence) => {
  expect(() => applyModelShortcut(written, models)).toThrow(sentence);
});

test('the menu offers what can be meant at the caret', () => {
  const offered = (text: string) => modelShortcutChoices(text, models).map(({ agent, id }) => `${agent} ${id}`);
  expect(offered('^')).toEqual(['Robin deep', 'Robin swift', 'Wren deep']);
  expect(offered('@wren ^d')).toEqual(['Wren deep']);
  expect(['^deep ', 'So ^d', 'Hello'].flatMap(offered)).toEqual([]);
});

test('an agent under another member’s name, or run by another program, offers nothing', () => {
  const hosts = [hostOf('Robin', [deep]), hostOf('Wren', [deep], 'another')];
  expect(agentModels(hosts, [...people, person('robin', false, 'eve')]).shortcuts).toEqual([]);
});
