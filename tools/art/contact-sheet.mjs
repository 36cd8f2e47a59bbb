import { fileURLToPath } from 'node:url';
import sharp from 'sharp';

const GROUNDS = { light: '#ffffff', dark: '#101514' };
const WIDTH = 1280;

/** All pictures side by side, as they are shipped, on the grounds of both themes: to be looked at before they go out. */
export async function writeContactSheets(name, files, size) {
  const columns = Math.floor(WIDTH / size);
  const height = Math.ceil(files.length / columns) * size;
  const tiles = await Promise.all(
    files.map(async (file, index) => ({
      input: await sharp(fileURLToPath(file)).resize(size, size).png().toBuffer(),
      left: (index % columns) * size,
      top: Math.floor(index / columns) * size,
    })),
  );
  for (const [theme, background] of Object.entries(GROUNDS)) {
    const sheet = new URL(`contact-sheets/${name}-${theme}.webp`, import.meta.url);
    await sharp({ create: { width: WIDTH, height, channels: 3, background } })
      .composite(tiles)
      .webp({ quality: 85 })
      .toFile(fileURLToPath(sheet));
  }
}
