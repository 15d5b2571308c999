import { useRef, useState } from 'react';
import type { AnimatedIconHandle } from './animated-icon';

/** Animates an icon while the pointer is anywhere on the control that contains it. */
export function useAnimatedIconHover() {
  const ref = useRef<AnimatedIconHandle>(null);
  const [hoverProps] = useState(() => ({
    onMouseEnter: () => ref.current?.startAnimation(),
    onMouseLeave: () => ref.current?.stopAnimation(),
  }));
  return { ref, hoverProps };
}
