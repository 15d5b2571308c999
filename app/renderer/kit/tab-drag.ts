/*
 * Implements reordering of tabs by dragging, without changing the order of the elements itself. A
 * press only registers listeners on the window; the drag begins once the pointer has moved far
 * enough. From then on, a loop of animation frames scrolls the row, finds the target slot and
 * shifts the tabs by transforms. Every ending removes the listeners and transforms, and a drop
 * after a real drag reports the new order of IDs, which the caller must render.
 */
import { prefersReducedMotion } from './media';
import { findIndexOfNearestPosition, moveItem } from './tab-order';

export const tabInstanceAttribute = 'data-side-panel-tab-instance-id';
const pickerTabId = 'new-tab';

const thresholdPx = 5;
const edgePx = 32;
const edgeScrollPx = 8;
const settle = { duration: 180, easing: 'cubic-bezier(0.2, 0.8, 0.2, 1)' };

const instanceIdOf = (tab: Element) => tab.getAttribute(tabInstanceAttribute) ?? '';

/**
 * Returns the tabs in document order, on which the indexes of slots and tabs rely. The tab with
 * the picker's ID is left out, so it can't be dragged and offers no slot.
 */
function reorderableTabs(viewport: HTMLElement): HTMLElement[] {
  return [
    ...viewport.querySelectorAll<HTMLElement>(`[role="tab"][${tabInstanceAttribute}]`),
  ].filter((tab) => instanceIdOf(tab) !== pickerTabId);
}

/**
 * Must be called before the order of the tabs changes. Animates them from their current positions to their new ones.
 */
function glideToNewPlaces(tabs: HTMLElement[]): void {
  if (prefersReducedMotion()) return;
  const oldPositions = tabs.map((tab) => tab.getBoundingClientRect().left);
  // By the next frame, the transforms of the drag are gone and the new order has been reported, so
  // this measures where the tabs come to rest.
  requestAnimationFrame(() => {
    const moves = tabs.map(
      (tab, index) => (oldPositions[index] ?? 0) - tab.getBoundingClientRect().left,
    );
    tabs.forEach((tab, index) => {
      if (!moves[index]) return;
      tab.animate([{ transform: `translateX(${moves[index]}px)` }, { transform: 'none' }], settle);
    });
  });
}

export type TabDragEvents = {
  onStart: () => void;
  onReorder: (instanceIds: string[]) => void;
  onEnd: (outcome: 'dropped' | 'cancelled') => void;
};

/**
 * Lets the user drag the pressed tab until the pointer is released. Returns a function that cancels the drag. Measures
 * the layout only at the start and then moves the tabs by transforms, because that is faster.
 */
export function startTabDrag(
  viewport: HTMLElement,
  press: PointerEvent,
  { onStart, onReorder, onEnd }: TabDragEvents,
): (() => void) | undefined {
  const origin = press.target instanceof Element ? press.target : null;
  // Presses on a tab's close button must not start a drag.
  if (press.button !== 0 || origin?.closest('.right-rail-panel__tab-close')) return;
  const pressed = origin?.closest<HTMLElement>('[role="tab"]');
  const tabs = reorderableTabs(viewport);
  const from = pressed ? tabs.indexOf(pressed) : -1;
  const container = pressed?.parentElement;
  if (!pressed || !container || from < 0 || tabs.length < 2) return;

  const slots = tabs.map((tab) => tab.offsetLeft);
  const startSlot = slots[from] ?? 0;
  const startScroll = viewport.scrollLeft;
  // Limits scrolling to the width that the row had before the drag. A tab dragged past the end widens the content,
  // which would allow endless scrolling.
  const furthestScroll = viewport.scrollWidth - viewport.clientWidth;
  const bounds = viewport.getBoundingClientRect();
  const startX = press.clientX;
  const dropSlot = document.createElement('div');
  dropSlot.className = 'right-rail-panel__drop-slot';
  dropSlot.setAttribute('aria-hidden', 'true');
  dropSlot.style.width = `${pressed.offsetWidth}px`;
  dropSlot.style.height = `${pressed.offsetHeight}px`;
  dropSlot.style.top = `${pressed.offsetTop}px`;

  // The state of the drag. `frame` is 0 until the threshold is passed, and thus also tells whether
  // a press has become a drag.
  let pointerX = startX;
  let target = from;
  let frame = 0;

  const moveTabs = () => {
    // Includes the distance scrolled since the press, so that the tab stays under the pointer
    // while the row moves beneath it.
    const offset = pointerX - startX + viewport.scrollLeft - startScroll;
    target = findIndexOfNearestPosition(slots, startSlot + offset);
    // Example: with slots at 0, 100 and 250, dragging the first tab by 120 makes slot 1 the
    // target. The order becomes 1, 0, 2, so the second tab shifts by -100, the third stays, and
    // the pressed one follows the pointer.
    moveItem([...tabs.keys()], from, target).forEach((tabIndex, slotIndex) => {
      const tab = tabs[tabIndex];
      if (!tab) return;
      const shift = tab === pressed ? offset : (slots[slotIndex] ?? 0) - (slots[tabIndex] ?? 0);
      tab.style.transform = `translateX(${shift}px)`;
    });
    dropSlot.style.transform = `translateX(${slots[target] ?? 0}px)`;
  };
  const drawFrame = () => {
    if (pointerX < bounds.left + edgePx) viewport.scrollLeft -= edgeScrollPx;
    else if (pointerX > bounds.right - edgePx) {
      viewport.scrollLeft = Math.min(viewport.scrollLeft + edgeScrollPx, furthestScroll);
    }
    // Runs in every frame, even if the pointer rests, because scrolling at an edge also changes
    // the offset.
    moveTabs();
    frame = requestAnimationFrame(drawFrame);
  };

  const onMove = (event: PointerEvent) => {
    pointerX = event.clientX;
    if (frame === 0) {
      if (Math.abs(pointerX - startX) < thresholdPx) return;
      onStart();
      pressed.classList.add('is-dragging');
      container.classList.add('is-reordering');
      container.append(dropSlot);
      drawFrame();
    }
    event.preventDefault();
  };

  const stop = () => {
    cancelAnimationFrame(frame);
    window.removeEventListener('pointermove', onMove);
    window.removeEventListener('pointerup', drop);
    window.removeEventListener('pointercancel', cancel);
    window.removeEventListener('blur', cancel);
    window.removeEventListener('keydown', onKeyDown);
    pressed.classList.remove('is-dragging');
    container.classList.remove('is-reordering');
    for (const tab of tabs) tab.style.transform = '';
    dropSlot.remove();
  };
  const end = (outcome: 'dropped' | 'cancelled') => {
    const dragged = frame !== 0;
    // Must come before `stop`, which clears the transforms, as the animation starts from where the
    // tabs are now. After a cancelled drag, they glide back.
    if (dragged) glideToNewPlaces(tabs);
    stop();
    // A press without a drag reports no order, but still ends as "dropped" below. A tab dropped on
    // its own slot reports the unchanged order.
    if (dragged && outcome === 'dropped') onReorder(moveItem(tabs.map(instanceIdOf), from, target));
    onEnd(outcome);
  };
  const drop = (event: PointerEvent) => {
    // Uses the latest position, because the pointer may be released before the next frame.
    pointerX = event.clientX;
    if (frame !== 0) moveTabs();
    end('dropped');
  };
  const cancel = () => end('cancelled');
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape') cancel();
  };

  // Listens on the window, because the pointer can leave the row during a drag. The listener isn't
  // passive, so that `onMove` can prevent the default action.
  window.addEventListener('pointermove', onMove, { passive: false });
  window.addEventListener('pointerup', drop);
  window.addEventListener('pointercancel', cancel);
  window.addEventListener('blur', cancel);
  window.addEventListener('keydown', onKeyDown);
  // Unlike `cancel`, this puts the tabs back without an animation.
  return () => {
    stop();
    onEnd('cancelled');
  };
}
