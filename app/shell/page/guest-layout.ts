import type { ElementLayout } from '../guest-messages';

/**
 * Reports the element's size, the screen's resolution and whether the element is visible, whenever one of
 * them changes. `probe` is a child element that inherits the element's visibility. Returns a function that
 * stops the reports.
 */
export function watchLayout(
  element: HTMLElement,
  probe: HTMLElement,
  onChange: (layout: ElementLayout) => void,
): () => void {
  let isOnScreen = false;
  let size: Pick<ElementLayout, 'width' | 'height'> | null = null;
  let lastReport = '';
  /**
   * A media query for the current resolution. It only reports that the resolution is no longer the same, and
   * then has to be replaced.
   */
  let resolution: MediaQueryList | null = null;
  const update = () => {
    const { clientWidth, clientHeight } = element;
    // An element without a size is hidden. Its page keeps the size that it had before.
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
  // There is no event for changes of `visibility`, but one for the end of its transition, however short that
  // is.
  probe.addEventListener('transitionend', update);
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
    probe.removeEventListener('transitionend', update);
    document.removeEventListener('visibilitychange', update);
    resolution?.removeEventListener('change', watchResolution);
    window.removeEventListener('resize', watchResolution);
  };
}
