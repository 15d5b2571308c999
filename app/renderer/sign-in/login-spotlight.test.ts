/*
 * Lets the light move from the top right corner to its resting point, and checks that it doesn't
 * jump and ends exactly there.
 */
import { expect, it } from 'vitest';
import { calculateNextSpotlightFrame } from './login-spotlight';

it('the spotlight effect on the sign-in page moves smoothly to the position of the mouse pointer', () => {
  const target = { x: 0.5, y: 0.44 };
  let motion = { position: { x: 1, y: 0 }, velocity: { x: 0, y: 0 }, isAtRest: false };
  let frames = 0;
  let last = motion.position.x;
  // The limit makes the test fail instead of running forever if the light never rests.
  while (!motion.isAtRest && frames < 300) {
    motion = calculateNextSpotlightFrame(motion, target);
    frames++;
    expect(Math.abs(motion.position.x - last)).toBeLessThan(0.1);
    last = motion.position.x;
  }
  expect(frames).toBeLessThan(120);
  expect(motion).toEqual({ position: target, velocity: { x: 0, y: 0 }, isAtRest: true });
});
