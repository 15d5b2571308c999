import { type CSSProperties, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { getToastOffset, moveToastsAboveControls, observeSize } from '../kit';
import { useLatest } from '../kit/use-latest';

/** The sum of the margins above and below the composer, in pixels. */
const DOCK_MARGIN = 32;
const OVERLAY = '[data-overlay-extent]';

export function calculateSpaceBelowTranscript(
  controlsHeightPx: number,
  overlayHeightsPx: readonly number[],
) {
  const covered = overlayHeightsPx.reduce((sum, height) => sum + height, 0);
  return {
    /** The full height of the controls. The transcript needs this much space at its end. */
    clearance: Math.max(0, Math.ceil(controlsHeightPx)),
    offset: Math.max(0, Math.ceil(controlsHeightPx - covered)),
  };
}

const getHeight = (element: Element) => element.getBoundingClientRect().height;

const createStyle = ({ clearance, offset }: ReturnType<typeof calculateSpaceBelowTranscript>) => ({
  '--chat-scroll-clearance': `${clearance}px`,
  '--chat-controls-offset': `${offset}px`,
});

/** The height of an empty composer. */
const USUAL_HEIGHT = 110;

let latest = createStyle(calculateSpaceBelowTranscript(USUAL_HEIGHT, []));

const QUESTION = '.permission-request-card';

/**
 * Keeps the space of an answered permission request free until the agent stops working, so that the transcript doesn't
 * jump with every request.
 */
function createSpaceKeeper(thread: HTMLElement | null) {
  let previousHadRequest = false;
  let previousClearance = 0;
  // The height to keep after a permission request was answered, so that the transcript doesn't jump when the request
  // disappears.
  let heightToKeep: number | null = null;
  return (clearance: number, hasRequest: boolean, isWorking: boolean) => {
    if (!thread) return;
    const wasAnswered = previousHadRequest && !hasRequest;
    if (!isWorking) heightToKeep = null;
    else if (wasAnswered) heightToKeep = getHeight(thread) + previousClearance;
    thread.style.minHeight = heightToKeep === null ? '' : `${heightToKeep - clearance}px`;
    previousHadRequest = hasRequest;
    previousClearance = clearance;
  };
}

/**
 * Sets CSS properties with the height of the controls below the transcript, and keeps them up to date. Returns their
 * initial values.
 */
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
    const sidePanel = block.nextElementSibling as HTMLElement | null;
    let overlays: Element[] = [];
    let hasQuestion = false;
    let stopObserving = () => {};
    const thread = block.querySelector<HTMLElement>('.chat-thread');
    const keepSpace = createSpaceKeeper(thread);

    const publish = () => {
      // Measures everything before changing styles, because the browser would otherwise calculate the layout twice.
      const offsets = calculateSpaceBelowTranscript(getHeight(element), overlays.map(getHeight));
      const cornerHeight = getToastOffset(element);
      keepSpace(offsets.clearance, hasQuestion, getIsWorking());
      const style = createStyle(offsets);
      for (const [name, value] of Object.entries(style)) block.style.setProperty(name, value);
      sidePanel?.style.setProperty('--browser-dock-inset', `${offsets.offset + DOCK_MARGIN}px`);
      moveToastsAboveControls(element, cornerHeight);
      const isNew = block.classList.contains('chat-area--landing');
      if (!isNew) latest = style;
    };
    const collect = () => {
      const foundOverlays = [...element.querySelectorAll(OVERLAY)];
      const asks = element.querySelector(QUESTION) !== null;
      const isSame =
        asks === hasQuestion &&
        foundOverlays.length === overlays.length &&
        foundOverlays.every((overlay, i) => overlay === overlays[i]);
      if (isSame) return;
      hasQuestion = asks;
      overlays = foundOverlays;
      stopObserving();
      stopObserving = observeSize([element, block, ...foundOverlays], publish);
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
      requestAnimationFrame(() => moveToastsAboveControls(element, 0));
    };
  }, [controls, conversation, getIsWorking]);
  useLayoutEffect(() => {
    if (!isWorking) releaseSpace.current();
  }, [isWorking]);
  return style;
}
