import { expect, test } from 'vitest';
import { chosenRegion } from './region.ts';

test('times follow the region that is chosen for them, before the one for everything', () => {
  expect(chosenRegion({ LANG: 'en_US.UTF-8', LC_TIME: 'de_AT@euro' })).toBe('de_AT');
  expect(chosenRegion({ LANG: 'en_US.UTF-8', LC_TIME: 'de_AT', LC_ALL: 'en_GB.utf8' })).toBe('en_GB');
  for (const env of [{}, { LANG: 'C.UTF-8' }, { LANG: 'POSIX' }]) expect(chosenRegion(env)).toBeNull();
});
