import { type CSSProperties, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { heightInCorner, observeSize, reserveCorner } from '../kit';
import { useLatest } from '../kit/use-latest';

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

const heightOf = (element: Element) => element.getBoundingClientRect().height;

const styleOf = ({ clearance, offset }: ReturnType<typeof overlayOffsets>) => ({
  '--chat-scroll-clearance': `${clearance}px`,
  '--chat-controls-offset': `${offset}px`,
});

/** Of a composer without text. */
const USUAL_HEIGHT = 110;

/**
 * What was told last. The controls of the next chat mostly have the same height: it
 * begins with this, as any change has all that is on its page drawn anew.
 */
let latest = styleOf(overlayOffsets(USUAL_HEIGHT, []));

const QUESTION = '.permission-request-card';

/**
 * An answered question leaves its room to what comes next while the agent works: else the text would
 * move down, and up again with the next question. Returns what to call whenever the controls change.
 */
function createLeftRoom(thread: HTMLElement | null) {
  let hasQuestion = false;
  let clearanceBefore = 0;
  /** How far the transcript reached, with its question. */
  let end: number | null = null;
  return (clearance: number, asks: boolean, isWorking: boolean) => {
    if (!thread) return;
    if (!isWorking) end = null;
    else if (hasQuestion && !asks) end = heightOf(thread) + clearanceBefore;
    thread.style.minHeight = end === null ? '' : `${end - clearance}px`;
    hasQuestion = asks;
    clearanceBefore = clearance;
  };
}

/** Tells the styles how high the controls under the transcript are. Returns those to begin with. */
export function useChatOverlayOffsets(
  controls: RefObject<HTMLElement | null>,
  conversation: RefObject<HTMLElement | null>,
  isWorking: boolean,
): CSSProperties {
  const [style] = useState(latest as CSSProperties);
  const works = useLatest(isWorking);
  const endRoom = useRef(() => {});
  useLayoutEffect(() => {
    const element = controls.current;
    const block = conversation.current;
    if (!element || !block) return;
    // The panel beside the chat lies under the controls when it fills the page.
    const panel = block.nextElementSibling as HTMLElement | null;
    let overlays: Element[] = [];
    let hasQuestion = false;
    let stopObserving = () => {};
    const thread = block.querySelector<HTMLElement>('.chat-thread');
    const leaveRoom = createLeftRoom(thread);

    const publish = () => {
      // All is measured before the styles change: else the browser lays out the whole page once more.
      const offsets = overlayOffsets(heightOf(element), overlays.map(heightOf));
      const cornerHeight = heightInCorner(element);
      leaveRoom(offsets.clearance, hasQuestion, works());
      const told = styleOf(offsets);
      for (const [name, value] of Object.entries(told)) block.style.setProperty(name, value);
      panel?.style.setProperty('--browser-dock-inset', `${offsets.offset + DOCK_MARGIN}px`);
      reserveCorner(element, cornerHeight);
      // In a new chat they stand in the middle of the page, and are higher.
      const isNew = block.classList.contains('chat-area--landing');
      if (!isNew) latest = told;
    };
    const collect = () => {
      const found = [...element.querySelectorAll(OVERLAY)];
      const asks = element.querySelector(QUESTION) !== null;
      const isSame =
        asks === hasQuestion &&
        found.length === overlays.length &&
        found.every((one, i) => one === overlays[i]);
      if (isSame) return;
      // At once: the observer would let the question cover the text for a moment.
      hasQuestion = asks;
      overlays = found;
      stopObserving();
      stopObserving = observeSize([element, block, ...found], publish);
      publish();
    };
    stopObserving = observeSize([element, block], publish);
    publish();
    endRoom.current = () => {
      if (thread?.style.minHeight) publish();
    };
    collect();
    const mutations = new MutationObserver(collect);
    mutations.observe(element, { childList: true, subtree: true });
    return () => {
      mutations.disconnect();
      stopObserving();
      // By then those of the next chat are there: no message moves to and fro.
      requestAnimationFrame(() => reserveCorner(element, 0));
    };
  }, [controls, conversation, works]);
  useLayoutEffect(() => {
    if (!isWorking) endRoom.current();
  }, [isWorking]);
  return style;
}
