import { concatBytes, fromHex, toHex } from '../lib/crypto/bytes.ts';
import { verifyEd25519 } from '../lib/crypto/ed25519.ts';
import { sha256 } from '../lib/crypto/hash.ts';
import type { LinkAnswer } from '../lib/device-link/ports.ts';
import { numberBytes, readNumber, signedText } from '../lib/mls/engine/witness-messages.ts';
import type { NodeKey } from './box.ts';
import type { Journal } from './event-journal.ts';

/** The fields that the keeper of a home server types on its command line, as 64 hex digits each. */
export type Enrolment = {
  readonly subject: string;
  readonly installation: string;
  readonly writer: string;
  readonly digest: string;
};

type Known = {
  readonly installation: string;
  readonly writer: string;
  /** As a text, as the digest: so it stands in the journal. */
  readonly number: string;
  readonly digest: string;
  readonly isRetired: boolean;
};

/** What the witness knows of a subject from then on. */
export type Witnessed = readonly [subject: string, known: Known];

const REFUSED: LinkAnswer = { status: 403, body: new Uint8Array(), witnessRefused: true };

export type Witness = ReturnType<typeof createWitness>;

/** The command, as the keeper of the home server types it there. */
export function runKeeperCommand(witness: Witness, command: string): void {
  const [, deed, rest = ''] = /^yarneld witness (enrol|retire) (.+)$/.exec(command.trim()) ?? [];
  const named = Object.fromEntries(
    [...rest.matchAll(/--([a-z-]+) ([0-9a-f]{64})/g)].map(([, name, key]) => [name, key]),
  );
  const { subject, installation, writer, 'initial-digest': digest } = named;
  if (deed === 'enrol' && subject && installation && writer && digest) {
    witness.enrol({ subject, installation, writer, digest });
  } else if (deed === 'retire' && subject) witness.retire(subject);
  else throw new Error('This is no command for a witness.');
}

/** A witness as home servers have one: for each subject it knows the newest state, and the key that may write it. */
export function createWitness(node: NodeKey, journal?: Journal<Witnessed>) {
  let subjects = new Map<string, Known>(journal?.read().values);
  journal?.rewrite(subjects);

  function note(subject: string, known: Known): void {
    subjects.set(subject, known);
    journal?.append([subject, known]);
  }

  function receipt(request: Uint8Array, subject: Uint8Array, known: Known, isTaken: boolean): LinkAnswer {
    const outcome = known.isRetired ? 2 : isTaken ? 0 : 1;
    const told = concatBytes(
      Uint8Array.of(1, outcome),
      numberBytes(BigInt(known.number)),
      fromHex(known.digest),
      sha256(request),
      subject,
    );
    const body = concatBytes(told, node.sign(signedText(told)));
    return { status: [200, 409, 410][outcome] as number, body };
  }

  /** States that the witness has signed itself, before its disk went back to an older one. */
  function remind(request: Uint8Array, writer: string): LinkAnswer {
    const old = request.subarray(2);
    const subject = old.subarray(74, 106);
    const known = subjects.get(toHex(subject));
    if (!known || known.writer !== writer || !verifyEd25519(old.subarray(106), signedText(old), node.bytes))
      return REFUSED;
    const number = readNumber(old, 2);
    if (number <= BigInt(known.number)) return receipt(request, subject, known, false);
    const next = { ...known, number: String(number), digest: toHex(old.subarray(10, 42)) };
    note(toHex(subject), next);
    return receipt(request, subject, next, true);
  }

  return {
    enrol({ subject, installation, writer, digest }: Enrolment): void {
      if (subjects.has(subject)) throw new Error('This subject is known already.');
      note(subject, { installation, writer, number: '0', digest, isRetired: false });
    },

    retire(subject: string): void {
      const known = subjects.get(subject);
      if (!known) throw new Error('This subject is not known.');
      note(subject, { ...known, isRetired: true });
    },

    /** Its disk. What it gives puts the witness back to how it was. */
    backUp(): () => void {
      const copy = new Map(subjects);
      return () => {
        subjects = new Map(copy);
      };
    },

    /** `writer` is known from the link by which the request came. */
    answer(request: Uint8Array, writer: string): LinkAnswer {
      if (request[1] === 3) return remind(request, writer);
      const [subject, installation] = [request.subarray(2, 34), toHex(request.subarray(34, 66))];
      const known = subjects.get(toHex(subject));
      if (!known || known.writer !== writer || known.installation !== installation) return REFUSED;
      if (request[1] === 1) return receipt(request, subject, known, true);
      const [number, digest] = [readNumber(request, 98), toHex(request.subarray(106, 138))];
      const isNext = number === BigInt(known.number) && digest === known.digest;
      if (known.isRetired || !isNext) return receipt(request, subject, known, false);
      const next = { ...known, number: String(number + 1n), digest: toHex(request.subarray(138)) };
      note(toHex(subject), next);
      return receipt(request, subject, next, true);
    },
  };
}
