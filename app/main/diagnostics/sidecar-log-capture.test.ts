/*
 * Feeds chunks of output to the capture and compares the lines it writes, including lines that are
 * split, too long or dropped.
 */
import { expect, it } from 'vitest';
import { SidecarLogCapture } from './sidecar-log-capture';

function start() {
  const lines: string[] = [];
  // Long texts are replaced by their length to keep failure messages readable.
  const capture = new SidecarLogCapture((stream, level, text) => {
    lines.push(`${stream} ${level} ${text.length > 40 ? text.length : text}`);
  });
  const take = (...chunks: string[]) => {
    for (const chunk of chunks) capture.capture({ stream: 'stdout', chunk: Buffer.from(chunk) });
    // Returns the lines written so far and empties the list, so each call shows only new ones.
    return lines.splice(0);
  };
  return { capture, take, lines };
}

it('SidecarLogCapture splits the output into lines and recognizes their log levels', () => {
  const { capture, take, lines } = start();
  // The first tag in a line decides: `[ERROR]` wins over the later `[DEBUG]`.
  expect(take('abc', 'def\r\nx [ERROR] y [DEBUG]\n[WARNING] z\n')).toEqual([
    'stdout info abcdef',
    'stdout error x [ERROR] y [DEBUG]',
    'stdout warn [WARNING] z',
  ]);
  take('no end');
  capture.flush();
  expect(lines).toEqual(['stdout info no end']);
});

it('SidecarLogCapture truncates a line that is too long, and discards the rest of it', () => {
  const { take } = start();
  // Four chunks of 65,536 bytes exactly reach the limit of 262,144. The fifth exceeds it, which
  // writes the truncated line, and the other 155 are dropped.
  const megabytes = Array.from({ length: 160 }, () => 'x'.repeat(65_536));
  expect(take(...megabytes)).toEqual(['stdout info 262144']);
  expect(take('rest\nnext\n')).toEqual(['stdout info next']);
});

it('after SidecarLogCapture.discardPending was called, the rest of an incomplete log line is ignored', () => {
  const { capture, take } = start();
  take('begun');
  capture.discardPending();
  expect(take('tail\nnext\n')).toEqual(['stdout info next']);
});
