import type { LucideIcon } from 'lucide-react';
import { type Ref, useImperativeHandle, useRef } from 'react';
import { classNames } from './class-names';
import { prefersReducedMotion } from './media';

/** The animation of one part of an icon, or of the whole icon if `part` is undefined. */
export type IconMotion = {
  part?: number;
  frames: Keyframe[] | 'draw';
  ms: number;
  delayMs?: number;
};

export type AnimatedIconHandle = {
  startAnimation: () => void;
  stopAnimation: () => void;
};

export type AnimatedIconProps = {
  size?: number;
  /** Multiplies all durations and delays: 0.6 takes 60 % of the usual time. */
  duration?: number;
  /** Whether the icon animates while the pointer is on it. */
  animated?: boolean;
  className?: string;
  'aria-hidden'?: boolean;
  /** Passing a `ref` turns off the hover animation. The parent component must start the animation itself. */
  ref?: Ref<AnimatedIconHandle>;
};

const returnToRest = { duration: 120, easing: 'ease-out' };

function createDrawFrames(element: Element): Keyframe[] {
  const length = element instanceof SVGGeometryElement ? element.getTotalLength() : 0;
  return [
    { strokeDasharray: `${length}`, strokeDashoffset: length },
    { strokeDasharray: `${length}`, strokeDashoffset: 0 },
  ];
}

/** Creates a component for an icon with a short animation. */
export function createAnimatedIcon(Glyph: LucideIcon, motions: IconMotion[]) {
  return function AnimatedIcon({
    size = 16,
    duration = 1,
    animated = true,
    className,
    'aria-hidden': hidden = true,
    ref,
  }: AnimatedIconProps) {
    const svg = useRef<SVGSVGElement>(null);
    const playing = useRef<Animation[]>([]);

    const cancel = () => {
      for (const animation of playing.current) animation.cancel();
      playing.current = [];
    };
    const startAnimation = () => {
      cancel();
      const glyph = svg.current;
      if (!glyph || prefersReducedMotion()) return;
      playing.current = motions.flatMap(({ part, frames, ms, delayMs = 0 }) => {
        const element = part === undefined ? glyph : glyph.children[part];
        if (!element) return [];
        return element.animate(frames === 'draw' ? createDrawFrames(element) : frames, {
          duration: ms * duration,
          delay: delayMs * duration,
          easing: 'ease-in-out',
          fill: 'backwards',
        });
      });
    };
    const stopAnimation = () => {
      const moving = playing.current.flatMap((animation) => {
        const target = animation.effect instanceof KeyframeEffect && animation.effect.target;
        if (!target || animation.playState !== 'running') return [];
        const { transform, opacity } = getComputedStyle(target);
        return { target, from: { transform, opacity } };
      });
      cancel();
      for (const { target, from } of moving) target.animate([from, {}], returnToRest);
    };

    useImperativeHandle(ref, () => ({ startAnimation, stopAnimation }));
    const playsItself = animated && !ref;
    return (
      <Glyph
        ref={svg}
        size={size}
        strokeWidth={1.75}
        aria-hidden={hidden}
        className={classNames('animated-icon', className)}
        onMouseEnter={playsItself ? startAnimation : undefined}
        onMouseLeave={playsItself ? stopAnimation : undefined}
      />
    );
  };
}
