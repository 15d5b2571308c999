// Draws the animated images that are shown while an agent works. With CSS animations, the page would have to do work
// for each frame, which would slow it down while a response arrives.
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { crc32, deflateSync } from 'node:zlib';
import { dotMatrixTimings } from '../app/renderer/kit/dot-matrix-timings';

const FRAMES_PER_SECOND = 60;

type Motion = {
  width: number;
  height: number;
  cycleMs: number;
  /** Returns the opacity of a pixel at a moment of the cycle. Both the opacity and `moment` are from 0 to 1. */
  shown(x: number, y: number, moment: number): number;
};

function chunk(type: string, ...parts: Buffer[]) {
  const body = Buffer.concat([Buffer.from(type), ...parts]);
  return Buffer.concat([numbers(body.length - type.length), body, numbers(crc32(body))]);
}

function numbers(...values: number[]) {
  const bytes = Buffer.alloc(4 * values.length);
  values.forEach((value, index) => {
    bytes.writeUInt32BE(value, 4 * index);
  });
  return bytes;
}

function pixels({ width, height, shown }: Motion, moment: number) {
  const bytes: number[] = [];
  for (let y = 0; y < height; y++) {
    // Starts the row with the PNG filter type 0, which stands for unfiltered data.
    bytes.push(0);
    for (let x = 0; x < width; x++) bytes.push(0, Math.round(255 * shown(x, y, moment)));
  }
  return deflateSync(Buffer.from(bytes), { level: 9 });
}

/** Creates an animated PNG with a gray channel and an alpha channel. */
function draw(motion: Motion) {
  const { width, height, cycleMs } = motion;
  const frameCount = Math.round((cycleMs * FRAMES_PER_SECOND) / 1000);
  // The duration of a frame as a fraction (1/60 of a second), followed by two options for drawing.
  const delay = Buffer.from([0, 1, 0, FRAMES_PER_SECOND, 0, 0]);
  const frames: Buffer[] = [];
  let sequence = 0;
  // Each frame has a header (fcTL) and pixels (fdAT). The first frame's pixels are in IDAT, as in an ordinary PNG.
  for (let frame = 0; frame < frameCount; frame++) {
    frames.push(chunk('fcTL', numbers(sequence++, width, height, 0, 0), delay));
    const data = pixels(motion, frame / frameCount);
    frames.push(frame === 0 ? chunk('IDAT', data) : chunk('fdAT', numbers(sequence++), data));
  }
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', numbers(width, height), Buffer.from([8, 4, 0, 0, 0])),
    chunk('acTL', numbers(frameCount, 0)),
    ...frames,
    chunk('IEND'),
  ]);
}

/**
 * Returns the brightness of a dot at a moment of its cycle. It is dark first, gradually lights up, and gradually goes
 * dark again.
 */
function cellLight(moment: number) {
  const gently = (fraction: number) =>
    (1 - Math.cos(Math.PI * Math.min(1, Math.max(0, fraction)))) / 2;
  return 0.15 + 0.85 * (gently(moment / 0.18) - gently((moment - 0.42) / 0.2));
}

const spinners = (['drive', 'orbit'] as const).map((variant) => {
  const { cycleMs, delaysMs } = dotMatrixTimings[variant];
  const shown: Motion['shown'] = (x, y, moment) => {
    const delay = delaysMs[3 * y + x] ?? null;
    return delay === null ? 0.07 : cellLight((moment - delay / cycleMs + 1) % 1);
  };
  return [`dot-matrix-${variant}`, { width: 3, height: 3, cycleMs, shown }] as const;
});

/**
 * The animation of a highlight that moves across a text. It is three fifths as wide as the text, and brightest in its
 * middle.
 */
const passingLight: Motion = {
  width: 48,
  height: 1,
  cycleMs: 1400,
  shown(x, _, moment) {
    const fromMiddle = Math.abs((x + 0.5) / 48 - 2 * moment + 0.5);
    return Math.max(0, 1 - fromMiddle / 0.3);
  },
};

/**
 * A rotating arc with round ends, which covers a third of a circle. It is drawn at three times its displayed size.
 */
const turningArc: Motion = {
  width: 48,
  height: 48,
  cycleMs: 1000,
  shown(x, y, moment) {
    const [dx, dy] = [(x + 0.5) / 3 - 8, (y + 0.5) / 3 - 8];
    const angle = (Math.atan2(dy, dx) / (2 * Math.PI) - moment + 2) % 1;
    const from = (end: number) => {
      const at = 2 * Math.PI * (end + moment);
      return Math.hypot(dx - 6 * Math.cos(at), dy - 6 * Math.sin(at));
    };
    const length = 12 / (2 * Math.PI * 6);
    const distance =
      angle < length ? Math.abs(Math.hypot(dx, dy) - 6) : Math.min(from(0), from(length));
    return Math.min(1, Math.max(0, 3 * (1 - distance) + 0.5));
  },
};

const motions = [
  ...spinners,
  ['passing-light', passingLight],
  ['turning-arc', turningArc],
] as const;
for (const [name, motion] of motions) {
  await writeFile(join('app/renderer/kit/motion', `${name}.png`), draw(motion));
}
