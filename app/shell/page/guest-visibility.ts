import type { ElementLayout } from '../guest-frames';

/**
 * Tells an element's size, the screen's resolution, and whether anybody can see the element. `probe`
 * is a part of it that inherits its visibility.
 */
export function watchLayout(
  element: HTMLElement,
  probe: HTMLElement,
  tell: (layout: ElementLayout) => void,
): () => void {
  let isOnScreen = false;
  let size: Pick<ElementLayout, 'width' | 'height'> | null = null;
  let told = '';
  /** Answers only whether the resolution is still the one it was asked for. */
  let resolution: MediaQueryList | null = null;
  const update = () => {
    const { clientWidth, clientHeight } = element;
    // An element without a box is hidden, and its page keeps the size that it had.
    if (clientWidth > 0 && clientHeight > 0) size = { width: clientWidth, height: clientHeight };
    if (!size) return;
    const isShown =
      isOnScreen &&
      document.visibilityState === 'visible' &&
      element.checkVisibility({ visibilityProperty: true, opacityProperty: true });
    const layout = { ...size, scale: window.devicePixelRatio, isShown };
    const text = JSON.stringify(layout);
    if (text === told) return;
    told = text;
    tell(layout);
  };

  const sizes = new ResizeObserver(update);
  sizes.observe(element);
  const places = new IntersectionObserver((entries) => {
    isOnScreen = entries.at(-1)?.isIntersecting === true;
    update();
  });
  places.observe(element);
  // Nothing tells of a change of `visibility` but a transition of it, however short.
  probe.addEventListener('transitionend', update);
  document.addEventListener('visibilitychange', update);
  const followResolution = () => {
    update();
    resolution?.removeEventListener('change', followResolution);
    resolution = window.matchMedia(`(resolution: ${window.devicePixelRatio}dppx)`);
    resolution.addEventListener('change', followResolution);
  };
  followResolution();
  window.addEventListener('resize', followResolution);
  return () => {
    sizes.disconnect();
    places.disconnect();
    probe.removeEventListener('transitionend', update);
    document.removeEventListener('visibilitychange', update);
    resolution?.removeEventListener('change', followResolution);
    window.removeEventListener('resize', followResolution);
  };
}
