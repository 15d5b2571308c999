/*
 * Compares the panel's previous position with the new one in a layout effect, and animates the
 * row's first child, the chat, and its last child, the panel's slot. The current phase is written
 * to `data-side-panel-motion`, while the chat's text is moved by an animation started here.
 * Opening goes through `enter` and then `settle`, closing only through `leave`. If the position
 * changes midway, the effect's cleanup measures where everything stands, and the next run
 * continues from there.
 */
import { type RefObject, useLayoutEffect, useRef } from 'react';

type Motion = 'enter' | 'leave' | 'settle';

interface RailPosition {
  /** Identifies the chat. If this value changes, another chat has been opened, and the panel isn't animated. */
  scopeKey: string;
  isOpen: boolean;
  isFullscreen: boolean;
}

/** Where an interrupted animation of the side panel stopped, so that the next animation can continue from there. */
interface Interruption {
  /**
   * The slot's horizontal translation in pixels, 0 once it has finished sliding in.
   */
  panelShift: number;
  textEdge: number;
}

/**
 * Converts a CSS time to milliseconds: both `200ms` and `0.2s` give 200. A missing or unreadable
 * value gives 0.
 */
function readDuration(style: CSSStyleDeclaration, name: string): number {
  const text = style.getPropertyValue(name);
  const value = Number.parseFloat(text) || 0;
  return text.trim().endsWith('ms') ? value : value * 1000;
}

/**
 * Animates the opening and closing of the panel. The panel slides over the chat, so that the chat's layout changes only
 * once. Afterwards, the chat's text moves smoothly to its new position.
 */
export function useRightRailMotion(
  row: RefObject<HTMLElement | null>,
  { scopeKey, isOpen, isFullscreen }: RailPosition,
): void {
  const previous = useRef<RailPosition>({ scopeKey, isOpen, isFullscreen });
  const interrupted = useRef<Interruption>(null);

  useLayoutEffect(() => {
    // Both refs are updated before the early returns, so that a change without animation still
    // becomes the starting point of the next comparison, and an interruption is used at most once.
    const before = previous.current;
    previous.current = { scopeKey, isOpen, isFullscreen };
    const interruption = interrupted.current;
    interrupted.current = null;
    const element = row.current;
    const chat = element?.firstElementChild;
    const slot = element?.lastElementChild;
    if (!element || !chat || !(slot instanceof HTMLElement)) return;
    if (before.scopeKey !== scopeKey || isFullscreen) return;

    const style = getComputedStyle(element);
    const slideMs = readDuration(style, '--side-panel-slide-duration');
    const settleMs = readDuration(style, '--side-panel-settle-duration');
    const easing = style.getPropertyValue('--ease-out-strong') || 'ease-out';
    if (slideMs <= 0 && settleMs <= 0) return;
    // When fullscreen ends with the panel still open, there is nothing to slide, so the chat just
    // fades in.
    if (before.isFullscreen && isOpen) {
      chat.animate([{ opacity: 0 }, { opacity: 1 }], settleMs);
      return;
    }
    if (before.isOpen === isOpen) return;

    let running: Motion | null = null;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let glide: Animation | undefined;
    const conversation = chat.querySelector('.chat-page__conversation');
    const text = conversation?.querySelector('.chat-thread');
    const textEdge = () => text?.getBoundingClientRect().left ?? 0;
    // Measures where the text lies while the panel takes up its room. The class is only switched
    // for the measurement, and the browser can't paint before it is restored.
    const textEdgeBesidePanel = () => {
      const wasOpen = slot.classList.contains('is-open');
      slot.classList.add('is-open');
      const edge = textEdge();
      slot.classList.toggle('is-open', wasOpen);
      return edge;
    };
    const start = (motion: Motion) => {
      running = motion;
      element.dataset.sidePanelMotion = motion;
    };
    const finish = () => {
      running = null;
      clearTimeout(timer);
      glide?.cancel();
      delete element.dataset.sidePanelMotion;
    };
    // Moves the text from `edge` to its place in the layout. If it was at 300 and the layout now
    // puts it at 420, it starts with a shift of -120 pixels and ends without one. With
    // `staysThere`, it is held at the old edge until the animation is canceled.
    const slideTextFrom = (edge: number, staysThere = false) => {
      const shift = Math.round(edge - textEdge());
      if (shift === 0) return;
      const transform = `translateX(${shift}px)`;
      const frames = [{ transform }, { transform: staysThere ? transform : 'none' }];
      const fill = staysThere ? 'forwards' : 'none';
      glide = conversation?.animate(frames, { duration: settleMs, easing, fill });
    };

    slot.style.setProperty('--side-panel-start', interruption && `${interruption.panelShift}px`);
    if (isOpen) {
      start('enter');
      if (interruption) slideTextFrom(interruption.textEdge, true);
      timer = setTimeout(() => {
        // Has to be read first, because both canceling the glide and changing the phase can move
        // the text.
        const edge = textEdge();
        glide?.cancel();
        start('settle');
        slideTextFrom(edge);
        timer = setTimeout(finish, settleMs);
      }, slideMs);
    } else {
      const edge = interruption?.textEdge ?? textEdgeBesidePanel();
      start('leave');
      slideTextFrom(edge);
      timer = setTimeout(finish, slideMs + settleMs);
    }
    // Measures before `finish` clears the animation and the phase. After a completed motion,
    // `running` is null, so the next one starts afresh.
    return () => {
      interrupted.current = running && {
        panelShift: running === 'settle' ? 0 : new DOMMatrix(getComputedStyle(slot).transform).m41,
        textEdge: running === 'settle' ? textEdgeBesidePanel() : textEdge(),
      };
      finish();
    };
  }, [row, scopeKey, isOpen, isFullscreen]);
}
