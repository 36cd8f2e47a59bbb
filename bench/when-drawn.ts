/** For the page: gives the time at which a picture was drawn in which `log`, the conversation, is as wanted. */
export const whenDrawn = (isAsWanted: string): string => `new Promise((done) => {
  const log = document.getElementById('chatLog');
  const observer = new MutationObserver(() => {
    if (!(${isAsWanted})) return;
    observer.disconnect();
    // the task after a frame's callbacks runs when that frame has been drawn
    requestAnimationFrame(() => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => done(Date.now());
      port2.postMessage(null);
    });
  });
  observer.observe(log, { childList: true, subtree: true, characterData: true });
})`;
