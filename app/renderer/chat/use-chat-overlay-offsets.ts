import { type RefObject, useLayoutEffect } from 'react';
import { observeSize } from '../kit';

/** Between the floating controls and what stands above them, and below. */
const DOCK_MARGIN = 32;
/** Marks what lies over the transcript and would else push away what floats above the controls. */
const OVERLAY = '[data-overlay-extent]';

export function overlayOffsets(controlsHeight: number, overlayHeights: readonly number[]) {
  const covered = overlayHeights.reduce((sum, height) => sum + height, 0);
  return {
    /** What the end of the transcript has to be clear of. */
    clearance: Math.max(0, Math.ceil(controlsHeight)),
    offset: Math.max(0, Math.ceil(controlsHeight - covered)),
  };
}

/** Messages of the window come up in this corner, which the controls may reach. */
const MESSAGE_CORNER = { width: 380, height: 80 };

/** Where it ends up, also while the page still slides. */
function rightEdgeOf(element: HTMLElement): number {
  let edge = element.offsetWidth;
  for (let at: Element | null = element; at instanceof HTMLElement; at = at.offsetParent) {
    edge += at.offsetLeft;
  }
  return edge;
}

function heightInCorner(controls: HTMLElement): number {
  const { top, bottom, height } = controls.getBoundingClientRect();
  const isThere =
    height > 0 &&
    rightEdgeOf(controls) > window.innerWidth - MESSAGE_CORNER.width &&
    bottom > window.innerHeight - MESSAGE_CORNER.height;
  return isThere ? Math.ceil(window.innerHeight - top) : 0;
}

const heightOf = (element: Element) => element.getBoundingClientRect().height;

/** Tells the styles how high the controls under the transcript are. */
export function useChatOverlayOffsets(
  controls: RefObject<HTMLElement | null>,
  conversation: RefObject<HTMLElement | null>,
): void {
  useLayoutEffect(() => {
    const element = controls.current;
    const block = conversation.current;
    if (!element || !block) return;
    // The panel beside the chat lies under the controls when it fills the page.
    const row = block.parentElement;
    let overlays: Element[] = [];
    let stopObserving = () => {};

    const publish = () => {
      // All is measured before the styles change: else the browser lays out the whole page once more.
      const { clearance, offset } = overlayOffsets(heightOf(element), overlays.map(heightOf));
      const cornerHeight = heightInCorner(element);
      block.style.setProperty('--chat-scroll-clearance', `${clearance}px`);
      block.style.setProperty('--chat-controls-offset', `${offset}px`);
      row?.style.setProperty('--browser-dock-inset', `${offset + DOCK_MARGIN}px`);
      document.documentElement.style.setProperty('--corner-height', `${cornerHeight}px`);
    };
    const collect = () => {
      const found = [...element.querySelectorAll(OVERLAY)];
      const isSame =
        found.length === overlays.length && found.every((one, i) => one === overlays[i]);
      if (isSame) return;
      overlays = found;
      stopObserving();
      stopObserving = observeSize([element, block, ...found], publish);
      publish();
    };
    stopObserving = observeSize([element, block], publish);
    publish();
    collect();
    const mutations = new MutationObserver(collect);
    mutations.observe(element, { childList: true, subtree: true });
    return () => {
      mutations.disconnect();
      stopObserving();
      block.style.removeProperty('--chat-scroll-clearance');
      block.style.removeProperty('--chat-controls-offset');
      row?.style.removeProperty('--browser-dock-inset');
      document.documentElement.style.removeProperty('--corner-height');
    };
  }, [controls, conversation]);
}
