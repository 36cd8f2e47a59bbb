/**
 * Run in a page, this puts somebody before its camera who is drawn: a sharp chequerboard behind them, and a face that the
 * cut-out takes for a person's.
 */
export const DRAWN_PERSON = `(() => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 480 });
  const ctx = canvas.getContext('2d');
  const oval = (colour, ...place) => {
    ctx.fillStyle = colour;
    ctx.beginPath();
    ctx.ellipse(...place, 0, 0, 7);
    ctx.fill();
  };
  setInterval(() => {
    ctx.fillStyle = '#fff';
    ctx.fillRect(0, 0, 640, 480);
    ctx.fillStyle = '#3a5';
    for (let x = 0; x < 640; x += 32) {
      for (let y = 0; y < 480; y += 32) {
        ctx.fillRect(x, y, 16, 16);
        ctx.fillRect(x + 16, y + 16, 16, 16);
      }
    }
    oval('#446', 320, 470, 170, 170);
    oval('#322', 320, 170, 85, 95);
    oval('#d9a78a', 320, 200, 70, 95);
    for (const x of [295, 345]) {
      oval('#fff', x, 185, 10, 6);
      oval('#222', x, 185, 5, 5);
    }
    oval('#a34', 320, 250, 22, 7);
  }, 33);
  const { mediaDevices } = navigator;
  const open = mediaDevices.getUserMedia.bind(mediaDevices);
  mediaDevices.getUserMedia = async (wanted) => (wanted.video ? canvas.captureStream(30) : open(wanted));
})()`;
