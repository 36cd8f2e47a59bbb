import { unzipSync } from 'fflate';

const addresses = import.meta.glob<string>('./samples/*', { query: '?url', import: 'default', eager: true });

export const sampleNames: readonly string[] = Object.keys(addresses).map((path) => path.replace('./samples/', ''));

/** A file that another program made. `tools/samples/make_samples.py` makes them all. */
export async function sample(name: string): Promise<File> {
  const reply = await fetch(addresses[`./samples/${name}`] ?? '');
  return new File([await reply.arrayBuffer()], name, { lastModified: 1 });
}

/** The samples have this word in whatever they tell beside what they show. */
export const tattles = (bytes: Uint8Array): boolean =>
  new TextDecoder('latin1').decode(bytes).includes('Tattle') ||
  (bytes[0] === 0x50 && Object.values(unzipSync(bytes)).some(tattles));

export const bytesOf = async (file: Blob): Promise<Uint8Array<ArrayBuffer>> => new Uint8Array(await file.arrayBuffer());
