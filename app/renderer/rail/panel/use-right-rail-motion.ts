import { type RefObject, useLayoutEffect, useRef } from 'react';

type Motion = 'enter' | 'leave' | 'settle';

interface RailPosition {
  /** The panel of another chat is simply there. */
  scopeKey: string;
  isOpen: boolean;
  isFullscreen: boolean;
}

function milliseconds(style: CSSStyleDeclaration, name: string): number {
  const text = style.getPropertyValue(name);
  const value = Number.parseFloat(text) || 0;
  return text.trim().endsWith('ms') ? value : value * 1000;
}

const centreOf = (element: Element) => {
  const { left, width } = element.getBoundingClientRect();
  return left + width / 2;
};

/** Lets the panel slide over the chat, which is laid out anew only once, and glides to its place. */
export function useRightRailMotion(
  row: RefObject<HTMLElement | null>,
  { scopeKey, isOpen, isFullscreen }: RailPosition,
): void {
  const previous = useRef<RailPosition>({ scopeKey, isOpen, isFullscreen });
  const interrupted = useRef<Motion>(null);

  useLayoutEffect(() => {
    const before = previous.current;
    previous.current = { scopeKey, isOpen, isFullscreen };
    const cutOff = interrupted.current;
    interrupted.current = null;
    const element = row.current;
    const chat = element?.firstElementChild;
    const slot = element?.lastElementChild;
    if (!element || !chat || !slot || before.scopeKey !== scopeKey || isFullscreen) return;

    const style = getComputedStyle(element);
    const slideMs = milliseconds(style, '--side-panel-slide-duration');
    const settleMs = milliseconds(style, '--side-panel-settle-duration');
    const easing = style.getPropertyValue('--ease-out-strong') || 'ease-out';
    if (slideMs <= 0 && settleMs <= 0) return;
    if (before.isFullscreen && isOpen) {
      chat.animate([{ opacity: 0 }, { opacity: 1 }], settleMs);
      return;
    }
    if (before.isOpen === isOpen) return;

    let running: Motion | null = null;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let glide: Animation | undefined;
    const begin = (motion: Motion) => {
      running = motion;
      element.dataset.sidePanelMotion = motion;
    };
    const finish = () => {
      running = null;
      clearTimeout(timer);
      glide?.cancel();
      delete element.dataset.sidePanelMotion;
    };
    const glideFrom = (centre: number) => {
      const shift = Math.round(centre - centreOf(chat));
      if (shift === 0) return;
      const frames = [{ transform: `translateX(${shift}px)` }, { transform: 'none' }];
      glide = chat.animate(frames, { duration: settleMs, easing });
    };

    if (isOpen) {
      begin('enter');
      timer = setTimeout(() => {
        const centre = centreOf(chat);
        begin('settle');
        glideFrom(centre);
        timer = setTimeout(finish, settleMs);
      }, slideMs);
    } else {
      begin('leave');
      const { left } = chat.getBoundingClientRect();
      const { left: panelLeft } = slot.getBoundingClientRect();
      // A panel that covered the chat had not moved it.
      if (cutOff !== 'enter' && panelLeft > left) glideFrom((left + panelLeft) / 2);
      timer = setTimeout(finish, slideMs + settleMs);
    }
    return () => {
      interrupted.current = running;
      finish();
    };
  }, [row, scopeKey, isOpen, isFullscreen]);
}
