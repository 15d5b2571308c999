import { expect, it } from 'vitest';
import { levelOf, quietLevels, shiftLevels } from './voice-levels';

it('adds one volume bar for every 60 ms, regardless of the time between frames', () => {
  const at = (wave: ReturnType<typeof quietLevels>, now: number) => shiftLevels(wave, now, () => 1);
  const loud = ({ levels }: ReturnType<typeof quietLevels>) =>
    levels.filter((level) => level === 1).length;
  const first = at(quietLevels(), 1000);
  expect(loud(first)).toBe(1);
  expect(loud(at(first, 1059))).toBe(1);
  const later = at(first, 1130);
  expect([loud(later), later.shiftedAt, later.levels.length]).toEqual([3, 1120, 80]);
  expect(loud(at(first, 90_000))).toBe(80);
});

it('converts frequencies to a volume between silence and the maximum', () => {
  expect(levelOf(null)).toBe(0.04);
  expect(levelOf(new Uint8Array([0, 0]))).toBe(0);
  expect(levelOf(new Uint8Array([255, 255]))).toBe(1);
});
