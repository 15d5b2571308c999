import { type CSSProperties, type RefObject, useLayoutEffect, useState } from 'react';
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

const CORNER_HEIGHT = '--corner-height';

/**
 * What was told last, and by which controls. Those of the next chat mostly have the same height: it
 * begins with this, as any change has all that is on its page drawn anew.
 */
let latest: { controls: Element | null; style: CSSProperties } = { controls: null, style: {} };

/** Tells the styles how high the controls under the transcript are. Returns those to begin with. */
export function useChatOverlayOffsets(
  controls: RefObject<HTMLElement | null>,
  conversation: RefObject<HTMLElement | null>,
): CSSProperties {
  const [style] = useState(latest.style);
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
      const told = {
        '--chat-scroll-clearance': `${clearance}px`,
        '--chat-controls-offset': `${offset}px`,
      };
      for (const [name, value] of Object.entries(told)) block.style.setProperty(name, value);
      row?.style.setProperty('--browser-dock-inset', `${offset + DOCK_MARGIN}px`);
      document.documentElement.style.setProperty(CORNER_HEIGHT, `${cornerHeight}px`);
      latest = { controls: element, style: told as CSSProperties };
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
      requestAnimationFrame(() => {
        if (latest.controls === element)
          document.documentElement.style.removeProperty(CORNER_HEIGHT);
      });
    };
  }, [controls, conversation]);
  return style;
}
