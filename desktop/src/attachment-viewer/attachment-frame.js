/** Shows the one attachment that this page's fragment names. */

const MEDIA_ORIGIN = 'https://attachment.invalid';
const ELEMENTS = new Map([
  ['image', 'img'],
  ['audio', 'audio'],
  ['video', 'video'],
]);

const heading = /** @type {HTMLElement} */ (document.querySelector('h1'));
const message = /** @type {HTMLElement} */ (document.querySelector('[role=status]'));
const preview = /** @type {HTMLElement} */ (document.querySelector('section'));

const asked = new URLSearchParams(location.hash.slice(1));
const id = asked.get('id') ?? '';
const element = ELEMENTS.get(asked.get('kind') ?? '');

if (element && /^[0-9a-f]{64}$/.test(id)) show(element, `${MEDIA_ORIGIN}/${id}`, asked.get('name') ?? 'Attachment');
else message.textContent = 'This attachment cannot be previewed. PDF and other documents remain save-only.';

addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') close();
});

/** @param {string} tag @param {string} address @param {string} name */
function show(tag, address, name) {
  heading.textContent = name;
  document.title = name;

  const media = /** @type {HTMLImageElement | HTMLMediaElement} */ (document.createElement(tag));
  media.setAttribute('aria-label', name);
  if (media instanceof HTMLMediaElement) {
    media.controls = true;
    media.preload = 'auto';
    media.toggleAttribute('playsinline', tag === 'video');
  } else {
    media.alt = name;
  }

  const shown = () => {
    message.textContent = '';
    media.hidden = false;
  };
  media.hidden = true;
  media.addEventListener(tag === 'img' ? 'load' : 'loadedmetadata', shown);
  media.addEventListener('error', () => {
    message.textContent = 'This attachment could not be opened.';
  });
  preview.append(media);
  media.src = address;

  // A player goes on holding what it has read until it is told to load nothing.
  const release = () => {
    media.removeAttribute('src');
    if (media instanceof HTMLMediaElement) media.load();
  };
  addEventListener('pagehide', release, { once: true });
}
