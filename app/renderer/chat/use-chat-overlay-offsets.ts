import { type CSSProperties, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { heightInCorner, observeSize, reserveCorner } from '../kit';
import { useLatest } from '../kit/use-latest';

/** The space above and below the floating controls. */
const DOCK_MARGIN = 32;
/**
 * Matches elements of the controls that cover the transcript. They must not move the elements that float above the
 * controls.
 */
const OVERLAY = '[data-overlay-extent]';

export function overlayOffsets(controlsHeight: number, overlayHeights: readonly number[]) {
  const covered = overlayHeights.reduce((sum, height) => sum + height, 0);
  return {
    /** The height of the controls, which must not cover the end of the transcript. */
    clearance: Math.max(0, Math.ceil(controlsHeight)),
    offset: Math.max(0, Math.ceil(controlsHeight - covered)),
  };
}

const getHeight = (element: Element) => element.getBoundingClientRect().height;

const createStyle = ({ clearance, offset }: ReturnType<typeof overlayOffsets>) => ({
  '--chat-scroll-clearance': `${clearance}px`,
  '--chat-controls-offset': `${offset}px`,
});

/** The height of an empty composer. */
const USUAL_HEIGHT = 110;

/**
 * The last published values. The next chat begins with them, because its controls usually have the same height and any
 * change renders the whole page again.
 */
let latest = createStyle(overlayOffsets(USUAL_HEIGHT, []));

const QUESTION = '.permission-request-card';

/**
 * Returns a function to call whenever the controls change. When a question is answered while the agent continues, it
 * keeps the question's space free. Otherwise the text would move down, and up again with the next question.
 */
function createSpaceKeeper(thread: HTMLElement | null) {
  let hasQuestion = false;
  let clearanceBefore = 0;
  /** The height of the transcript and the controls while the question was visible. */
  let end: number | null = null;
  return (clearance: number, asks: boolean, isWorking: boolean) => {
    if (!thread) return;
    if (!isWorking) end = null;
    else if (hasQuestion && !asks) end = getHeight(thread) + clearanceBefore;
    thread.style.minHeight = end === null ? '' : `${end - clearance}px`;
    hasQuestion = asks;
    clearanceBefore = clearance;
  };
}

/** Provides the height of the controls below the transcript as CSS properties. Returns their initial values. */
export function useChatOverlayOffsets(
  controls: RefObject<HTMLElement | null>,
  conversation: RefObject<HTMLElement | null>,
  isWorking: boolean,
): CSSProperties {
  const [style] = useState(latest as CSSProperties);
  const getIsWorking = useLatest(isWorking);
  const releaseSpace = useRef(() => {});
  useLayoutEffect(() => {
    const element = controls.current;
    const block = conversation.current;
    if (!element || !block) return;
    // In full screen, the side panel is below the controls.
    const panel = block.nextElementSibling as HTMLElement | null;
    let overlays: Element[] = [];
    let hasQuestion = false;
    let stopObserving = () => {};
    const thread = block.querySelector<HTMLElement>('.chat-thread');
    const keepSpace = createSpaceKeeper(thread);

    const publish = () => {
      // Everything is measured before the styles change, because otherwise the browser would lay out the whole page
      // again.
      const offsets = overlayOffsets(getHeight(element), overlays.map(getHeight));
      const cornerHeight = heightInCorner(element);
      keepSpace(offsets.clearance, hasQuestion, getIsWorking());
      const style = createStyle(offsets);
      for (const [name, value] of Object.entries(style)) block.style.setProperty(name, value);
      panel?.style.setProperty('--browser-dock-inset', `${offsets.offset + DOCK_MARGIN}px`);
      reserveCorner(element, cornerHeight);
      // In a new chat, the controls are higher and in the middle of the page.
      const isNew = block.classList.contains('chat-area--landing');
      if (!isNew) latest = style;
    };
    const collect = () => {
      const found = [...element.querySelectorAll(OVERLAY)];
      const asks = element.querySelector(QUESTION) !== null;
      const isSame =
        asks === hasQuestion &&
        found.length === overlays.length &&
        found.every((one, i) => one === overlays[i]);
      if (isSame) return;
      // Publishes immediately. With the observer alone, the question would briefly cover the text.
      hasQuestion = asks;
      overlays = found;
      stopObserving();
      stopObserving = observeSize([element, block, ...found], publish);
      publish();
    };
    stopObserving = observeSize([element, block], publish);
    publish();
    releaseSpace.current = () => {
      if (thread?.style.minHeight) publish();
    };
    collect();
    const mutations = new MutationObserver(collect);
    mutations.observe(element, { childList: true, subtree: true });
    return () => {
      mutations.disconnect();
      stopObserving();
      // By the next frame, the controls of the next chat are there, so that notifications don't move back and forth.
      requestAnimationFrame(() => reserveCorner(element, 0));
    };
  }, [controls, conversation, getIsWorking]);
  useLayoutEffect(() => {
    if (!isWorking) releaseSpace.current();
  }, [isWorking]);
  return style;
}
