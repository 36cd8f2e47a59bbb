import { execFileSync } from 'node:child_process';
import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { fillFolder } from './folder.mjs';

/** For any folder, without root. */
export function makeTarball(options) {
  const { work, version, arch, out, light } = options;
  const name = `Quendle-linux-${arch}`;
  fillFolder(join(work, name), options);
  const tar = join(work, 'tar');
  const plain = ['--sort=name', `--mtime=@${process.env.SOURCE_DATE_EPOCH}`, '--owner=0', '--group=0'];
  const modes = ['--numeric-owner', '--mode=u=rwX,go=rX', '--format=gnu'];
  execFileSync('tar', [...plain, ...modes, '-cf', tar, '-C', work, name]);
  execFileSync('gzip', ['-n', light ? '-1' : '-9', tar]);
  const file = join(out, `Quendle-${version}-linux-${arch}.tar.gz`);
  copyFileSync(`${tar}.gz`, file);
  return file;
}
