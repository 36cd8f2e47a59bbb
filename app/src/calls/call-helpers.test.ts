import { expect, test } from 'vitest';
import {
  createCandidateReport,
  type IceCandidate,
  type Reachability,
  reflexiveMappingKey,
} from './candidate-report.ts';
import { offersMember, offersOperation } from './engine-offers.ts';
import { bitsPerSecond, nonNegativeStat } from './link-numbers.ts';

const candidate: IceCandidate = {
  type: 'srflx',
  address: '203.0.113.7',
  port: 5000,
  transport: 'udp',
  foundation: '7',
  obfuscated: false,
};

test('each call has a report of its own', () => {
  const reading = {
    parse: (line: unknown) => (line === 'public' ? candidate : null),
    classify: (all: readonly IceCandidate[]) =>
      ({ reachability: all.length > 0 ? 'public' : 'unknown', reflexive: all.length }) as Reachability,
  };
  const office = createCandidateReport(reading);
  expect([office.add('public'), office.add('public'), office.add('')]).toEqual([true, true, false]);
  expect(office.report).toMatchObject({ reachability: 'public', reflexive: 2 });
  expect(createCandidateReport(reading).report.reachability).toBe('unknown');
});

test('outside addresses belong to the inside address that they name', () => {
  expect(reflexiveMappingKey(candidate)).toBe('foundation:7');
  expect(reflexiveMappingKey({ ...candidate, relatedAddress: '10.0.0.2' })).toBe('10.0.0.2:');
  expect(reflexiveMappingKey({ ...candidate, relatedAddress: '10.0.0.2', relatedPort: 0 })).toBe('10.0.0.2:0');
});

test('senseless counters neither raise a rate nor make it negative', () => {
  expect([-5, Number.POSITIVE_INFINITY, Number.NaN, '12', undefined, 12].map(nonNegativeStat)).toEqual([
    0, 0, 0, 0, 0, 12,
  ]);
  expect(bitsPerSecond(500, 1500, 1)).toBe(8000);
  expect(bitsPerSecond(1500, 500, 1)).toBe(0);
});

test('an engine is asked for what it has without being touched', () => {
  class Sender {
    get transform(): never {
      throw new TypeError('Illegal invocation');
    }
    createEncodedStreams() {}
  }
  class OwnSender extends Sender {}
  expect([offersMember(OwnSender, 'transform'), offersOperation(OwnSender, 'createEncodedStreams')]).toEqual([
    true,
    true,
  ]);
  expect([offersOperation(OwnSender, 'transform'), offersMember(undefined, 'transform')]).toEqual([false, false]);
});
