/*
 * Drives the reporter with fake timers through three situations in turn: a short output, one that
 * is far too long, and one that is discarded before its report. Each check empties `told` with
 * `splice`, so the next sees only new reports.
 */
import { expect, it, vi } from 'vitest';
import { OutputReporter, type PrintedText } from './output-reporter';

it('the output of a command is reported after a short delay, without its beginning if it is too long', () => {
  vi.useFakeTimers();
  const told: PrintedText[] = [];
  const output = new OutputReporter(
    (text) => text.replaceAll('sk-secret', '[redacted]'),
    (printed) => told.push(printed),
  );
  const print = (text: string, observedSize: number) => output.add({ text, observedSize });
  print('key=sk-secret\n', 14);
  print('careful\n', 22);
  vi.advanceTimersByTime(50);
  // The size stays 14 although the redacted text is longer, because it counts what the command
  // printed.
  expect(told.splice(0)).toEqual([
    { text: 'key=[redacted]\n', observedSize: 14 },
    { text: 'careful\n', observedSize: 22 },
  ]);

  // The limit of 256 * 1024 characters has room for four pieces of 65,536, so only pieces 97 to
  // 100 remain, recognizable by their last digits.
  for (let count = 1; count <= 100; count++) print(`${count % 10}`.repeat(65_536), count * 65_536);
  vi.advanceTimersByTime(50);
  expect(told.splice(0).map(({ text, observedSize }) => [text[0], observedSize / 65_536])).toEqual([
    ['7', 97],
    ['8', 98],
    ['9', 99],
    ['0', 100],
  ]);

  // Discarding also clears the timer, so nothing arrives after the delay.
  print('in the summary', 7_000_000);
  output.discard();
  vi.advanceTimersByTime(50);
  expect(told).toEqual([]);
  vi.useRealTimers();
});
