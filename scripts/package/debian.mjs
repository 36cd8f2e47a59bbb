import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { fillFolder } from './folder.mjs';

const ARCHITECTURES = { x64: 'amd64', arm64: 'arm64' };

/** Found in the system's menu, and updated by its package manager. */
export async function makeDebianPackage(options) {
  const { root, work, version, arch, out, light, load, host } = options;
  const { DESKTOP_ENTRY } = await load('desktop/src/shell/linux/desktop-entry.ts');
  const { menuEntry } = await load('desktop/src/shell/linux/menu-entry.ts');
  // a package names its maker; only with a host is there an address for mail
  const maker = host ? `Quendle <packages@${host}>` : 'Quendle';
  const id = DESKTOP_ENTRY.replace(/\.desktop$/, '');
  const put = (path, write) => {
    mkdirSync(dirname(join(work, path)), { recursive: true });
    write(join(work, path));
  };
  const text = (path, content) => put(path, (file) => writeFileSync(file, content));
  const copy = (path, from) => put(path, (file) => copyFileSync(join(root, from), file));

  const resources = fillFolder(join(work, 'opt/Quendle'), options);
  copyFileSync(join(root, 'linux/apparmor-profile'), join(resources, 'apparmor-profile'));
  // by this the program knows who updates it
  writeFileSync(join(resources, 'quendle-version'), `${version}\n`);
  put('usr/bin/quendle', (file) => symlinkSync('/opt/Quendle/quendle', file));
  text(`usr/share/applications/${DESKTOP_ENTRY}`, menuEntry({ program: '/opt/Quendle/quendle', icon: id }));
  copy(`usr/share/icons/hicolor/512x512/apps/${id}.png`, 'web/public/pwa-512x512.png');
  copy(`usr/share/icons/hicolor/scalable/apps/${id}.svg`, 'web/public/icon.svg');
  const licences = ['LICENSE', 'THIRD-PARTY.txt'].map((name) => readFileSync(join(resources, name), 'utf8'));
  text('usr/share/doc/quendle/copyright', licences.join('\n'));
  put('usr/share/doc/quendle/changelog.gz', (file) => writeFileSync(file, gzipSync(changelog(version, maker))));
  copy('DEBIAN/postinst', 'linux/postinst');
  copy('DEBIAN/postrm', 'linux/postrm');

  execFileSync('chmod', ['-R', 'u=rwX,go=rX', work]);
  const [kilobytes] = execFileSync('du', ['-sk', '--apparent-size', work], { encoding: 'utf8' }).split('\t');
  text(
    'DEBIAN/control',
    `Package: quendle
Version: ${version}
Architecture: ${ARCHITECTURES[arch]}
Maintainer: ${maker}
${host ? `Homepage: https://${host}\n` : ''}Section: net
Priority: optional
Installed-Size: ${kilobytes}
Depends: chromium (>= 133) | google-chrome-stable (>= 133), xdg-utils, libc6 (>= 2.28), libstdc++6
Recommends: chromium-sandbox, gnome-keyring
Description: encrypted rooms, private chats, calls and shared boards
 For people who hold Nostr keys. Rooms travel as signed, encrypted events over
 relays, files as encrypted blobs, calls from person to person.
`,
  );
  const file = join(out, `quendle_${version}_${ARCHITECTURES[arch]}.deb`);
  const compression = light ? ['-Zgzip', '-z1'] : ['-Zxz'];
  execFileSync('dpkg-deb', ['--root-owner-group', ...compression, '--build', work, file], { stdio: 'ignore' });
  return file;
}

/** What is new stands in the program itself. */
const changelog = (version, maker) => `quendle (${version}) stable; urgency=medium

  * Version ${version}.

 -- ${maker}  ${new Date(process.env.SOURCE_DATE_EPOCH * 1000).toUTCString().replace('GMT', '+0000')}
`;
