import { ChevronLeft, ChevronRight } from 'lucide-react';
import {
  type KeyboardEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { Button } from './button';
import { classNames } from './class-names';
import { Icon, iconSizes } from './icon';
import { prefersReducedMotion } from './media';
import { observeSize } from './observe-size';
import { startTabDrag, tabInstanceAttribute } from './tab-drag';
import { useFocusNeighborAfterRemoval } from './use-focus-after-removal';

const smoothScrollMs = 240;
const scrollBehavior = () => (prefersReducedMotion() ? 'auto' : 'smooth');

/** Moves the focus between tabs with the keyboard, without selecting the focused tab. */
function moveBetweenTabs(event: KeyboardEvent<HTMLElement>): void {
  if (event.altKey || event.ctrlKey || event.metaKey) return;
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
  const current = tabs.indexOf(event.target as HTMLElement);
  const targets: Record<string, number> = {
    // From the first tab, this results in -1, which selects the last tab.
    ArrowLeft: current - 1,
    ArrowRight: (current + 1) % tabs.length,
    Home: 0,
    End: -1,
  };
  const target = targets[event.key];
  if (current < 0 || target === undefined) return;
  event.preventDefault();
  tabs.at(target)?.focus();
}

export type RightRailTabStripProps = {
  /**
   * The tabs. Each must have the role "tab" and its ID in the attribute `data-side-panel-tab-instance-id` and in `key`.
   */
  children?: ReactNode;
  /** An additional tab at the end, which can't be dragged. */
  trailingTab?: ReactNode;
  /** Shown after the tabs and their scroll buttons. */
  trailing?: ReactNode;
  /** The tab that is scrolled into view. */
  activeInstanceId?: string | null;
  /** Called with all instance IDs in their new order. Without it, tabs can't be dragged. */
  onReorderInstances?: (instanceIds: string[]) => void;
  ariaLabel?: string;
  scrollControlsPosition?: 'split' | 'start' | 'end';
};

/** A row of tabs that can scroll, and that the user can reorder by dragging. */
export function RightRailTabStrip({
  children,
  trailingTab,
  trailing,
  activeInstanceId,
  onReorderInstances,
  ariaLabel = 'Side panel tabs',
  scrollControlsPosition = 'split',
}: RightRailTabStripProps) {
  const viewport = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const [canScrollLeft, setCanScrollLeft] = useState(false);
  const [canScrollRight, setCanScrollRight] = useState(false);
  const suppressClick = useRef(false);
  const endDrag = useRef<() => void>(undefined);
  const focusAfterRemoval = useFocusNeighborAfterRemoval(children);
  const active = useRef<string | null>(null);
  /** Whether to keep the active tab in view. False after the user has scrolled to other tabs. */
  const showsActive = useRef(false);

  const readScroll = useCallback(() => {
    const element = viewport.current;
    if (!element) return;
    const furthest = Math.max(0, element.scrollWidth - element.clientWidth);
    setCanScrollLeft(element.scrollLeft > 2);
    setCanScrollRight(element.scrollLeft < furthest - 2);
  }, []);

  const showActive = useCallback((behavior: ScrollBehavior) => {
    const element = viewport.current;
    const tab = element?.querySelector<HTMLElement>(
      `[${tabInstanceAttribute}="${CSS.escape(active.current ?? '')}"]`,
    );
    if (!element || !tab) return;
    const left = Math.max(0, tab.offsetLeft - (element.clientWidth - tab.offsetWidth) / 2);
    element.scrollTo({ left, behavior });
  }, []);

  // Updates the scroll buttons when tabs are added, removed or renamed, and keeps the active tab in view. Measures the
  // tabs in an observer, because measuring them here would force the browser to calculate the layout once more.
  useLayoutEffect(() => {
    if (!list.current) return;
    return observeSize([list.current], () => {
      if (showsActive.current) showActive(scrollBehavior());
      readScroll();
    });
  }, [readScroll, showActive]);
  useLayoutEffect(() => {
    if (!viewport.current) return;
    return observeSize([viewport.current], () => {
      // Scrolls to the active tab again, because buttons that appear next to the tabs can push it out of view.
      if (showsActive.current) showActive('auto');
      readScroll();
    });
  }, [readScroll, showActive]);

  useEffect(() => {
    active.current = activeInstanceId ?? null;
    showsActive.current = true;
    if (!activeInstanceId) return;
    showActive(scrollBehavior());
    const timer = window.setTimeout(readScroll, smoothScrollMs);
    return () => window.clearTimeout(timer);
  }, [activeInstanceId, readScroll, showActive]);

  useEffect(() => () => endDrag.current?.(), []);

  const scroll = (direction: -1 | 1) => {
    const element = viewport.current;
    if (!element) return;
    showsActive.current = false;
    const distance = Math.max(160, Math.round(0.65 * element.clientWidth));
    element.scrollBy({ left: direction * distance, behavior: scrollBehavior() });
  };
  const scrollButton = (direction: -1 | 1, label: string, disabled = false) => (
    <Button
      variant="ghost"
      size="icon-xs"
      aria-label={label}
      className="tab-strip__scroll"
      disabled={disabled}
      onClick={() => scroll(direction)}
    >
      <Icon icon={direction < 0 ? ChevronLeft : ChevronRight} size={iconSizes.sm} />
    </Button>
  );
  const split = scrollControlsPosition === 'split';
  const scrollGroup = !split && (canScrollLeft || canScrollRight) && (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms
    <div role="group" aria-label="Tab scroll controls" className="tab-strip__scroll-group">
      {scrollButton(-1, 'Scroll tabs left', !canScrollLeft)}
      {scrollButton(1, 'Scroll tabs right', !canScrollRight)}
    </div>
  );

  return (
    <div className="tab-strip">
      {scrollControlsPosition === 'start' && scrollGroup}
      {split && canScrollLeft && scrollButton(-1, 'Scroll side panel tabs left')}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the handlers only support dragging with the pointer */}
      <div
        ref={viewport}
        className={classNames(
          'tab-strip__viewport',
          canScrollLeft && 'has-left-overflow',
          canScrollRight && 'has-right-overflow',
        )}
        onScroll={readScroll}
        onWheel={() => {
          showsActive.current = false;
        }}
        onDragStart={(event) => event.preventDefault()}
        onClickCapture={(event) => {
          if (!suppressClick.current) return;
          suppressClick.current = false;
          event.preventDefault();
          event.stopPropagation();
        }}
        onPointerDown={(event) => {
          if (!onReorderInstances || !viewport.current) return;
          endDrag.current?.();
          endDrag.current = startTabDrag(viewport.current, event.nativeEvent, {
            onStart: () => {
              suppressClick.current = true;
            },
            onReorder: onReorderInstances,
            onEnd: (outcome) => {
              endDrag.current = undefined;
              const acceptClicks = () => {
                suppressClick.current = false;
              };
              // The browser sends a click event right after a drag. This click must still be ignored.
              if (outcome === 'dropped') window.setTimeout(acceptClicks);
              else acceptClicks();
            },
          });
        }}
      >
        <div
          ref={list}
          role="tablist"
          aria-label={ariaLabel}
          className="tab-strip__list"
          onKeyDown={moveBetweenTabs}
          {...focusAfterRemoval}
        >
          {children}
          {trailingTab}
        </div>
      </div>
      {split && canScrollRight && scrollButton(1, 'Scroll side panel tabs right')}
      {scrollControlsPosition === 'end' && scrollGroup}
      {trailing}
    </div>
  );
}
