/** A house in a field, with the time on it: no two photos are alike. */
export async function drawPhoto(quality: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(1600, 1200);
  const pen = canvas.getContext('2d')!;
  const fill = (colour: string, ...box: [x: number, y: number, width: number, height: number]) => {
    pen.fillStyle = colour;
    pen.fillRect(...box);
  };
  // Later shapes cover earlier ones, so the order runs from sky to door. The sky's 700 and the
  // field's 500 fill the height of 1200.
  fill('#9fc6e8', 0, 0, 1600, 700);
  fill('#7fa35b', 0, 700, 1600, 500);
  fill('#c98f62', 500, 480, 600, 420);
  fill('#5b3a29', 740, 660, 120, 240);
  pen.fillStyle = '#8c3b2e';
  pen.beginPath();
  // The roof rests on the top of the wall at 480 and juts out 60 on either side; fill closes the
  // triangle.
  pen.moveTo(440, 480);
  pen.lineTo(800, 240);
  pen.lineTo(1160, 480);
  pen.fill();
  pen.fillStyle = '#fff';
  pen.font = '64px sans-serif';
  pen.fillText(new Date().toISOString(), 60, 1120);
  return canvas.convertToBlob({ type: 'image/jpeg', quality });
}

const SAMPLE_RATE = 8000;

/** A quiet tone of that length as a WAV file. */
export function recordTone(seconds: number): Blob {
  // One byte per sample makes this both the sample count and the data size: half a second gives
  // 4000. It is at least 1, so even a recording of no length has a sample.
  const length = Math.max(1, Math.round(seconds * SAMPLE_RATE));
  const header = new DataView(new ArrayBuffer(44));
  const write = (at: number, text: string) => {
    for (let index = 0; index < text.length; index++) header.setUint8(at + index, text.charCodeAt(index));
  };
  write(0, 'RIFF');
  // Counts what follows the first 8 bytes: 36 more of the header, then the samples. The true asks
  // for little-endian.
  header.setUint32(4, 36 + length, true);
  write(8, 'WAVEfmt ');
  header.setUint32(16, 16, true);
  // One channel of eight bits.
  header.setUint16(20, 1, true);
  header.setUint16(22, 1, true);
  header.setUint32(24, SAMPLE_RATE, true);
  header.setUint32(28, SAMPLE_RATE, true);
  header.setUint16(32, 1, true);
  header.setUint16(34, 8, true);
  write(36, 'data');
  header.setUint32(40, length, true);
  // Eight-bit samples are unsigned with silence at 128, so these swing between 88 and 168.
  const samples = Uint8Array.from(
    { length },
    (_, index) => 128 + 40 * Math.sin((index * 440 * 2 * Math.PI) / SAMPLE_RATE),
  );
  return new Blob([header, samples], { type: 'audio/wav' });
}
