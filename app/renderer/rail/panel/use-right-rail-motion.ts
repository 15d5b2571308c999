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

/** Lets the panel slide over the chat, which is laid out anew only once: its text glides to its place. */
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
    const conversation = chat.querySelector('.chat-page__conversation');
    const text = conversation?.querySelector('.chat-thread');
    const textEdge = () => text?.getBoundingClientRect().left ?? 0;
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
    const glideFrom = (edge: number) => {
      const shift = Math.round(edge - textEdge());
      if (shift === 0) return;
      const frames = [{ transform: `translateX(${shift}px)` }, { transform: 'none' }];
      glide = conversation?.animate(frames, { duration: settleMs, easing });
    };

    if (isOpen) {
      begin('enter');
      timer = setTimeout(() => {
        const edge = textEdge();
        begin('settle');
        glideFrom(edge);
        timer = setTimeout(finish, settleMs);
      }, slideMs);
    } else {
      // With the panel still in its place, the text stands where it stood until now.
      slot.classList.add('is-open');
      const edge = textEdge();
      slot.classList.remove('is-open');
      begin('leave');
      // A panel that covered the chat had not moved it.
      if (cutOff !== 'enter') glideFrom(edge);
      timer = setTimeout(finish, slideMs + settleMs);
    }
    return () => {
      interrupted.current = running;
      finish();
    };
  }, [row, scopeKey, isOpen, isFullscreen]);
}
