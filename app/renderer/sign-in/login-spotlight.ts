/*
 * Moves the light on the login page towards the pointer with a damped spring, one animation frame
 * at a time. The pointer handlers only set the target and start the loop if it isn't running. Each
 * frame writes the position to two CSS properties of the page, until the light rests. The motion
 * is kept in a closure instead of React state, so moving the pointer renders nothing.
 */
import { type PointerEvent, useEffect, useMemo } from 'react';

/**
 * A position as a fraction of the page's size, from 0 at the left or top to 1 at the right or
 * bottom.
 */
interface Point {
  x: number;
  y: number;
}

interface Motion {
  position: Point;
  velocity: Point;
}

const REST: Point = { x: 0.5, y: 0.44 };
const GAIN = 0.16;
const DAMPING = 0.68;
const REST_THRESHOLD = 0.0005;

/**
 * Calculates the next frame of the light's movement. The light follows the pointer as if it were attached by a spring.
 */
export function calculateNextSpotlightFrame(
  { position, velocity }: Motion,
  target: Point,
): Motion & { isAtRest: boolean } {
  // From 1 to a target of 0.5 without velocity, this gives (0 + (0.5 - 1) * 0.16) * 0.68 =
  // -0.0544, so the next position is 0.9456.
  const accelerate = (axis: keyof Point) =>
    (velocity[axis] + (target[axis] - position[axis]) * GAIN) * DAMPING;
  const newVelocity = { x: accelerate('x'), y: accelerate('y') };
  const newPosition = { x: position.x + newVelocity.x, y: position.y + newVelocity.y };

  const distance = Math.abs(target.x - newPosition.x) + Math.abs(target.y - newPosition.y);
  const speed = Math.abs(newVelocity.x) + Math.abs(newVelocity.y);
  // Checks the speed too, because the light can pass over the target while still moving fast.
  if (distance < REST_THRESHOLD && speed < REST_THRESHOLD) {
    return { position: target, velocity: { x: 0, y: 0 }, isAtRest: true };
  }
  return { position: newPosition, velocity: newVelocity, isAtRest: false };
}

const clampFraction = (fraction: number) => Math.min(Math.max(fraction, 0), 1);

/** Animates the light on the login page, which follows the pointer. */
function createSpotlight() {
  let motion: Motion = { position: REST, velocity: { x: 0, y: 0 } };
  let target = REST;
  let frame = 0;

  const animate = (page: HTMLElement) => {
    const { isAtRest, ...next } = calculateNextSpotlightFrame(motion, target);
    motion = next;
    page.style.setProperty('--login-pointer-x', `${motion.position.x * 100}%`);
    page.style.setProperty('--login-pointer-y', `${motion.position.y * 100}%`);
    frame = isAtRest ? 0 : requestAnimationFrame(() => animate(page));
  };
  const moveTo = (page: HTMLElement, point: Point) => {
    // A running loop picks up the new target in its next frame and keeps its velocity, so the
    // light turns smoothly.
    target = point;
    if (!frame) frame = requestAnimationFrame(() => animate(page));
  };

  return {
    moveSpotlight({ currentTarget, clientX, clientY }: PointerEvent<HTMLElement>) {
      const { left, top, width, height } = currentTarget.getBoundingClientRect();
      moveTo(currentTarget, {
        x: clampFraction((clientX - left) / width),
        y: clampFraction((clientY - top) / height),
      });
    },
    resetSpotlight: ({ currentTarget }: PointerEvent<HTMLElement>) => moveTo(currentTarget, REST),
    stop() {
      cancelAnimationFrame(frame);
      // Zero means that no loop is running. Without this, `moveTo` would never start one again
      // after a cleanup.
      frame = 0;
    },
  };
}

export function useLoginSpotlight() {
  const spotlight = useMemo(createSpotlight, []);
  useEffect(() => spotlight.stop, [spotlight]);
  return spotlight;
}
