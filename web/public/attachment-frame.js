/** Shows the one file that the page hands over. This document has an origin of its own, and reaches nothing. */

const ELEMENTS = new Map([
  ['image', 'img'],
  ['audio', 'audio'],
  ['video', 'video'],
]);

const message = /** @type {HTMLElement} */ (document.querySelector('[role=status]'));

addEventListener('message', ({ source, data }) => {
  const tag = ELEMENTS.get(data?.kind);
  if (source !== parent || !tag || !(data.file instanceof Blob)) return;
  const media = document.createElement(tag);
  media.setAttribute('aria-label', String(data.name));
  if (media instanceof HTMLMediaElement) media.controls = true;
  const isShown = tag === 'img' ? 'load' : 'loadedmetadata';
  media.addEventListener(isShown, () => message.replaceChildren());
  media.addEventListener('error', () => {
    media.remove();
    message.textContent = 'This attachment could not be opened.';
  });
  media.src = URL.createObjectURL(data.file);
  document.body.append(media);
});
