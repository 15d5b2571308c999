import type { ElementLayout } from '../guest-messages';

/**
 * Reports the element's size and visibility and the screen's resolution whenever one of them changes, until the
 * returned function is called. `visibilityProbe` is a child element that inherits the element's visibility.
 */
export function watchElementLayout(
  element: HTMLElement,
  visibilityProbe: HTMLElement,
  onChange: (layout: ElementLayout) => void,
): () => void {
  let isOnScreen = false;
  let size: Pick<ElementLayout, 'width' | 'height'> | null = null;
  let lastReport = '';
  /**
   * The media query that matches the current resolution. When the resolution changes, a query for the new one replaces
   * it.
   */
  let resolution: MediaQueryList | null = null;
  const update = () => {
    const { clientWidth, clientHeight } = element;
    // A hidden element has no size. The guest page then keeps its previous size.
    if (clientWidth > 0 && clientHeight > 0) size = { width: clientWidth, height: clientHeight };
    if (!size) return;
    const isShown =
      isOnScreen &&
      document.visibilityState === 'visible' &&
      element.checkVisibility({ visibilityProperty: true, opacityProperty: true });
    const layout = { ...size, scale: window.devicePixelRatio, isShown };
    const text = JSON.stringify(layout);
    if (text === lastReport) return;
    lastReport = text;
    onChange(layout);
  };

  const resizeObserver = new ResizeObserver(update);
  resizeObserver.observe(element);
  const intersectionObserver = new IntersectionObserver((entries) => {
    isOnScreen = entries.at(-1)?.isIntersecting === true;
    update();
  });
  intersectionObserver.observe(element);
  // Detects changes of the CSS property `visibility`, for which there is no event. The probe inherits the property and
  // has a very short transition, which fires `transitionend`.
  visibilityProbe.addEventListener('transitionend', update);
  document.addEventListener('visibilitychange', update);
  const watchResolution = () => {
    update();
    resolution?.removeEventListener('change', watchResolution);
    resolution = window.matchMedia(`(resolution: ${window.devicePixelRatio}dppx)`);
    resolution.addEventListener('change', watchResolution);
  };
  watchResolution();
  window.addEventListener('resize', watchResolution);
  return () => {
    resizeObserver.disconnect();
    intersectionObserver.disconnect();
    visibilityProbe.removeEventListener('transitionend', update);
    document.removeEventListener('visibilitychange', update);
    resolution?.removeEventListener('change', watchResolution);
    window.removeEventListener('resize', watchResolution);
  };
}
