import { hasExactly, isRecord } from '../check.ts';
import { listOf, type Reader, readFlag, type Shaped, shape, textOf } from './record-shape.ts';

/** An action that an agent offers, with the inputs that it needs. */
export type AgentAction = Shaped<typeof ACTION>;

/** The id of an input. */
export const readInputId = textOf(32, /^[a-z][a-z0-9_-]*$/);
const words = (most: number) => textOf(most, /\S/);

/** Accepts only known fields, and each id once. */
const listOfExact = <Item extends { readonly id: string }>(
  fields: Parameters<typeof shape>[0],
  most: number,
): Reader<readonly Item[]> => {
  const read = listOf(shape(fields), 0, most);
  const names = Object.keys(fields);
  return (value) => {
    const items = read(value) as readonly Item[] | null;
    const isExact = Array.isArray(value) && value.every((item) => isRecord(item) && hasExactly(item, names));
    return items && isExact && new Set(items.map(({ id }) => id)).size === items.length ? items : null;
  };
};

const INPUT = { id: readInputId, label: words(80), required: readFlag };
const ACTION = {
  id: words(64),
  label: words(80),
  description: words(300),
  inputs: listOfExact<Shaped<typeof INPUT>>(INPUT, 8),
};

/** One error makes all of them invalid. */
export const parseAgentActions: Reader<readonly AgentAction[]> = listOfExact<AgentAction>(ACTION, 8);
