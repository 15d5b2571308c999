import { useRef, useState } from 'react';
import type { AnimatedIconHandle } from './animated-icon';

/** Plays an icon while the pointer is anywhere on the control around it. */
export function useAnimatedIconHover() {
  const ref = useRef<AnimatedIconHandle>(null);
  const [hoverProps] = useState(() => ({
    onMouseEnter: () => ref.current?.startAnimation(),
    onMouseLeave: () => ref.current?.stopAnimation(),
  }));
  return { ref, hoverProps };
}
