import { expect, test } from 'vitest';
import { createMemoryRecords } from '../../people/inbox/inbox-fixture.ts';
import { createKeptProjects } from './kept-projects.ts';

test('what is saved lies on the disk afterwards, also when it came as an earlier writing ended', async () => {
  for (let steps = 0; steps < 20; steps++) {
    const records = createMemoryRecords();
    const kept = createKeptProjects(records);
    const put = (id: string) => kept.putRequest(id, { key: 'k', head: 'h', intent: 'i' });
    put('first');
    const writing = kept.save();
    for (let step = 0; step < steps; step++) await null;
    put('second');
    await kept.save();
    expect([...(await records.all()).keys()]).toEqual(['request/first', 'request/second']);
    await writing;
  }
});
