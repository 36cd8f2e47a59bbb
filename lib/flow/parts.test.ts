import { expect, test } from 'vitest';
import { furnish, offer, part } from './parts.ts';

type House = { readonly name: string };

test('each life has its own parts, made once and before those that need them, wherever they stand in the list', () => {
  const made: string[] = [];
  const water = offer<House, string>('water');
  const well = water.by(({ name }) => {
    made.push('well');
    return `water of the ${name}`;
  });
  const kitchen = part('kitchen', (house: House) => {
    const text = `kitchen with ${water.of(house)}`;
    made.push('kitchen');
    return text;
  });
  const [mill, barn] = [{ name: 'mill' }, { name: 'barn' }];
  furnish(mill, [kitchen, (house) => made.push(`roof of the ${house.name}`), well]);
  expect(made).toEqual(['well', 'kitchen', 'roof of the mill']);
  expect(() => kitchen.of(barn)).toThrow(expect.objectContaining({ cause: new Error('No part offers this: water') }));
  furnish(barn, [well]);
  expect([mill, barn].map(kitchen.of)).toEqual(['kitchen with water of the mill', 'kitchen with water of the barn']);
});

test('two parts may use each other later, but not to be made', () => {
  const door = offer<House, { open(): string }>('door');
  const key = part('key', (house: House) => ({ turn: () => door.of(house).open() }));
  const opened = { open: () => 'open' };
  const house = { name: 'house' };
  furnish(house, [key, door.by(() => opened)]);
  expect(key.of(house).turn()).toBe('open');
  const needsKey = door.by((of) => (key.of(of).turn() ? opened : opened));
  expect(() => furnish({ name: 'other' }, [key, needsKey])).toThrow(
    expect.objectContaining({ cause: new Error('This part needs itself to be made: door') }),
  );
});
