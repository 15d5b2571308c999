/*
 * Checks how volume levels are added over time and how frequency data becomes one level.
 */
import { expect, it } from 'vitest';
import { createSilentVolumeLevels, extendVolumeHistory, measureVolume } from './voice-levels';

it('adds one volume bar for every 60 ms, regardless of the time between frames', () => {
  const at = (wave: ReturnType<typeof createSilentVolumeLevels>, now: number) =>
    extendVolumeHistory(wave, now, () => 1);
  const loud = ({ levels }: ReturnType<typeof createSilentVolumeLevels>) =>
    levels.filter((level) => level === 1).length;
  const first = at(createSilentVolumeLevels(), 1000);
  expect(loud(first)).toBe(1);
  expect(loud(at(first, 1059))).toBe(1);
  // 130 ms after the first bar, two whole steps have passed. The time moves to 1120 and not to
  // 1130, so the remaining 10 ms count toward the next bar.
  const later = at(first, 1130);
  expect([loud(later), later.lastMeasuredAt, later.levels.length]).toEqual([3, 1120, 80]);
  expect(loud(at(first, 90_000))).toBe(80);
});

it('measures the volume of voice input on a scale from 0 to 1', () => {
  expect(measureVolume(null)).toBe(0.04);
  expect(measureVolume(new Uint8Array([0, 0]))).toBe(0);
  expect(measureVolume(new Uint8Array([255, 255]))).toBe(1);
});
