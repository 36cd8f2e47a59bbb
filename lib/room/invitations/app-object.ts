import { isRecord } from '../../check.ts';
import { utf8 } from '../../crypto/bytes.ts';

/** Data that an application, such as a board, sends with an invitation. The room carries it and does not read it. */
export type AppObject = { readonly [name: string]: AppValue };
type AppValue = null | boolean | number | string | readonly AppValue[] | AppObject;

export const MAX_EPOCH_INVITATION_APP_BYTES = 256;

// These limits end the walk early. Data within the limit in bytes never reaches them.
const MOST_VALUES = 512;
const MOST_LEVELS = 256;
const LONGEST_TEXT = 256;

type Walk = { values: number; readonly path: Set<object> };

/**
 * Returns a copy, or throws the sentence that says what is wrong. Only plain data is accepted, and no getters: the copy is
 * exactly the data that was checked.
 */
export function checkAppObject(value: unknown): AppObject {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) throw new Error('app must be a JSON object');
  const copy = copyValue(value, { values: 0, path: new Set() }) as AppObject;
  if (utf8(JSON.stringify(copy)).length > MAX_EPOCH_INVITATION_APP_BYTES) {
    throw new Error(`app JSON exceeds ${MAX_EPOCH_INVITATION_APP_BYTES} UTF-8 bytes`);
  }
  return copy;
}

/** Ignores the order of the fields. Undefined equals only undefined. */
export const isSameAppObject = (a: AppObject | undefined, b: AppObject | undefined): boolean =>
  sortedText(a) === sortedText(b);

const sortedText = (value: AppObject | undefined): string | undefined =>
  JSON.stringify(value, (_name, member: AppValue) =>
    isRecord(member)
      ? Object.fromEntries(Object.entries(member).sort(([first], [second]) => (first < second ? -1 : 1)))
      : member,
  );

function copyValue(value: unknown, walk: Walk): AppValue {
  if (++walk.values > MOST_VALUES || walk.path.size > MOST_LEVELS) throw new Error('app JSON is too deep or large');
  if (typeof value === 'string' && value.length > LONGEST_TEXT) throw new Error('app string exceeds byte budget');
  if (value === null || typeof value === 'boolean' || typeof value === 'string') return value;
  if (typeof value === 'number' && Number.isFinite(value)) return value;
  if (typeof value !== 'object') throw new Error('app is not strict JSON data');

  if (walk.path.has(value)) throw new Error('app contains a cycle');
  if (Object.getOwnPropertySymbols(value).length > 0) throw new Error('app has symbol keys');
  walk.path.add(value);
  const copy = Array.isArray(value) ? copyList(value, walk) : copyMembers(value, walk);
  walk.path.delete(value);
  return copy;
}

function copyList(list: readonly unknown[], walk: Walk): readonly AppValue[] {
  const copy: AppValue[] = [];
  for (let index = 0; index < list.length; index++) {
    if (!Object.hasOwn(list, index)) throw new Error('app has a sparse array');
    copy.push(copyValue(plainMember(list, String(index)), walk));
  }
  // besides its elements, a list has its length
  if (Object.getOwnPropertyNames(list).length > list.length + 1) {
    throw new Error('app array has non-JSON properties');
  }
  return copy;
}

/** `fromEntries` also turns `__proto__` into an ordinary field. */
function copyMembers(value: object, walk: Walk): AppObject {
  if (!isRecord(value)) throw new Error('app contains a non-plain object');
  return Object.fromEntries(
    Object.getOwnPropertyNames(value).map((name) => {
      if (name.length > LONGEST_TEXT) throw new Error('app key exceeds byte budget');
      return [name, copyValue(plainMember(value, name), walk)];
    }),
  );
}

function plainMember(owner: object, name: string): unknown {
  const member = Object.getOwnPropertyDescriptor(owner, name);
  if (!member?.enumerable || !('value' in member)) throw new Error('app contains an accessor');
  return member.value;
}
