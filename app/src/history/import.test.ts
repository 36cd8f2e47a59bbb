import { expect, test } from 'vitest';
import { buildHistoryImportRequest, checkHistoryImportRequest } from './import.ts';

const [ANN, BEN] = ['a', 'b'].map((digit) => digit.repeat(64)) as [string, string];
const request = buildHistoryImportRequest({
  class: 'authored',
  person: ANN,
  kinds: [1, 1],
  since: 0,
  until: 9,
  limit: 500,
});

test.each([
  [{ limit: 0 }, 'history import limit must be 1-500'],
  [{ limit: 501 }, 'history import limit must be 1-500'],
  [{ since: 10 }, 'history import needs a bounded time range'],
  [{ kinds: [] }, 'history import needs explicit supported event kinds'],
  [{ search: 'tea' }, 'history import does not support relay search'],
  [{ authors: [ANN, BEN] }, 'authored history must name exactly the selected author'],
  [{ '#p': [ANN] }, 'authored history must name exactly the selected author'],
])('no relay is asked with %j', (change, problem) => {
  expect(request.filter).toEqual({ authors: [ANN], kinds: [1], since: 0, until: 9, limit: 500 });
  const changed = { ...request, filter: { ...request.filter, ...change } };
  expect(() => checkHistoryImportRequest(changed)).toThrow(problem);
});
